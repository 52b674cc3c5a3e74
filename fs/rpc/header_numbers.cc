#include "fs/rpc/header_numbers.h"

#include <cstring>

#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

// Moves `in` behind the number. False when it does not end.
bool ReadVarint(const uint8_t** in, const uint8_t* end, uint64_t* value) {
  *value = 0;
  for (int shift = 0; *in < end && shift < 64; shift += 7) {
    const uint8_t byte = *(*in)++;
    *value |= uint64_t{byte & 0x7fu} << shift;
    if (byte < 0x80) return true;
  }
  return false;
}

}  // namespace

bool ParseHeaderNumbers(std::span<const uint8_t> bytes, RpcHeader* header) {
  enum : uint64_t { kVarint = 0, kBytes = 2, kFixed32 = 5 };
  header->Clear();
  const uint8_t* in = bytes.data();
  const uint8_t* const end = in + bytes.size();
  while (in < end) {
    uint64_t tag, value;
    if (!ReadVarint(&in, end, &tag)) return false;
    if (tag == (RpcHeader::kIpv6AddrFieldNumber << 3 | kBytes)) {
      if (!ReadVarint(&in, end, &value) || value > static_cast<size_t>(end - in)) return false;
      header->add_ipv6addr(in, value);
      in += value;
      continue;
    }
    if ((tag & 7) == kFixed32 && end - in >= 4) {
      uint32_t word;
      memcpy(&word, in, sizeof word);
      in += sizeof word;
      value = word;
    } else if ((tag & 7) != kVarint || !ReadVarint(&in, end, &value)) {
      return false;
    }
    switch (tag) {
      case RpcHeader::kVersionFieldNumber << 3:
        header->set_version(value);
        break;
      case RpcHeader::kEpochFieldNumber << 3 | kFixed32:
        header->set_epoch(value);
        break;
      case RpcHeader::kProgramProcFieldNumber << 3 | kFixed32:
        header->set_program_proc(value);
        break;
      case RpcHeader::kSequenceFieldNumber << 3:
        header->set_sequence(value);
        break;
      case RpcHeader::kCallidFieldNumber << 3:
        header->set_callid(value);
        break;
      case RpcHeader::kRequestFieldNumber << 3:
        header->set_request(value);
        break;
      case RpcHeader::kPortFieldNumber << 3:
        header->set_port(value);
        break;
      case RpcHeader::kIpaddrFieldNumber << 3:
        header->add_ipaddr(value);
        break;
      case RpcHeader::kConnidFieldNumber << 3:
        header->set_connid(value);
        break;
      case RpcHeader::kMyidFieldNumber << 3:
        header->set_myid(value);
        break;
      case RpcHeader::kFlagsFieldNumber << 3:
        header->set_flags(value);
        break;
      case RpcHeader::kDonottimeoutFieldNumber << 3:
        header->set_donottimeout(value);
        break;
      case RpcHeader::kCapabilitiesFieldNumber << 3:
        header->set_capabilities(value);
        break;
      case RpcHeader::kRdmaportFieldNumber << 3:
        header->set_rdmaport(value);
        break;
      case RpcHeader::kHasrdmapayloadFieldNumber << 3:
        header->set_hasrdmapayload(value);
        break;
      default:
        return false;
    }
  }
  return header->IsInitialized();
}

}  // namespace kivo::fs
