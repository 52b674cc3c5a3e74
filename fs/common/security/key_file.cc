/*
 * Reads and rewrites the text of ticket and key files, and turns protobuf messages into the
 * encrypted words they hold and back. NextEntry and ReplaceEntry both cut lines with NextLine;
 * EncodeEntry and DecodeEntry leave encryption and Base64 to DataEncryption.
 */
#include "fs/common/security/key_file.h"

#include <google/protobuf/message_lite.h>

#include <algorithm>
#include <cerrno>
#include <string>

#include "fs/common/security/data_encryption.h"
#include "fs/common/words.h"

namespace kivo::fs {
namespace {

constexpr std::string_view kBlanks = " \t\r";

std::string_view NextLine(std::string_view* text) {
  std::string_view line = text->substr(0, text->find('\n'));
  // The last line may lack its newline: for \"a b\" the line has 3 bytes, and the minimum keeps
  // the removal at 3 instead of 4.
  text->remove_prefix(std::min(line.size() + 1, text->size()));
  return line;
}

}  // namespace

// The words are views into the caller's text, which must outlive them; the second is empty when
// the line has one word.
bool NextEntry(std::string_view* text, std::string_view* first, std::string_view* second) {
  while (!text->empty()) {
    std::string_view line = NextLine(text);
    *first = NextWord(&line, kBlanks);
    *second = NextWord(&line, kBlanks);
    if (!first->empty() && first->front() != '#') return true;
  }
  return false;
}

std::string ReplaceEntry(std::string_view text, std::string_view first, std::string_view second) {
  std::string result;
  while (!text.empty()) {
    // The word is taken from a copy, so a line that stays is written back whole, comments
    // included.
    std::string_view line = NextLine(&text), rest = line;
    if (NextWord(&rest, kBlanks) != first) result.append(line) += '\n';
  }
  return result.append(first).append(" ").append(second) += '\n';
}

std::string EncodeEntry(const google::protobuf::MessageLite& message) {
  std::string bytes = message.SerializeAsString();
  int size = static_cast<int>(bytes.size());
  std::string text(DataEncryption::GetEncodedLengthForKeyFileData(size), 0);
  int length = 0;
  int err = DataEncryption::EncodeDataForWritingToKeyFile(bytes.data(), size, text.data(),
                                                          static_cast<int>(text.size()), &length);
  text.resize(err == 0 ? length : 0);
  return text;
}

int DecodeEntry(std::string_view encoded, int maxLength, google::protobuf::MessageLite* message,
                int* reason) {
  int textLength = static_cast<int>(encoded.size());
  int room = DataEncryption::GetDecodedLengthForKeyFileData(encoded.data(), textLength);
  // Judged from the length of the text, before anything is allocated or decrypted; the reason is
  // not set in this case.
  if (room > maxLength) return E2BIG;
  std::string bytes(std::max(room, 0), 0);
  int length = 0;
  *reason = DataEncryption::DecodeDataFromKeyFile(encoded.data(), textLength, bytes.data(),
                                                  static_cast<int>(bytes.size()), &length);
  if (*reason != 0 || !message->ParseFromArray(bytes.data(), length)) return EBADF;
  return 0;
}

}  // namespace kivo::fs
