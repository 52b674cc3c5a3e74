// Asks a running process about its RPC modules and its tracers, and steers them.
//
//   rpc_admin [IP:]PORT COMMAND...
//
// PORT is one that the process listens on; without a command the program lists them all.
#include <cstdio>

#include "fs/common/errors.h"
#include "fs/common/net/ipaddr.h"
#include "testing/admin_client.h"
#include "testing/frame_client.h"

int main(int argc, char** argv) {
  if (argc < 2) {
    fprintf(stderr, "usage: %s [IP:]PORT COMMAND...\n", argv[0]);
    return 2;
  }
  kivo::fs::SocketAddr server;
  std::string address = argv[1];
  if (address.find(':') == address.npos) address = "127.0.0.1:" + address;
  if (!server.parseString(address)) {
    fprintf(stderr, "%s is no address\n", argv[1]);
    return 2;
  }
  kivo::fs::standin::FrameClient client(server.port(), server.ipaddr().toString());
  std::string out;
  int err = kivo::fs::standin::RunAdminCommand(&client, {argv + 2, argv + argc}, &out);
  fputs(out.c_str(), stdout);
  if (err) fprintf(stderr, "%s\n", kivo::fs::STRERROR(err));
  return err ? 1 : 0;
}
