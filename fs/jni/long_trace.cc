/*
 * Formats a line into a fixed stack buffer, gives it the next call number, and writes each piece
 * as one trace record. A piece is spread over three strings, because a record keeps only the start
 * of each. An empty text writes no record.
 */
#include "fs/jni/long_trace.h"

#include <algorithm>
#include <cinttypes>
#include <cstdarg>
#include <cstdio>

namespace kivo::fs::jni {
namespace {

constexpr size_t kSlot = 63;  // characters that a record keeps of a string
constexpr size_t kPiece = 3 * kSlot;
constexpr size_t kMaxPieces = 21;

std::atomic<uint64_t> g_callId = 0;

}  // namespace

std::vector<std::string_view> PiecesOf(std::string_view text) {
  std::vector<std::string_view> pieces;
  for (size_t at = 0; at < text.size() && pieces.size() < kMaxPieces; at += kPiece) {
    pieces.push_back(text.substr(at, kPiece));
  }
  return pieces;
}

void WriteLong(TraceLevel level, const char* file, int line, const char* format, ...) {
  // Room for 21 * 189 = 3969 characters and the closing zero; vsnprintf cuts off what is longer.
  char text[kMaxPieces * kPiece + 1] = "";
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  char id[32];
  snprintf(id, sizeof id, "%" PRIx64, ++g_callId);
  for (std::string_view piece : PiecesOf(text)) {
    char slots[3][kSlot + 1] = {};
    // A piece of 100 characters fills the slots with 63, 37 and 0. The zeroed extra byte ends each
    // string.
    for (char* slot : slots) piece.remove_prefix(piece.copy(slot, kSlot));
    trace::Write(Module::JniCommon, std::min(level, TraceLevel::Info), file, line, "%s:%s%s%s", id,
                 slots[0], slots[1], slots[2]);
  }
}

}  // namespace kivo::fs::jni
