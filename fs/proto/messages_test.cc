// The schemas against bytes worked out by hand: what other versions of the system send and expect.
#include <gtest/gtest.h>

#include <cstdint>
#include <limits>
#include <string>

#include "fs/proto/braskcommon.pb.h"
#include "fs/proto/cli.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/divas3server.pb.h"
#include "fs/proto/error.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/iam.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/proto/skarelserver.pb.h"
#include "fs/proto/tirngateway.pb.h"
#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

// Bytes as two lower-case digits each, with a blank between them: 8 and 1 give "08 01". Empty
// input gives an empty text.
std::string Hex(const std::string& bytes) {
  std::string hex;
  // Unsigned, for where char is signed a byte such as 0x80 would become a negative int and print
  // as ffffff80.
  for (const unsigned char byte : bytes) {
    // Room for the blank, two digits and the closing zero.
    char two[4];
    snprintf(two, sizeof two, "%s%02x", hex.empty() ? "" : " ", byte);
    hex += two;
  }
  return hex;
}

// Holds text only, so that examples of different message types fit into one array and a failure
// shows readable bytes.
struct Example {
  std::string type;
  std::string bytes;
  std::string expected;
};

// The caller names Message, which lets a generic lambda turn into a plain function pointer. Such a
// lambda must not capture anything.
template <class Message>
Example Encoded(const char* expected, void (*fill)(Message& m)) {
  Message message;
  fill(message);
  return {message.GetTypeName(), Hex(message.SerializeAsString()), expected};
}

