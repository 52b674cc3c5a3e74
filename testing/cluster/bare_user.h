// A user of a stand-in cluster's file servers who speaks the bare protocol: for tests of the
// cluster, and as the other client that changes files behind the library's back. Used by one
// thread; a connection that fails ends the program.
#pragma once

#include "testing/cluster/standin_cluster.h"
#include "testing/frame_client.h"

namespace kivo::fs::standin {

class BareUser {
 public:
  explicit BareUser(StandInCluster* cluster, int server = 0);

  static Fid root();  // of the root volume

  template <class Reply, class Request>
  Reply Ask(int procedure, const Request& request, const Payload& data = {}) {
    Reply reply;
    Send(procedure, request, &reply, data);
    return reply;
  }
  const Payload& received() const { return received_; }  // with the last reply

  // The fid of what is made, all zeros when it could not be.
  Fid Create(const Fid& parent, const std::string& name);
  Fid Mkdir(const Fid& parent, const std::string& name);

  // These return the server's status.
  int Unlink(const Fid& parent, const std::string& name);
  int Rmdir(const Fid& parent, const std::string& name);
  int Rename(const Fid& from, const std::string& oldName, const Fid& to,
             const std::string& newName);
  int Write(const Fid& fid, uint64_t offset, const std::string& bytes);

  // Ends the program when a checksum is wrong.
  std::string Read(const Fid& fid, uint64_t offset, uint32_t count);

 private:
  void Send(int procedure, const google::protobuf::MessageLite& request,
            google::protobuf::MessageLite* reply, const Payload& data);

  FrameClient client_;
  Payload received_;
};

}  // namespace kivo::fs::standin
