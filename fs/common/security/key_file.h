// The text files that hold tickets and keys: words separated by blanks or tabs, one entry a line;
// lines that begin with # are comments. A word that holds a message has it in the encoded form of
// data_encryption.h.
#pragma once

#include <string>
#include <string_view>

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {

// Takes the next line with an entry off the text and gives its first two words; false at the end.
bool NextEntry(std::string_view* text, std::string_view* first, std::string_view* second);

// The text with this entry at its end, in the place of those that began with the same word.
std::string ReplaceEntry(std::string_view text, std::string_view first, std::string_view second);

// Empty when it fails: without a random source, or when the site's key for such files is no good.
std::string EncodeEntry(const google::protobuf::MessageLite& message);

// 0, E2BIG for more than `maxLength` bytes, or EBADF with the reason: the code of the decoder, or 0
// when the decoded bytes are no such message.
[[nodiscard]] int DecodeEntry(std::string_view encoded, int maxLength,
                              google::protobuf::MessageLite* message, int* reason);

}  // namespace kivo::fs
