// Against the generated code of RpcHeader.
#include "fs/rpc/header_numbers.h"

#include <gtest/gtest.h>

#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

bool Parse(const std::string& bytes, RpcHeader* header) {
  return ParseHeaderNumbers({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, header);
}

TEST(HeaderNumbers, AreThoseOfRpcHeader) {
  for (const uint64_t value : {uint64_t{0}, uint64_t{127}, uint64_t{128}, uint64_t{UINT32_MAX},
                               uint64_t{1} << 62, UINT64_MAX}) {
    const auto small = static_cast<uint32_t>(value);
    RpcHeader header;
    header.set_version(1);
    header.set_epoch(small);
    header.set_program_proc(~small);
    header.set_sequence(value);
    header.set_callid(small);
    header.set_request(value & 1);
    header.set_connid(small);
    header.set_flags(0x40);
    HeaderNumbers written;
    written.Add(RpcHeader::kVersionFieldNumber, 1);
    written.AddFixed32(RpcHeader::kEpochFieldNumber, small);
    written.AddFixed32(RpcHeader::kProgramProcFieldNumber, ~small);
    written.Add(RpcHeader::kSequenceFieldNumber, value);
    written.Add(RpcHeader::kCallidFieldNumber, small);
    written.Add(RpcHeader::kRequestFieldNumber, value & 1);
    written.Add(RpcHeader::kConnidFieldNumber, small);
    written.Add(RpcHeader::kFlagsFieldNumber, 0x40);
    EXPECT_EQ(std::string(written.bytes().begin(), written.bytes().end()),
              header.SerializeAsString());

    header.set_port(5660);
    header.set_myid(value);
    header.set_rdmaport(0);
    header.add_ipv6addr(std::string(16, 'x'));
    header.add_ipaddr(0x7f000001);
    header.add_ipaddr(small);
    // What the last frame had is gone.
    RpcHeader parsed;
    parsed.add_ipaddr(1);
    parsed.set_keynum(1);
    EXPECT_TRUE(Parse(header.SerializeAsString(), &parsed));
    EXPECT_EQ(parsed.SerializeAsString(), header.SerializeAsString());
  }
}

TEST(HeaderNumbers, LeaveOtherHeadersToRpcHeader) {
  RpcHeader header, parsed;
  header.set_version(1);
  header.set_epoch(300);
  header.set_program_proc(1);
  header.set_sequence(300);
  header.set_callid(300);
  header.set_request(true);
  const std::string whole = header.SerializeAsString();
  ASSERT_TRUE(Parse(whole, &parsed));
  for (size_t size = 0; size < whole.size(); ++size) {
    EXPECT_FALSE(Parse(whole.substr(0, size), &parsed)) << size;
  }
  header.mutable_sessionkey()->set_key("key");
  EXPECT_FALSE(Parse(header.SerializeAsString(), &parsed));
  EXPECT_FALSE(Parse(whole + '\x38' + std::string(11, '\x80') + '\1', &parsed));
}

}  // namespace
}  // namespace kivo::fs
