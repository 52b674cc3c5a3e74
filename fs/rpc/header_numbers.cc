/*
 * Reads a header by a short way where it can: twelve bytes of fixed layout, then three varints,
 * then a comparison of what follows with the last header's. If that is equal, just five numbers
 * are set in the RpcHeader kept from before; otherwise the generated parser reads it all and the
 * remainder is remembered.
 */
#include "fs/rpc/header_numbers.h"

#include <cstring>
#include <string_view>

#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

// Moves `in` behind the field. False when another one is there, or it does not end.
bool ReadNumber(int field, const uint8_t** in, const uint8_t* end, uint64_t* value) {
  // Compares a single tag byte of wire type 0, which works for field numbers up to 15.
  if (*in == end || *(*in)++ != field << 3) return false;
  *value = 0;
  // Seven bits per byte, lowest first: 0x80 0x01 gives 128. Ten bytes at most.
  for (int shift = 0; *in < end && shift < 64; shift += 7) {
    const uint8_t byte = *(*in)++;
    *value |= uint64_t{byte & 0x7fu} << shift;
    if (byte < 0x80) return true;
  }
  return false;
}

}  // namespace

HeaderReader::HeaderReader() : header_(std::make_unique<RpcHeader>()) {}
HeaderReader::~HeaderReader() = default;

bool HeaderReader::Read(std::span<const uint8_t> bytes) {
  enum : uint8_t { kFixed32 = 5 };
  struct [[gnu::packed]] {
    uint8_t versionTag, version, epochTag;
    uint32_t epoch;
    uint8_t procedureTag;
    uint32_t procedure;
  } first;
  uint64_t sequence, callId, request;
  const uint8_t* in = bytes.data() + sizeof first;
  const uint8_t* const end = bytes.data() + bytes.size();
  bool ordinary = bytes.size() > sizeof first;
  if (ordinary) {
    memcpy(&first, bytes.data(), sizeof first);
    ordinary = first.versionTag == RpcHeader::kVersionFieldNumber << 3 && first.version == 1 &&
               first.epochTag == (RpcHeader::kEpochFieldNumber << 3 | kFixed32) &&
               first.procedureTag == (RpcHeader::kProgramProcFieldNumber << 3 | kFixed32) &&
               ReadNumber(RpcHeader::kSequenceFieldNumber, &in, end, &sequence) &&
               ReadNumber(RpcHeader::kCallidFieldNumber, &in, end, &callId) &&
               ReadNumber(RpcHeader::kRequestFieldNumber, &in, end, &request);
  }
  const std::string_view rest(reinterpret_cast<const char*>(in), ordinary ? end - in : 0);
  // The version needs no setting: the kept header was ordinary too, so it is 1 already.
  if (ordinary && ordinary_ && rest == rest_) {
    header_->set_epoch(first.epoch);
    header_->set_program_proc(first.procedure);
    header_->set_sequence(sequence);
    header_->set_callid(callId);
    header_->set_request(request);
    return true;
  }
  const bool parsed = header_->ParseFromArray(bytes.data(), bytes.size());
  // After a failed parse the kept header is no base for the short way, so the next one is parsed
  // whole.
  ordinary_ = ordinary && parsed;
  rest_ = rest;
  return parsed;
}

}  // namespace kivo::fs
