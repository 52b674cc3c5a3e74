/*
 * Turns a printf call into a compact binary record and back into text. Encode walks the format
 * with NextArg, collects the arguments and picks a type, whose Layout tells where strings and
 * words lie. PrintData uses the same Layout to put them back in call order and hands them to
 * snprintf, while Adopt first checks a foreign format against it. The slot size is not stored in
 * the record, so writing and reading must use the same one. RecordBuffer keeps the records end to
 * end, linked by offsets in both directions.
 */
#include "fs/common/trace/trace_record.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>

namespace kivo::fs::trace {
namespace {

// Together with kMaxStrings this gives the 21 arguments that PrintData spells out, so a change
// here needs one there.
constexpr uint32_t kMaxWords = 17;
constexpr uint32_t kMaxStrings = 4;

// How a record type lays out its arguments. Strings come first in the record, each in a slot, but
// in the call the words may have been first.
struct Layout {
  uint8_t strings;
  // Can exceed the number of strings: a finished message is one string that spans four slots.
  uint8_t slots;
  bool words;
  bool wordsFirst;
};

// Types 0 to 17 are simply the number of words. Types 24 to 30 index the table, so 26 is four
// strings without words. The numbers between have no layout. Saved buffers carry these numbers, so
// the table's order must stay.
std::optional<Layout> LayoutOf(uint8_t type) {
  constexpr uint8_t kFirstWithStrings = 24;
  constexpr Layout kWithStrings[] = {
      {1, 1, true, false}, {2, 2, true, false}, {4, 4, false, false}, {3, 3, false, false},
      {1, 1, true, true},  {2, 2, true, true},  {1, 4, false, false},
  };
  static_assert(kFirstWithStrings + std::size(kWithStrings) - 1 == kMessage);
  if (type <= kMaxWords) return Layout{0, 0, true, true};
  if (type < kFirstWithStrings || type > kMessage) return std::nullopt;
  return kWithStrings[type - kFirstWithStrings];
}

// The type for arguments of that kind and order, or none.
std::optional<uint8_t> TypeOf(uint32_t strings, uint32_t words, bool wordsFirst) {
  if (strings == 0) return words;
  // Stops before kMessage, whose single string fills four slots and would not match what
  // EncodeArgs writes. Two strings followed by words give 25, words followed by one string give
  // 28, and three strings with a word give none.
  for (uint8_t type = kMaxWords + 1; type < kMessage; type++) {
    std::optional<Layout> layout = LayoutOf(type);
    if (layout && layout->strings == strings && layout->words >= (words > 0) &&
        layout->wordsFirst == wordsFirst) {
      return type;
    }
  }
  return std::nullopt;
}

enum class Arg { None, Int, Long, String, Other };

// What the next conversion of a printf format takes. `format` moves behind it. Formats may come
// from a file, so all that is not flags, a short width, one modifier and a conversion counts as
// Other.
Arg NextArg(const char*& format) {
  // "%-5lu" yields Long. "%.3f" and "%*d" yield Other, because neither the dot nor the star is
  // taken as a flag or a width.
  constexpr size_t kMaxWidthDigits = 3;
  while ((format = strchr(format, '%'))) {
    if (*++format == '%') {
      format++;
      continue;
    }
    format += strspn(format, "-+ #'0");
    const size_t digits = strspn(format, "0123456789");
    format += digits;
    const std::string_view modifier(format, strspn(format, "hlqjzt"));
    format += modifier.size();
    if (digits > kMaxWidthDigits || (modifier.size() > 1 && modifier != "hh" && modifier != "ll")) {
      return Arg::Other;
    }
    const bool wide = !modifier.empty() && modifier[0] != 'h';
    // Must come before the switch, which would step over the terminator and let the next search
    // run past the end of the format.
    if (*format == '\0') return Arg::Other;
    switch (*format++) {
      case 'd':
      case 'i':
      case 'o':
      case 'u':
      case 'x':
      case 'X':
        return wide ? Arg::Long : Arg::Int;
      case 'c':
        return modifier.empty() ? Arg::Int : Arg::Other;
      case 'p':
        return modifier.empty() ? Arg::Long : Arg::Other;
      case 's':
        return modifier.empty() ? Arg::String : Arg::Other;
      default:
        return Arg::Other;
    }
  }
  return Arg::None;
}

// Copies at most `slot` - 1 characters. With a slot of 8, "abcdefg" fits whole and "abcdefgh"
// becomes "abcd...". The zero fill keeps stale memory out of the record.
void CopyString(uint64_t* to, uint32_t slot, const char* string, bool marksCut = true) {
  constexpr char kCut[] = "...";
  char* text = reinterpret_cast<char*>(to);
  strncpy(text, string, slot - 1);  // fills the rest with zeros
  text[slot - 1] = '\0';
  if (marksCut && strnlen(string, slot) == slot)
    memcpy(text + slot - sizeof kCut, kCut, sizeof kCut);
}

// Returns false when the arguments have no binary form.
bool EncodeArgs(Record* record, uint32_t slot, const char* format, va_list args) {
  // The record is not touched until all checks have passed, but `args` may be partly consumed by
  // then.
  const char* strings[kMaxStrings];
  uint64_t words[kMaxWords];
  uint32_t stringCount = 0, wordCount = 0, turns = 0;
  bool wordsFirst = false;
  const char* next = format;
  for (Arg arg, last = Arg::None; (arg = NextArg(next)) != Arg::None; last = arg) {
    if (arg == Arg::Other) return false;
    bool isString = arg == Arg::String;
    // Strings and words may change places once, since a Layout holds one group of each. "%d %d %s"
    // passes, while "%s %d %s" turns twice and is refused.
    if (last == Arg::None) {
      wordsFirst = !isString;
    } else if (isString != (last == Arg::String) && ++turns > 1) {
      return false;
    }
    if (isString) {
      if (stringCount == kMaxStrings) return false;
      const char* string = va_arg(args, const char*);
      strings[stringCount++] = string ? string : "(nil)";
    } else {
      if (wordCount == kMaxWords) return false;
      // A 32-bit argument is widened with zeros: -1 is kept as 0xffffffff, and %d later reads only
      // the low half.
      words[wordCount++] = arg == Arg::Long ? va_arg(args, uint64_t) : va_arg(args, unsigned);
    }
  }
  // Without arguments the format is printed as it stands, and "%%" would stay as it is.
  if (stringCount + wordCount == 0 && strchr(format, '%')) return false;
  std::optional<uint8_t> type = TypeOf(stringCount, wordCount, wordsFirst);
  if (!type) return false;

  uint64_t* to = record->data;
  // Slots are counted in 64-bit words, so `slot` must be a multiple of 8.
  for (uint32_t i = 0; i < stringCount; i++, to += slot / 8) CopyString(to, slot, strings[i]);
  to = std::copy_n(words, wordCount, to);
  record->head.fmt = format;
  record->head.type = *type;
  record->head.length = to - record->data;
  return true;
}

// The arguments of a record in the order of its format's conversions, strings as their addresses.
struct CallArgs {
  // String entries are addresses inside the record, which must therefore outlive this.
  uint64_t args[kMaxWords + kMaxStrings] = {};
  uint32_t count = 0;
  uint32_t firstString = 0;
  uint32_t strings = 0;
};

// None when the record is not laid out as its type says.
std::optional<CallArgs> InCallOrder(const Entry& entry, uint32_t slot) {
  // With a slot of 64, a record of type 28 and length 10 has one string in words 0 to 7 and two
  // integers behind it. The call order is the two integers, then the string.
  std::optional<Layout> layout = LayoutOf(entry.type);
  uint32_t slotWords = slot / 8;
  // Also keeps the subtraction below from wrapping around.
  if (!layout || entry.length < layout->slots * slotWords) return std::nullopt;
  const uint64_t* firstWord = entry.data() + layout->slots * slotWords;
  uint32_t words = layout->words ? entry.length - layout->slots * slotWords : 0;
  if (words > kMaxWords) return std::nullopt;

  CallArgs call;
  call.count = words + layout->strings;
  call.firstString = layout->wordsFirst ? words : 0;
  call.strings = layout->strings;
  std::copy_n(firstWord, words, call.args + (layout->wordsFirst ? 0 : layout->strings));
  for (uint32_t i = 0; i < layout->strings; i++) {
    call.args[call.firstString + i] = reinterpret_cast<uint64_t>(entry.data() + i * slotWords);
  }
  return call;
}

}  // namespace

void Encode(Record* record, uint32_t slot, const char* format, va_list args) {
  // EncodeArgs may read some arguments before it gives up, and vsnprintf has to start again from
  // the first.
  va_list again;
  va_copy(again, args);
  bool encoded = EncodeArgs(record, slot, format, again);
  va_end(again);
  if (encoded) return;

  // Four strings carry the finished text.
  char text[kMaxStrings * kMaxSlot] = {};
  vsnprintf(text, sizeof text, format, args);
  // Each slot takes the next `slot` - 1 characters, so a slot of 64 keeps 252 in all. Pieces past
  // the end of the text are empty because the array was zeroed. Only the last piece marks a cut,
  // as the others run on into the next slot.
  for (uint32_t i = 0; i < kMaxStrings; i++) {
    CopyString(record->data + i * slot / 8, slot, text + i * (slot - 1), i + 1 == kMaxStrings);
  }
  record->head.fmt = "%s%s%s%s";
  record->head.type = *TypeOf(kMaxStrings, 0, false);
  record->head.length = kMaxStrings * slot / 8;
}

void EncodeMessage(Record* record, uint32_t slot, const char* message) {
  CopyString(record->data, 4 * slot, message ? message : "(nil)");
  record->head.fmt = "%s";
  record->head.type = kMessage;
  record->head.length = 4 * slot / 8;
}

// Like snprintf, the result can exceed `size`. A record that does not match its type gives 0 and
// leaves the buffer as it was.
int PrintData(char* buffer, size_t size, const Entry& entry, uint32_t slot) {
  if (entry.type == 0) return snprintf(buffer, size, "%s", entry.fmt);
  std::optional<CallArgs> call = InCallOrder(entry, slot);
  if (!call) return 0;
  // On x86-64 integers and pointers travel alike as variable arguments, each in 64 bits, and the
  // surplus ones are not looked at.
  const uint64_t(&a)[21] = call->args;
  return snprintf(buffer, size, entry.fmt, a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8],
                  a[9], a[10], a[11], a[12], a[13], a[14], a[15], a[16], a[17], a[18], a[19],
                  a[20]);
}

