// Saved record buffers, and bytes as printable text.
#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <fstream>
#include <vector>

#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// A line "0x1000 text of the format".
fmt_t ParseFormatLine(const std::string& line) {
  // "0x1000 open %s" gives the key 4096 and the value "open %s". Only the first blank separates,
  // so later ones stay in the format.
  fmt_t format;
  size_t blank = std::min(line.find(' '), line.size());
  // from_chars does not accept a 0x prefix, even in base 16.
  const char* digits = line.data() + (line.starts_with("0x") ? 2 : 0);
  std::from_chars(digits, line.data() + blank, format.key, 16);
  if (blank < line.size()) format.val = line.substr(blank + 1);
  return format;
}

}  // namespace

// The result points into `fmts` and is good only as long as those strings live unchanged. With
// duplicate keys the first one wins.
const char* LookupFmtStr(std::span<const fmt_t> fmts, uintptr_t key) {
  auto found = std::ranges::find(fmts, key, &fmt_t::key);
  return key == 0 || found == fmts.end() ? nullptr : found->val.c_str();
}

void DumpFmts(std::span<const fmt_t> fmts) {
  printf("-------- Format String Dump --------\n");
  for (const fmt_t& fmt : fmts) {
    printf("%p %s\n", reinterpret_cast<const void*>(fmt.key), fmt.val.c_str());
  }
}

void GetTracingInfo(void*, CallbackFunc cb, void* cbarg) { cb(cbarg, 0); }

// Loads a saved record buffer for Dump to print. `current` is the number of bytes in use and may
// not exceed `size`.
int GTraceSingleThread::SetBuffer(const char* file, uint32_t size, uint32_t current) {
  if (!file || size == 0 || current > size) return EINVAL;
  std::unique_ptr<FILE, int (*)(FILE*)> in(fopen(file, "re"), fclose);
  if (!in) {
    printf("ERROR in reading trace data. Invalid file : %s\n", file);
    return EINVAL;
  }
  mode_ = GTraceMode::DEFAULT;
  std::lock_guard lock(outputMtx_);
  size_t read = printing_.Load(in.get(), size, current);
  if (read == size) return 0;
  // After a short read the buffer is emptied, so that Dump finds no half-loaded records.
  printing_.Clear(traceBufSize_);
  printf("ERROR in reading trace data. Failed to read %u bytes. instead read %zu bytes\n", size,
         read);
  return EINVAL;
}

// Prints the records that SetBuffer loaded, using formats from a text file. Once the walk has
// begun the buffer is emptied at its end, so another dump needs another SetBuffer. The early
// returns leave it loaded.
int GTraceSingleThread::Dump(const char* file, uint32_t lines) {
  SetFile(stdout, false);
  std::ifstream in(file);
  if (!in) {
    printf("ERROR in dumping trace data. Invalid format string file : %s\n", file);
    return EINVAL;
  }
  std::vector<fmt_t> formats;
  for (std::string line; formats.size() < lines && std::getline(in, line);) {
    formats.push_back(ParseFormatLine(line));
  }
  if (formats.size() < lines) {
    printf("ERROR in dumping trace data. Failed to read %u lines instead read %zu lines : %s\n",
           lines, formats.size(), file);
    return EINVAL;
  }

  std::lock_guard lock(outputMtx_);
  int err = 0;
  // At only returns a record whose nextEntry lies behind the record itself, so the walk moves
  // forward each round and ends even on damaged data.
  for (uint32_t offset = 0; offset < printing_.used();) {
    trace::Entry* entry = printing_.At(offset);
    if (!entry) {
      printf("ERROR in dumping trace data. Broken record at offset %u\n", offset);
      err = EINVAL;
      break;
    }
    // The stored pointer is an address in the process that wrote the record. Here it serves as a
    // key and must not be followed.
    const char* format = LookupFmtStr(formats, reinterpret_cast<uintptr_t>(entry->fmt));
    if (!format) {
      printf("No fmt string found for %p\n", static_cast<const void*>(entry->fmt));
      DumpFmts(formats);
      break;
    }
    // Adopt checks the conversions against the record before the format is used. The text put in
    // on failure has no conversions, so it reads none of the record's words.
    if (!trace::Adopt(entry, maxstrlen_bytes_, format)) {
      entry->fmt = "(the format does not fit the record)";
    }
    std::string line;
    PrintEntry(*entry, GTraceMode::DEFAULT, &line);
    out_.Write(line);
    offset = entry->nextEntry;
  }
  out_.Flush();
  printing_.Clear(traceBufSize_);  // they point at formats that go away
  return err;
}

char* DumpPrintableString(StringRef src, char* dst, size_t dstLen) {
  if (src.empty()) src = "(nil)";
  size_t used = 0;
  for (unsigned char c : src) {
    // A zero byte takes the escape branch below, so the text is never empty.
    char text[5] = {static_cast<char>(c)};
    // The backslash is escaped too, so that a literal one cannot be mistaken for the start of an
    // escape.
    if (c < ' ' || c > '~' || c == '\\') snprintf(text, sizeof text, "\\x%02x", c);
    size_t length = strlen(text);
    // Keeps one byte for the terminator and never splits an escape: "a" and a newline become
    // a\x0a, which needs a `dstLen` of 6. With 5 only the "a" is kept.
    if (used + length >= dstLen) break;
    memcpy(dst + used, text, length);
    used += length;
  }
  if (dstLen > 0) dst[used] = '\0';
  return dst;
}

}  // namespace kivo::fs
