// Helpers for those who read replies.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {

// The layers that ask for the status of a reply by the procedure it answers. Each knows its own
// procedures only.
enum class ReplyReader : uint8_t {
  kClient = 1,   // requests that the file client sends and waits for
  kTiering = 2,  // requests about tiered data
  kRaw = 4,      // requests that pass through as bytes
};

// The status of a reply. Nothing if this reader does not know the procedure: what that means is for
// the caller to say.
std::optional<int> StatusOf(ReplyReader reader, int program, int procedure,
                            const google::protobuf::MessageLite& reply);

// The status of a reply that passes through as bytes. Only its top level is read, since whoever
// gets the bytes will parse them. EPROTO if they are malformed.
std::optional<int> StatusOf(int program, int procedure, std::span<const std::byte> reply);

// The status of a reply whose type is known, for calls that take a GetStatusFn.
using GetStatusFn = int (*)(google::protobuf::MessageLite* reply);
template <class Reply>
int StatusOf(google::protobuf::MessageLite* reply) {
  return static_cast<Reply*>(reply)->status();
}

// Copies what a reply lists into an array of the caller, as far as it fits: a server may send more
// than it was asked for. Returns how many elements were copied.
template <class List, class T, size_t N>
size_t CopyBounded(const List& from, std::span<T, N> to) {
  const size_t count = std::min<size_t>(from.size(), to.size());
  std::copy_n(from.begin(), count, to.begin());
  return count;
}

}  // namespace kivo::fs