// Too many conversions, or a string where the record has a word, would make snprintf follow a bad
// address. Fewer conversions than arguments are accepted. Type 0 needs no check, as its format is
// printed as plain text.
bool Adopt(Entry* entry, uint32_t slot, const char* format) {
  std::optional<CallArgs> call = InCallOrder(*entry, slot);
  if (!call) return false;
  uint32_t i = 0;
  const char* next = format;
  for (Arg arg; entry->type != 0 && (arg = NextArg(next)) != Arg::None; i++) {
    bool isString = i >= call->firstString && i < call->firstString + call->strings;
    if (arg == Arg::Other || i >= call->count || (arg == Arg::String) != isString) return false;
  }
  // Bytes from a file need not hold a terminator, and %s would read on until it met a zero.
  for (i = 0; i < call->strings; i++) {
    reinterpret_cast<char*>(entry->data() + (i + 1) * slot / 8)[-1] = '\0';
  }
  entry->fmt = format;
  return true;
}

// Memory is kept when the size stays the same and otherwise freed until the next Add. Either way,
// earlier Entry pointers must no longer be used.
void RecordBuffer::Clear(uint32_t size) {
  current_ = prev_ = 0;
  size = AtLeastOneRecord(size);
  if (size == size_) return;
  size_ = size;
  bytes_.reset();
}

