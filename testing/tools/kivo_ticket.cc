// Makes server keys and tickets for tests and demos.
//
//   kivo_ticket key KEYFILE
//       makes a server key
//   kivo_ticket ticket KEYFILE TICKETFILE CLUSTER [NAME=VALUE...]
//       puts a ticket into the ticket file, in the place of the one that the cluster had there
//         uid=N gids=N,N user=NAME  whose ticket it is; that of this process's user unless given
//         valid=SECONDS             from now on, a day unless given
//         renewable=SECONDS         how long it can be renewed
//         type=NAME                 DivaKey, ServerKey (unless given), YormUtilKey or ClusterKey:
//                                   the kind of server that can open it
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "fs/common/errors.h"
#include "fs/common/files.h"
#include "fs/common/security/key_file.h"
#include "fs/common/security/security.h"
#include "fs/common/words.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

struct Wish {
  ServerKeyType type = ServerKey;
  std::vector<uint32_t> gids;
  TicketTerms terms{.uid = getuid(), .expiryTime = time(nullptr) + 86400ull};

  bool Take(const std::string& option) {
    const size_t equals = option.find('=');
    if (equals == std::string::npos) return false;
    const std::string name = option.substr(0, equals);
    const char* value = option.c_str() + equals + 1;
    if (name == "type") return ServerKeyType_Parse(value, &type);
    if (name == "user") {
      terms.userName = value;
    } else if (name == "uid") {
      terms.uid = strtoul(value, nullptr, 10);
    } else if (name == "gids") {
      std::string_view list = value, gid;
      while (!(gid = NextWord(&list, ',')).empty()) gids.push_back(atoll(gid.data()));
    } else if (name == "valid") {
      terms.expiryTime = time(nullptr) + atoll(value);
    } else if (name == "renewable") {
      terms.maxRenewalTimeSec = atoll(value);
    } else {
      return false;
    }
    return true;
  }
};

int MakeKey(const std::string& keyFile) {
  Key key;
  if (int err = Security::GenerateRandomKey(&key); err != 0) return err;
  const std::string entry = EncodeEntry(key);
  return entry.empty() ? EIO : ReplaceFile(keyFile, entry + "\n");
}

int MakeTicket(const std::string& keyFile, const std::string& ticketFile, const char* cluster,
               Wish* wish) {
  if (wish->gids.empty()) wish->gids.push_back(wish->terms.uid);
  wish->terms.gids = wish->gids;
  Security* security = Security::GetSecurityInstance();
  TicketAndKey ticket;
  std::string text;
  if (int err = security->SetKeyFile(wish->type, keyFile); err != 0) return err;
  if (int err = security->GenerateTicketAndKey(wish->type, wish->terms, {}, &ticket); err != 0) {
    return err;
  }
  if (int err = ReadFile(ticketFile, &text); err != 0 && err != ENOENT) return err;
  const std::string entry = EncodeEntry(ticket);
  return entry.empty() ? EIO : ReplaceFile(ticketFile, ReplaceEntry(text, cluster, entry));
}

int Main(const std::vector<const char*>& args) {
  Wish wish;
  int err = -1;
  if (args.size() == 2 && std::string_view(args[0]) == "key") {
    err = MakeKey(args[1]);
  } else if (args.size() >= 4 && std::string_view(args[0]) == "ticket" &&
             std::all_of(args.begin() + 4, args.end(),
                         [&](const char* o) { return wish.Take(o); })) {
    err = MakeTicket(args[1], args[2], args[3], &wish);
  }
  if (err < 0) {
    fprintf(stderr,
            "usage: kivo_ticket key KEYFILE\n"
            "       kivo_ticket ticket KEYFILE TICKETFILE CLUSTER [uid=N] [gids=N,N] [user=NAME]\n"
            "                   [valid=SECONDS] [renewable=SECONDS] [type=NAME]\n");
    return 2;
  }
  if (err > 0) fprintf(stderr, "kivo_ticket: %s\n", STRERROR(err));
  return err == 0 ? 0 : 1;
}

}  // namespace
}  // namespace kivo::fs

int main(int argc, char** argv) { return kivo::fs::Main({argv + 1, argv + argc}); }