// Pins field numbers, wire types and packing. A round trip within one build would miss a change to
// them, since writer and reader would change together. A field starts with its number << 3 | wire
// type: 08 is field 1 as a varint, 15 is field 2 as four fixed bytes.
TEST(Messages, EncodeAsOtherVersionsDo) {
  const Example examples[] = {
      Encoded<RpcHeader>("08 01 15 05 00 00 00 1d 04 00 29 09 20 01 28 07 30 01 60 00",
                         [](auto& m) {
                           m.set_version(1);
                           m.set_epoch(5);
                           // The program is in the upper half and the procedure in the lower:
                           // 0x0929 << 16 | 4 is 0x09290004. As a fixed field it goes out low byte
                           // first, 04 00 29 09.
                           m.set_program_proc(DivaProgramId << 16 | diva::ContainerLookupProc);
                           m.set_sequence(1);
                           m.set_callid(7);
                           m.set_request(true);
                           // This field has presence: once set it is written even as zero, here as
                           // 60 00.
                           m.set_connid(0);
                         }),
      Encoded<IpAddrMsg>("0a 05 08 81 80 80 50",
                         [](auto& m) { m.mutable_ipv4()->set_addr(0x0a000001); }),
      Encoded<IpAddrMsg>("12 12 0a 10 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 01",
                         [](auto& m) {
                           m.mutable_ipv4();  // the other family takes its place
                           // The address takes 16 bytes, length 10 in hex. With its own tag and
                           // length it makes a nested message of 18 bytes, hence the 12 after the
                           // outer tag.
                           m.mutable_ipv6()->set_addr(std::string(15, '\0') + '\1');
                         }),
      Encoded<CredentialsMsg>("08 e8 07 10 05 10 06",
                              [](auto& m) {
                                // 1000 is 7 * 128 + 104. The low seven bits go first, with the top
                                // bit set because more follows: e8 07.
                                m.set_uid(1000);
                                // Not packed: the tag 10 is repeated before each value. Packing
                                // the field would change the bytes though the values stay the
                                // same.
                                m.add_gids(5);
                                m.add_gids(6);
                              }),
      Encoded<TicketDescriptor>("08 03", [](auto& m) { m.set_keytype(ClusterKey); }),
      Encoded<RefreshTicketResp>("08 ff ff ff ff ff ff ff ff ff 01",
                                 [](auto& m) { m.set_status(-1); }),
      Encoded<FieldVal>("41 00 00 00 00 00 00 f0 3f", [](auto& m) { m.set_valdouble(1.0); }),

      Encoded<IPAddress>("08 8a 82 a0 85 fc ff ff ff ff 01",  // 192.168.1.10 is a negative int32
                         [](auto& m) { m.set_host(static_cast<int32_t>(0xc0a8010a)); }),
      Encoded<Server>("aa 01 04 b6 38 b7 38",
                      [](auto& m) {
                        // Packed: one tag, the length 04, then both values without tags between
                        // them. 7222 is 56 * 128 + 54, which gives b6 38.
                        m.add_rdmaports(7222);
                        m.add_rdmaports(7223);
                      }),
      Encoded<KivoClusterDefaults>("68 d0 ff ff ff 07",
                                   [](auto& m) { m.set_snapcontainermax(m.snapcontainermax()); }),
      Encoded<FSVolumeProperties>("f0 02 01 f0 02 02",
                                  [](auto& m) {
                                    // Field 46 needs a tag of two bytes, as 46 << 3 is 368: f0 02.
                                    // Being unpacked, it repeats both for each value.
                                    m.add_filefilterids(1);
                                    m.add_filefilterids(2);
                                  }),
      Encoded<StackInfo>("0a 01 61 18 07",
                         [](auto& m) {
                           m.set_filename("a");
                           // The tag 18 stands for field 3, so the number does not follow on from
                           // filename, which is field 1.
                           m.set_lineno(7);
                         }),

      Encoded<diva::MirrorSummary>("35 00 00 48 42", [](auto& m) { m.set_completionpcnt(50); }),
      Encoded<diva::SnapshotInfo>("60 00", [](auto& m) { m.set_snapshotinprogress(false); }),
      Encoded<diva::FileServerHeartbeatRequest>("80 01 01 88 01 00 e8 01 01",
                                                [](auto& m) {
                                                  // Tags grow to two bytes from field 16 on: 16 << 3
                                                  // is 128, written 80 01. The other two fields here
                                                  // are 17 and 29.
                                                  m.set_ipv6support(true);
                                                  // Zero, but set, so 88 01 00 is written and a reader
                                                  // can tell it from an absent number.
                                                  m.set_requestnum(0);
                                                  m.set_nfsclientheartbeat(true);
                                                }),
      Encoded<diva::FileServerCommand>(
          "08 11",
          [](auto& m) { m.set_work(diva::FileServerCommand::RELINQUISH_ALL_VIRTUAL_IPS); }),
      Encoded<diva::AssignedVolsCommand>("10 05 10 07",
                                         [](auto& m) {
                                           // Unpacked like the gids above: each value brings its
                                           // own tag 10.
                                           m.add_voladds(5);
                                           m.add_voladds(7);
                                         }),
      Encoded<diva::FileServerContainerReportRequest>("c0 01 01",
                                                      [](auto& m) { m.set_completelist(true); }),

      Encoded<KvMutationMsg>("08 00", [](auto& m) { m.set_setop(false); }),
      Encoded<ContainerVcdListResponse>("08 00 18 01",
                                        [](auto& m) {
                                          // A zero status still takes two bytes, 08 00, because it
                                          // was set explicitly.
                                          m.set_status(0);
                                          m.set_hasmore(true);
                                        }),
      Encoded<MiniInodeMsg>("08 05 c8 02 07",
                            [](auto& m) {
                              m.set_cinum(5);
                              // Field 41: 41 << 3 is 328, which as a varint is c8 02.
                              m.set_compositepolicyid(7);
                            }),
      Encoded<IncrementRequest>("2a 02 05 07",
                                [](auto& m) {
                                  // Packed: 2a is field 5 with a length, 02 counts the bytes, and
                                  // the bare values follow.
                                  m.add_amount(5);
                                  m.add_amount(7);
                                }),
      Encoded<BraskRowInfo>("c0 01 01", [](auto& m) { m.set_isobjmarkedforpurge(true); }),
      Encoded<S3AccountListResponse>("08 00 20 00",
                                     [](auto& m) {
                                       m.set_status(0);
                                       // An explicit total of zero is sent as 20 00, so it differs
                                       // from a reply that gives no total.
                                       m.set_total(0);
                                     }),
      Encoded<IAMAccountStatsRecord>("10 02",  // proto3: no zeros
                                     [](auto& m) {
                                       // Without presence, setting zero equals not setting it. The
                                       // output therefore starts with field 2, tag 10.
                                       m.set_usercount(0);
                                       m.set_bucketcount(2);
                                     }),
      Encoded<tirngateway::FileTransferId>("09 01 00 00 00 00 00 00 00 11 02 00 00 00 00 00 00 00",
                                           [](auto& m) {
                                             // Eight fixed bytes, low byte first. The field is
                                             // repeated but not packed, so its tag is 09, wire
                                             // type 1, with no length behind it.
                                             m.add_shahash(1);
                                             m.set_uniq(2);
                                           }),
  };
  for (const Example& example : examples) {
    // EXPECT lets the remaining examples run after a mismatch, and the type name tells which one
    // failed.
    EXPECT_EQ(example.bytes, example.expected) << example.type;
  }
}

// Compares values by their printed form, so rows of different types share one table. The two sides
// need not have the same type, but must print alike: a bool prints as true, not as 1.
struct Default {
  template <class Value, class Expected>
  Default(const char* what, const Value& value, const Expected& expected)
      : what(what),
        value(testing::PrintToString(value)),
        expected(testing::PrintToString(expected)) {}

