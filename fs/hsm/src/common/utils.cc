#include "fs/hsm/src/common/utils.h"

#include <sys/stat.h>

#include <cerrno>
#include <charconv>
#include <cstdio>

#include "include/kivo/kivo_hsm.h"

namespace kivo::fs::hsm {

std::string_view Trim(std::string_view text, std::string_view space) {
  const size_t first = text.find_first_not_of(space);
  if (first == text.npos) return "";
  return text.substr(first, text.find_last_not_of(space) + 1 - first);
}

std::string_view NextLine(std::string_view* text) {
  const size_t end = text->find('\n');
  const std::string_view line = end == text->npos ? *text : text->substr(0, end + 1);
  text->remove_prefix(line.size());
  return line;
}

std::string ToHex(std::string_view bytes) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string text;
  text.reserve(2 * bytes.size());
  for (const uint8_t byte : bytes) text.append({kDigits[byte >> 4], kDigits[byte & 15]});
  return text;
}

bool FromHex(std::string_view text, std::string* bytes) {
  if (text.size() % 2 != 0) return false;
  bytes->reserve(bytes->size() + text.size() / 2);
  for (; !text.empty(); text.remove_prefix(2)) {
    uint8_t byte = 0;
    if (std::from_chars(text.data(), text.data() + 2, byte, 16).ptr != text.data() + 2)
      return false;
    bytes->push_back(byte);
  }
  return true;
}

}  // namespace kivo::fs::hsm

using namespace kivo::fs::hsm;

int read_file_to_buffer(const char* path_name, void* buffer, int64_t* buflen) {
  struct stat status;
  if (!path_name) return EINVAL;
  if (stat(path_name, &status) != 0) return errno;
  if (!buflen) return EINVAL;
  if (buffer) {
    if (status.st_size > *buflen) return EFBIG;
    memset(buffer, 0, *buflen);
    FILE* file = fopen(path_name, "re");
    if (!file) return errno;
    const int64_t got = fread(buffer, 1, status.st_size, file);
    fclose(file);
    if (got != status.st_size) return EIO;
  }
  *buflen = status.st_size;
  return 0;
}

int binaryToHexadecimal(const void* inBinaryBuffer, int inBinaryLength, char* outBuffer,
                        uint32_t* outBufferLength) {
  const size_t length = inBinaryLength;
  if (inBinaryLength < 0 || (!inBinaryBuffer && length > 0) || !outBuffer || !outBufferLength ||
      *outBufferLength <= 2 * length) {
    return EINVAL;
  }
  const Secret text(ToHex({static_cast<const char*>(inBinaryBuffer), length}));
  memset(outBuffer, 0, *outBufferLength);
  *outBufferLength = text.copy(outBuffer, text.size());
  return 0;
}

int hexadecimalToBinary(const char* inHexBuffer, void* outBuffer, uint32_t* outBufferLength) {
  Secret bytes;
  if (!inHexBuffer || !outBuffer || !outBufferLength || !FromHex(inHexBuffer, &bytes) ||
      bytes.size() > *outBufferLength) {
    return EINVAL;
  }
  *outBufferLength = bytes.copy(static_cast<char*>(outBuffer), bytes.size());
  return 0;
}

std::string trim_whitespace(const std::string& line) { return std::string(Trim(line)); }

bool isValidPortNumber(const char* sPortNumber) {
  if (!sPortNumber || *sPortNumber == '0') return false;
  const char* end = sPortNumber + strlen(sPortNumber);
  uint16_t port;
  const auto [stop, error] = std::from_chars(sPortNumber, end, port);
  return error == std::errc() && stop == end;
}
