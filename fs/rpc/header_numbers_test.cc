// Against the generated code of RpcHeader.
#include "fs/rpc/header_numbers.h"

#include <gtest/gtest.h>

#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

bool Read(const std::string& bytes, HeaderReader* reader) {
  return reader->Read({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

TEST(HeaderNumbers, AreThoseOfRpcHeader) {
  // 127 and 128 lie on either side of the step from one varint byte to two, and UINT64_MAX needs
  // ten.
  for (const uint64_t value : {uint64_t{0}, uint64_t{127}, uint64_t{128}, uint64_t{UINT32_MAX},
                               uint64_t{1} << 62, UINT64_MAX}) {
    const auto small = static_cast<uint32_t>(value);
    RpcHeader header;
    header.set_version(1);
    header.set_epoch(small);
    // The complement differs from the epoch, so mixing up the two fixed fields would show.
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
  }
}

TEST(HeaderReader, ReadsAllHeadersOfAConnection) {
  HeaderReader reader;
  RpcHeader header;
  // Serializing again what was read also reveals a field left over from an earlier header, as all
  // calls share one reader.
  auto expectRead = [&] {
    const std::string bytes = header.SerializeAsString();
    EXPECT_TRUE(Read(bytes, &reader));
    EXPECT_EQ(reader.header().SerializeAsString(), bytes);
  };
  header.set_version(1);
  for (const uint64_t value : {uint64_t{0}, uint64_t{128}, uint64_t{1} << 62, UINT64_MAX}) {
    header.set_epoch(value);
    header.set_program_proc(~value);
    header.set_sequence(value);
    header.set_callid(value);
    header.set_request(value & 1);
    expectRead();
    header.add_ipaddr(
        0x7f000001);  // the rest changes with the numbers, and stays while they change
    header.mutable_sessionkey()->set_key("key");
    expectRead();
    // Only a number differs from the header before, so this one takes the short way.
    header.set_callid(7);
    expectRead();
    // Another version is not ordinary and makes the reader forget the rest. Back at version 1 the
    // header must be parsed whole, or the version would stay 2.
    header.set_version(2);
    expectRead();
    header.set_version(1);
    expectRead();
    // The next round thus starts with a rest that differs from the last one read.
    header.clear_sessionkey();
  }

  // A damaged one is refused, also where only its first numbers are new.
  const std::string whole = header.SerializeAsString();
  const size_t needed = whole.find("\x50");  // where the addresses begin
  // Even no bytes at all must be refused: a header that lacks its required numbers counts as
  // damaged. The cut at `needed` itself is left out, since a header without addresses is complete.
  for (size_t size = 0; size < needed; ++size) {
    EXPECT_FALSE(Read(whole.substr(0, size), &reader)) << size;
    // Restores the remembered rest, so that each cut header meets a reader prepared for the short
    // way.
    EXPECT_TRUE(Read(whole, &reader));
  }
  // Here the numbers are intact and the damage is in the rest.
  EXPECT_FALSE(Read(whole.substr(0, whole.size() - 1), &reader));
}

}  // namespace
}  // namespace kivo::fs