// Fills in the time and the links in the caller's record before copying it.
bool RecordBuffer::Add(Record* record) {
  if (!bytes_) bytes_.reset(new (std::nothrow) std::byte[size_]);
  if (!bytes_) {  // a small buffer has to do
    // Shrinks to the smallest size that holds any record. If even that cannot be allocated, the
    // next line throws.
    Clear(0);
    bytes_ = std::make_unique_for_overwrite<std::byte[]>(size_);
  }
  Entry& head = record->head;
  uint32_t size = head.size();
  // At least one byte stays free, which is why the minimum size has one extra: the longest record
  // takes 2088 bytes and the smallest buffer 2089.
  if (current_ + size >= size_) return false;
  gettimeofday(&head.timestamp, nullptr);
  head.prevEntry = prev_;
  head.nextEntry = current_ + size;
  memcpy(bytes_.get() + current_, record, size);
  prev_ = current_;
  current_ = head.nextEntry;
  return true;
}

size_t RecordBuffer::Load(FILE* file, uint32_t size, uint32_t current) {
  size_ = size;
  bytes_ = std::make_unique_for_overwrite<std::byte[]>(size);
  // Keeps At from reading behind the loaded bytes.
  current_ = std::min(current, size);
  // The newest record's offset is not passed in, so a loaded buffer is walked forward from offset
  // 0.
  prev_ = 0;
  return fread(bytes_.get(), 1, size_, file);
}

Entry* RecordBuffer::At(uint32_t offset) {
  // The sum is made in 64 bits, so an offset near the 32-bit limit cannot wrap and pass.
  if (offset % alignof(Entry) != 0 || uint64_t{offset} + sizeof(Entry) > current_) return nullptr;
  auto* entry = reinterpret_cast<Entry*>(bytes_.get() + offset);
  bool whole = entry->nextEntry >= uint64_t{offset} + entry->size() && entry->nextEntry <= current_;
  return whole ? entry : nullptr;
}

// `entry` must lie in this buffer. The first record has offset 0 and links back to 0, so the
// strict comparison ends the walk there.
Entry* RecordBuffer::Older(const Entry& entry) {
  uint32_t offset = reinterpret_cast<const std::byte*>(&entry) - bytes_.get();
  return entry.prevEntry < offset ? At(entry.prevEntry) : nullptr;
}

}  // namespace kivo::fs::trace
