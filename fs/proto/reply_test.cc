/*
 * Checks that StatusOf picks the status by reader, program and procedure, from parsed messages and
 * from raw bytes, that CopyBounded stops at the smaller size, and that the runtime's log lines are
 * split between the trace and the host's handler. Some of the byte cases are handwritten wire
 * data, so they also cover input that no serializer would produce.
 */
#include "fs/proto/reply.h"

#include <google/protobuf/stubs/logging.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <string_view>

#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/runtime_log.h"

namespace kivo::fs {
namespace {

std::span<const std::byte> Bytes(std::string_view text) { return std::as_bytes(std::span(text)); }

TEST(Reply, TheStatusOfAReplyFollowsFromItsProcedure) {
  GetattrResponse reply;
  reply.set_status(ENOENT);
  EXPECT_EQ(StatusOf(ReplyReader::kClient, FileServerProgramId, GetattrProc, reply), ENOENT);
  // The row for GetattrProc lists the client and raw readers, not the tiering one.
  EXPECT_EQ(StatusOf(ReplyReader::kTiering, FileServerProgramId, GetattrProc, reply), std::nullopt);
  EXPECT_EQ(StatusOf(ReplyReader::kClient, DBServerProgramId, GetProc, reply), std::nullopt);
  EXPECT_EQ(StatusOf(ReplyReader::kClient, 40, GetattrProc, reply), std::nullopt);
  // The caller has mixed up its messages: better an error than somebody else's field.
  EXPECT_EQ(StatusOf(ReplyReader::kClient, FileServerProgramId, UnlinkProc, reply), EPROTO);
  EXPECT_EQ(StatusOf<GetattrResponse>(&reply), ENOENT);
}

TEST(Reply, TheStatusIsFoundInBytes) {
  diva::ContainerAssignResponse assigned;
  assigned.mutable_containerinfo()->set_containerid(2049);
  assigned.add_containers()->set_salt("\x08\x01");  // looks like a status, but lies deeper
  // Taken before the status is set, so these bytes hold only the nested 08 01, which must not be
  // found.
  const std::string noStatus = assigned.SerializeAsString();
  assigned.set_status(EROFS);

  // In the cases below, 08 is the tag of field 1 as a varint and 1e is 30, the value of EROFS. 51
  // and 5d are fields 10 and 11 of eight and four bytes, and 0b opens a group, which Skip refuses.
  const struct {
    int program, procedure;
    std::string reply;
    std::optional<int> status;
  } cases[] = {
      {DivaProgramId, diva::ContainerAssignProc, assigned.SerializeAsString(), EROFS},
      {DivaProgramId, diva::ContainerAssignProc, noStatus, 0},
      {DivaProgramId, diva::ContainerAssignProc, noStatus + "\x08\x1e", EROFS},  // any order
      {DivaProgramId, diva::ContainerAssignProc, "\x08\xff\xff\xff\xff\xff\xff\xff\xff\xff\x01",
       -1},
      {DivaProgramId, diva::ContainerAssignProc, "\x51........\x5d....", 0},  // fixed-size fields
      {DivaProgramId, diva::ContainerAssignProc, noStatus.substr(0, noStatus.size() - 1), EPROTO},
      {DivaProgramId, diva::ContainerAssignProc, "\x08", EPROTO},
      {DivaProgramId, diva::ContainerAssignProc, "\x12\xff\xff\xff\xff\x0f", EPROTO},  // too long
      {DivaProgramId, diva::ContainerAssignProc, std::string(1, '\0'), EPROTO},
      {DivaProgramId, diva::ContainerAssignProc, "\x0b\x0c", EPROTO},
      {FileServerProgramId, GetattrProc, "", EPROTO},  // its status is required
      {FileServerProgramId, SetattrProc, "\x08\x01", std::nullopt},
      {DivaProgramId, diva::ClusterInfoProc, "\x08\x01", std::nullopt},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(StatusOf(c.program, c.procedure, Bytes(c.reply)), c.status)
        << c.program << '.' << c.procedure << " case " << &c - cases;
  }
}

TEST(Reply, AListIsCopiedAsFarAsItFits) {
  CreateStripeletResponse reply;
  for (const uint32_t cid : {1, 2, 3}) reply.add_stripeletfids()->set_cid(cid);
  FidMsg two[2], four[4];
  // Three elements meet a room of two, so the third is dropped; with four slots the last one stays
  // untouched.
  EXPECT_EQ(CopyBounded(reply.stripeletfids(), std::span(two)), 2u);
  EXPECT_EQ(CopyBounded(reply.stripeletfids(), std::span(four)), 3u);
  EXPECT_EQ(two[1].cid(), 2u);
  EXPECT_EQ(four[2].cid(), 3u);
}

TEST(RuntimeLog, OnlyOurOwnMessagesAreOurs) {
  // Static, so that the lambda can count without a capture and convert to a plain function
  // pointer.
  static int hostLines = 0;
  google::protobuf::SetLogHandler([](auto...) { ++hostLines; });
  TraceProtobufRuntime();
  TraceProtobufRuntime();
  EXPECT_FALSE(GetattrResponse().ParseFromString(""));  // the runtime complains
  EXPECT_EQ(hostLines, 0);
  GOOGLE_LOG(ERROR) << "Can't parse message of type \"host.Thing\"";
  EXPECT_EQ(hostLines, 1);
}

}  // namespace
}  // namespace kivo::fs
