// Saved record buffers, and bytes as printable text.
#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <fstream>
#include <vector>

#include "fs/common/gtrace.h"
#include "fs/common/trace.h"

namespace kivo::fs {
namespace {

// A format, and its address in the process that wrote the records.
struct Format {
  // Stays 0 when from_chars finds no hexadecimal digits or a number too large for the type.
  uintptr_t key = 0;
  std::string val;
};

// A line "0x1000 text of the format".
Format ParseFormatLine(const std::string& line) {
  Format format;
  // Without a blank, find gives npos, and min turns that into the length of the line: all of it is
  // then the address, and the text stays empty.
  size_t blank = std::min(line.find(' '), line.size());
  // from_chars takes no "0x" in front of a hexadecimal number, so the digits start after it.
  // "0x1000 text" gives the key 4096 and the text "text".
  const char* digits = line.data() + (line.starts_with("0x") ? 2 : 0);
  std::from_chars(digits, line.data() + blank, format.key, 16);
  if (blank < line.size()) format.val = line.substr(blank + 1);
  return format;
}

std::string Address(const void* address) {
  char text[32];
  snprintf(text, sizeof text, "%p", address);
  return text;
}

std::string FormatTable(const std::vector<Format>& formats) {
  std::string text = "-------- Format String Dump --------\n";
  for (const Format& format : formats) {
    text += Address(reinterpret_cast<const void*>(format.key)) + " " + format.val + "\n";
  }
  return text;
}

}  // namespace

int GTraceSingleThread::SetBuffer(const char* file, uint32_t size, uint32_t current,
                                  uint32_t prev) {
  if (!file || size == 0 || current > size) return EINVAL;
  std::unique_ptr<FILE, int (*)(FILE*)> in(fopen(file, "re"), fclose);
  if (!in) {
    printf("ERROR in reading trace data. Invalid file : %s\n", file);
    return EINVAL;
  }
  // Taken after the file is open, so a slow or failing open keeps no thread from tracing.
  std::lock_guard lock(traceMtx_);
  mode_ = GTraceMode::DEFAULT;
  size_t read = records_.Load(in.get(), size, current, prev);
  if (read == size) return 0;
  // After a short read the part that did arrive is dropped, so that a later Dump finds no
  // half-filled buffer.
  records_.Clear(traceBufSize_);
  printf("ERROR in reading trace data. Failed to read %u bytes. instead read %zu bytes\n", size,
         read);
  return EINVAL;
}

int GTraceSingleThread::Dump(const char* file, uint32_t lines) {
  SetFile(stdout, false);
  std::ifstream in(file);
  if (!in) {
    printf("ERROR in dumping trace data. Invalid format string file : %s\n", file);
    return EINVAL;
  }
  std::vector<Format> formats;
  // The count is tested before getline, so lines beyond the number asked for are neither read nor
  // counted.
  for (std::string line; formats.size() < lines && std::getline(in, line);) {
    formats.push_back(ParseFormatLine(line));
  }
  if (formats.size() < lines) {
    printf("ERROR in dumping trace data. Failed to read %u lines instead read %zu lines : %s\n",
           lines, formats.size(), file);
    return EINVAL;
  }

  // Takes both mutexes without risk of deadlock, whichever order other threads use.
  std::scoped_lock lock(traceMtx_, outputMtx_);
  int err = 0;
  std::string text;
  for (uint32_t offset = 0; offset < records_.used();) {
    trace::Entry* entry = records_.At(offset);
    if (!entry) {
      text +=
          "ERROR in dumping trace data. Broken record at offset " + std::to_string(offset) + "\n";
      err = EINVAL;
      break;
    }
    // entry->fmt is an address in the process that wrote the records. Here it serves as a number
    // to look up, and must not be read through until Adopt has put this process's text in its
    // place.
    auto format = std::ranges::find(formats, reinterpret_cast<uintptr_t>(entry->fmt), &Format::key);
    // An unknown format ends the walk and prints the table for comparison, but leaves the result
    // 0. A broken record gives EINVAL.
    if (!entry->fmt || format == formats.end()) {
      text += "No fmt string found for " + Address(entry->fmt) + "\n" + FormatTable(formats);
      break;
    }
    if (!trace::Adopt(entry, maxstrlen_bytes_, format->val.c_str())) {
      entry->fmt = "(the format does not fit the record)";
    }
    PrintEntry(*entry, GTraceMode::CONTINUOUS, &text);
    offset = entry->nextEntry;
  }
  // Reached after an early end, too, so the records before the bad one are still printed.
  out_.Write(text);
  out_.Flush();
  records_.Clear(traceBufSize_);  // they point at formats that go away
  return err;
}

char* DumpPrintableString(StringRef src, char* dst, size_t dstLen) {
  if (src.empty()) src = "(nil)";
  size_t used = 0;
  for (unsigned char c : src) {
    // The rest of the array is zero, so a printable character is already a terminated text. Five
    // bytes are just enough for an escape such as \x0a and its terminator.
    char text[5] = {static_cast<char>(c)};
    // The backslash is escaped as well, or a literal "\x0a" in the source would look like an
    // escaped byte.
    if (c < ' ' || c > '~' || c == '\\') snprintf(text, sizeof text, "\\x%02x", c);
    size_t length = strlen(text);
    // An escape goes in whole or not at all, and one byte stays free for the terminator. A newline
    // needs 4 characters: it fits with dstLen 5, while dstLen 4 gives an empty text.
    if (used + length >= dstLen) break;
    memcpy(dst + used, text, length);
    used += length;
  }
  if (dstLen > 0) dst[used] = '\0';
  return dst;
}

}  // namespace kivo::fs