  // Only borrowed, which suits the string literals in the table.
  const char* what;
  // Copies, made in the constructor while the temporary messages that the values come from still
  // exist.
  std::string value, expected;
};

// A default is not sent; the reader fills it in from its own schema. Changing one would therefore
// change what an absent field means, with no difference in the bytes.
TEST(Messages, AbsentFieldsReadAsTheirDefaults) {
  const KivoClusterDefaults cluster;
  const Default defaults[] = {
      {"header version", RpcHeader().version(), 1},
      {"tier credentials", TierCredentials().credtype(), 1},
      {"setattr stamps ctime", SetattrMsg().setserverctime(), true},
      {"setattr allows compression", SetattrMsg().cancompress(), true},
      {"volume aces count", VolumeAces().enforceaces(), true},
      {"replica state", Server().state(), Server::VALID},
      {"binding key", RpcBindingRequest().keytype(), ServerKey},
      {"alarm id", AlarmMsg().alarmid(), 2},
      {"root volume", cluster.clusterrootname(), "kivo.cluster.root"},
      {"snapshot containers from", cluster.snapcontainermin(), 256000048},
      {"snapshot containers to", cluster.snapcontainermax(), 2147483600},
      {"object store port", cluster.s3defaults().defaultport(), 9000},
      {"tagging refused", KivoExtendedErrorString().strerrsecuritypolicytaggingnotallowed(),
       "Tagging not allowed for security policy"},

      {"lookup page", diva::ContainerLookupRequest().maxcontainers(), 100},
      {"root directory", diva::VolumeProperties().rootdirperms(), 0755},
      {"password", diva::PasswordConfiguration().algotype(), diva::PasswordConfiguration::AES256},
      {"object store", diva::TierProperties().objectstoretype(), diva::S3_AWS},

      {"deferred delete", DeleteAsyncEntry().flags(), DeleteTypeMe},
      {"path walk", PathWalkPlusResponse().pstatus(), WalkDone},
      {"policy attribute", FSDefaults().securitypolicyxattrname(), "security.kivo.policy"},

      {"scanning consumer", ScanRequest().consumerid(), std::numeric_limits<uint64_t>::max()},
      {"index order", SIndexInfo().missingandnullordering(), SIndexInfo::MissingAndNullLast},
      {"index class", DBInternalDefaults().replicaclassnameforsindex(), "kivodb.si"},
      {"compaction kind", TabletCompactRequest().type(), ForcedCompactionDefault},

      {"message time", SkarelTopicMetaEntry().timestamptype(), CreateTime},
      {"partitions", SkarelInternalDefaults().maxfeedspertopic(), 4095},
      {"last offset", SkarelInternalDefaults().keyseqinfinity(), "7fffffffffffffff"},
      {"stream setting", SkarelConfigDefaults().rpctimeout(), "streams.rpc.timeout.ms"},
      {"bucket row", BraskDefaults().bucketpropsrowkey(), "  _kivo.internal.bkt.props"},
      {"account tables", S3ServerDefaults().defaultcfname(), "DefaultCf"},
  };
  for (const Default& d : defaults) EXPECT_EQ(d.value, d.expected) << d.what;
  // Reading defaults must not set them: the message still encodes to nothing.
  EXPECT_EQ(cluster.SerializeAsString(), "");
}

// A newer service may send commands that we have never heard of. We must still hear the others.
TEST(Messages, AnUnknownCommandDoesNotSpoilTheReply) {
  // Parses two commands, one with a number that the enum lacks and one that it has.
  diva::FileServerHeartbeatResponse reply;
  const std::string unknown = "\x08\x63";  // work = 99
  const std::string known = "\x08\x07";
  // Each command is an entry of the same repeated field: tag 1a for field 3, then the length 02.
  // The unknown number must not make the parse fail.
  ASSERT_TRUE(reply.ParseFromString("\x1a\x02" + unknown + "\x1a\x02" + known));
  ASSERT_EQ(reply.fileservercmds_size(), 2);
  // The 99 is kept aside as an unknown field, so work() reads as its default. Code that acts on
  // commands thus sees NO_WORK.
  EXPECT_EQ(reply.fileservercmds(0).work(), diva::FileServerCommand::NO_WORK);
  // The entry behind the unknown one keeps its place and its value, 7.
  EXPECT_EQ(reply.fileservercmds(1).work(), diva::FileServerCommand::SERVER_REGISTRATION);
  EXPECT_EQ(reply.fileservercmds(0).SerializeAsString(), unknown);  // passed on as it came
}

}  // namespace
}  // namespace kivo::fs
