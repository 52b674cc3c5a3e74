// An ONC client that sends whatever records it is given. Used by one thread.
#pragma once

#include <string>
#include <string_view>

#include "fs/common/unique_fd.h"

namespace kivo::fs::standin {

// A call without credentials, and those of NFS.
std::string OncCallBytes(uint32_t xid, uint32_t program, uint32_t version, uint32_t procedure,
                         std::string_view arguments = {});
std::string NfsNull(uint32_t xid);
std::string NfsRead(uint32_t xid, uint64_t offset, uint32_t count);
std::string NfsWrite(uint32_t xid, uint64_t offset, std::string_view data);

// The call behind its record mark.
std::string Record(std::string_view call);

class RecordClient {
 public:
  // To a port of this host. Ends the program when nobody listens.
  explicit RecordClient(uint16_t port, const std::string& fromIp = "127.0.0.1");

  [[nodiscard]] int Send(std::string_view bytes);
  // The next record, without its mark. ECONNRESET at the end of the stream.
  [[nodiscard]] int Receive(std::string* reply);
  [[nodiscard]] int Call(std::string_view call, std::string* reply);

  int fd() const { return socket_.get(); }
  void Vanish();  // with a reset, as when its host has started anew

 private:
  int Fill(size_t size);

  UniqueFd socket_;
  std::string in_;  // read, not yet handed out
};

}  // namespace kivo::fs::standin
