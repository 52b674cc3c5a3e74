/*
 * Encodes a tree of fields with times into bytes and decodes it again. A document is a flag byte
 * with an optional stamp, the root's times, and a body of records closed by a zero byte; the body
 * alone may be packed in chunks. Times are stored relative to a parent: the stamp for the root and
 * its children, the container's own update time further down. Writer and the Take functions must
 * therefore hand down the same parent at each level. Failures are kept, in Writer and in the
 * Cursor, and looked at after the walk.
 */
#include "testing/rows/document.h"

#include <algorithm>
#include <bit>

#include "testing/rows/chunks.h"
#include "testing/rows/cursor.h"

namespace kivo::fs::standin::rows {
namespace {

constexpr int kMaxDepth = 1000;
constexpr int kTopOnly = -1;  // in place of a depth

// Of the document's first byte.
constexpr int kHasStamp = 0x01;
constexpr int kStampBits = 0x07;
constexpr int kHasDeletes = 0x08;
constexpr int kCompressed = 0x10;

enum TimeState { kAbsent, kAsParent, kSpelledOut };
constexpr Time Field::* kTimes[] = {&Field::created, &Field::updated, &Field::deleted};

// By time code: 1 to 3 count up from the parent's time, 4 is the time itself, 5 to 7 count down.
constexpr int kTimeWidths[] = {0, 1, 2, 4, 6, 4, 2, 1};

int FixedWidth(Kind kind) {
  constexpr int kWidths[] = {1, 2, 4, 8, 4, 8};
  return kind >= kInt8 && kind <= kDouble ? kWidths[kind - kInt8] : 0;
}

// How many bits of a field's size byte tell the size of the value; the others tell the name's.
int ValueBits(Kind kind, bool element) {
  // A boolean lives in the size byte itself, and outside an array a fixed width needs no telling.
  if (element) return 8;
  if (kind == kBool) return 1;
  return kind == kNull || FixedWidth(kind) ? 0 : 4;
}

// Without a parent the marker stays as it is, so a document with no stamp still reads back equal.
Time Resolved(Time time, Time parent) { return time == kParentTime && parent ? parent : time; }

void PutStamp(std::string* out, int flags, Time stamp) {
  const int uniqWidth = stamp.uniq ? WidthOf(stamp.uniq) : 0;
  Put(out, flags | (stamp.ms ? kHasStamp : 0) | CodeOfWidth(uniqWidth) << 1, 1);
  Put(out, stamp.ms, stamp.ms ? 6 : 0);
  Put(out, stamp.uniq, uniqWidth);
}

class Writer {
 public:
  Writer(const DocStyle& style, Time stamp) : style_(style), stamp_(stamp) {}

  bool ok() const { return ok_; }

  // Puts two state bits per time, then five code bits per time in two bytes, then the distances.
  // The codes are left out when nothing is spelled out. Testing `spelled` is enough for that: a
  // spelled-out time differs from its parent and so yields at least one byte.
  void Times(std::string* out, const Field& field, Time parent) {
    int states = 0;
    int codes = 0;
    std::string spelled;
    for (int i = 0; i < 3; ++i) {
      const Time time = field.*kTimes[i];
      if (!time) continue;
      if (!style_.fullTimes || time == parent || time == kParentTime) {
        states |= kAsParent << 2 * i;
      } else {
        states |= kSpelledOut << 2 * i;
        codes |= Relative(&spelled, time, parent) << 5 * i;
      }
    }
    Put(out, states, 1);
    if (!spelled.empty()) Put(out, codes, 2);
    *out += spelled;
  }

  std::string Body(const Field& container, Time parent) {
    std::string out;
    for (const Field& child : container.children) {
      Record(&out, child, container.kind == kArray, parent);
    }
    return out + '\0';
  }

 private:
  // Returns the time code, and above its three bits the uniq code.
  int Relative(std::string* out, Time time, Time parent) {
    if (time == kParentTime || time == parent) return 0;
    // There is nothing to measure from: the bytes written from here on are useless and EncodeDoc
    // drops them.
    if (!parent) ok_ = false;
    const bool later = time.ms > parent.ms;
    const uint64_t distance = later ? time.ms - parent.ms : parent.ms - time.ms;
    const int width = WidthOf(distance);
    // From a parent at 1000, the time 1300 is 300 later: width 2, code 2. A time 256 earlier also
    // has width 2 and gets code 8 - 2 = 6. A distance beyond 4 bytes gives way to the time itself
    // in 6.
    const int code = distance == 0 ? 0
                     : width == 8  ? 4
                     : later       ? CodeOfWidth(width)
                                   : 8 - CodeOfWidth(width);
    Put(out, code == 4 ? time.ms : distance, kTimeWidths[code]);
    // A uniq of 0 under a parent with another uniq still takes a byte, as width 0 means the
    // parent's.
    const int uniqWidth = time.uniq == parent.uniq ? 0 : WidthOf(time.uniq);
    Put(out, time.uniq, uniqWidth);
    return code | CodeOfWidth(uniqWidth) << 3;
  }

  // Returns what stands in the size's `bits` of the size byte.
  int Size(std::string* extensions, uint64_t size, int bits) const {
    if (bits <= 2) return bits ? size : 0;
    // The top four values tell of 1 to 4 extra bytes. Four bits hold up to 11 directly, and a size
    // of 20003 becomes 11 + 2 = 13 with two bytes after.
    const uint64_t most = (1 << bits) - 5;
    if (size <= most && style_.extensionBytes == 0) return size;
    const bool three = style_.extensionBytes == 3 && size >> 24 == 0;
    const int width = three ? 3 : std::max(style_.extensionBytes, WidthOf(size));
    Put(extensions, size, width);
    return most + width;
  }

  void Sizes(std::string* out, uint64_t name, uint64_t value, int valueBits) const {
    std::string extensions;
    // The name goes first so that its extension precedes the value's, the order in which TakeBody
    // reads them.
    const int low = Size(&extensions, name, 8 - valueBits);
    Put(out, low | Size(&extensions, value, valueBits) << (8 - valueBits), 1);
    *out += extensions;
  }

  void PutIndex(std::string* out, const Index& index) {
    // The shift leaves a zero flag byte in front of the four bytes of position.
    if (!index.associative) return Put(out, index.time.ms << 8, 5);
    std::string time;
    // The time is measured from the document's stamp, not from the parent. The index must have 1
    // to 4 bytes: the top two bits hold the count less 1, and a count of 4 is also written out
    // behind its width of 1.
    Put(out, 1 | Relative(&time, index.time, stamp_) << 1 | (index.bytes.size() - 1) << 6, 1);
    *out += time + (index.bytes.size() == 4 ? "\x01\x04" : "") + index.bytes;
  }

  std::string Decimal(const Field& field) const {
    const auto width = [&](uint32_t n) { return n == 0 && style_.shortDecimals ? 0 : WidthOf(n); };
    const size_t size = field.bytes.size();
    std::string out;
    Put(&out,
        CodeOfWidth(width(field.precision)) | CodeOfWidth(width(field.scale)) << 2 |
            std::min<size_t>(size, 15) << 4,
        1);
    // The mark 15 means that the size follows in four bytes, so a size of exactly 15 takes the
    // long form too.
    Put(&out, size, size >= 15 ? 4 : 0);
    Put(&out, field.precision, width(field.precision));
    Put(&out, field.scale, width(field.scale));
    return out + field.bytes;
  }

  void Record(std::string* out, const Field& field, bool element, Time parent) {
    std::string value;
    if (field.container()) {
      // Must match the parent that TakeBody will use, which is the update time it reads for this
      // container. With fullTimes off, that time is written as the parent's.
      const bool own = style_.fullTimes || !field.updated;
      value = Body(field, Resolved(own ? field.updated : kParentTime, parent));
    } else if (field.kind == kDecimal) {
      value = Decimal(field);
    } else if (field.kind == kText || field.kind == kBinary) {
      value = field.bytes;
    } else {
      // A negative number counts as a large unsigned one here: a kDate of -1 takes 8 bytes.
      Put(&value, field.number,
          field.kind >= kDate ? WidthOf(field.number) : FixedWidth(field.kind));
    }
    Put(out, field.kind | field.op << 5, 1);
    Sizes(out, field.name.size(), field.kind == kBool ? field.number != 0 : value.size(),
          ValueBits(field.kind, element));
    Times(out, field, parent);
    if (element) {
      PutIndex(out, field.index);
    } else {
      Sizes(out, field.order, 0, 0);
      *out += field.name;
    }
    *out += value;
  }

  const DocStyle style_;
  const Time stamp_;
  bool ok_ = true;
};

Time TakeRelative(Cursor* in, int codes, Time parent) {
  const int code = codes & 7;
  const int uniqWidth = WidthOfCode(codes >> 3);
  // Without a parent nothing but an exact repeat of it can be read, as for an index in a document
  // with no stamp.
  in->Require(parent || (code == 0 && uniqWidth == 0));
  const uint64_t number = in->Number(kTimeWidths[code]);
  return {code < 4    ? parent.ms + number
          : code == 4 ? number
                      : parent.ms - number,
          uniqWidth ? static_cast<uint32_t>(in->Number(uniqWidth)) : parent.uniq};
}

void TakeTimes(Cursor* in, Field* field, Time parent) {
  const int states = in->Number(1);
  in->Require(states >> 6 == 0);
  // 0x2A picks the upper bit of each pair, which kSpelledOut sets and kAsParent does not.
  const int codes = in->Number(states & 0x2A ? 2 : 0);
  for (int i = 0; i < 3; ++i) {
    const int state = states >> 2 * i & 3;
    if (state == kAsParent) {
      field->*kTimes[i] = Resolved(kParentTime, parent);
    } else if (state != kAbsent) {
      in->Require(state == kSpelledOut && parent);
      field->*kTimes[i] = TakeRelative(in, codes >> 5 * i, parent);
    }
  }
}

uint64_t TakeSize(Cursor* in, int part, int bits) {
  const int most = (1 << bits) - 5;
  // Up to two bits hold the number itself; `most` is negative for them and must not be used.
  return bits <= 2 || part <= most ? part : in->Number(part - most);
}

Index TakeIndex(Cursor* in, Time stamp) {
  const int flags = in->Number(1);
  if (flags == 0) return {.time = {in->Number(4), 0}};
  in->Require(flags & 1);
  Index index{.associative = true, .time = TakeRelative(in, flags >> 1, stamp)};
  uint64_t size = (flags >> 6) + 1;
  if (size == 4) {
    const int width = in->Number(1);
    in->Require(width <= 4);
    size = in->Number(width);
    in->Require(size >= 1 && size <= 4);
  }
  index.bytes = in->Bytes(size);
  return index;
}

void TakeScalar(Cursor* in, Field* field, uint64_t size) {
  const Kind kind = field->kind;
  if (kind == kBool) {
    field->number = size != 0;
  } else if (kind == kFloat) {
    // Read unsigned to match Real, which keeps the 32 bits of a float such as -1.5 without
    // extending their sign.
    field->number = in->Number(4);
  } else if (FixedWidth(kind)) {
    field->number = in->Signed(FixedWidth(kind));
  } else if (kind == kText || kind == kBinary) {
    field->bytes = in->Bytes(size);
  } else if (kind == kDecimal) {
    const int head = in->Number(1);
    const uint64_t digits = head >> 4 == 15 ? in->Number(4) : head >> 4;
    field->precision = in->Number(WidthOfCode(head));
    field->scale = in->Number(WidthOfCode(head >> 2));
    field->bytes = in->Bytes(digits);
  } else if (kind != kNull) {
    in->Require(size <= 8);
    field->number = in->Number(size);
  }
}

// Reads records up to the zero byte and calls itself for containers. After a failed Require the
// next Number gives 0, which ends the loop, so errors and excess depth need no exit of their own.
void TakeBody(Cursor* in, Field* container, Time parent, Time stamp, int depth) {
  in->Require(depth <= kMaxDepth);
  const bool array = container->kind == kArray;
  while (const int type = in->Number(1)) {
    Field& field = container->children.emplace_back();
    field.kind = static_cast<Kind>(type & 31);
    field.op = static_cast<Operation>(type >> 5);
    in->Require(field.kind >= kNull && field.kind <= kArray);
    const int valueBits = ValueBits(field.kind, array);
    const int nameBits = 8 - valueBits;
    const int sizes = in->Number(1);
    const uint64_t nameSize = TakeSize(in, sizes & ((1 << nameBits) - 1), nameBits);
    const uint64_t valueSize = TakeSize(in, sizes >> nameBits, valueBits);
    TakeTimes(in, &field, parent);
    if (array) {
      field.index = TakeIndex(in, stamp);
    } else {
      field.order = TakeSize(in, in->Number(1), 8);
      field.name = in->Bytes(nameSize);
      // Names may repeat but not go down, the order that Map sets up.
      in->Require(&field == container->children.data() || (&field - 1)->name <= field.name);
    }
    const size_t before = in->rest().size();
    if (field.container() && depth == kTopOnly) {
      // At kTopOnly a nested container keeps its name and times but gets no children.
      in->Bytes(valueSize);
    } else if (field.container()) {
      TakeBody(in, &field, field.updated, stamp, depth + 1);
    } else {
      TakeScalar(in, &field, valueSize);
    }
    // Compares the stated size with what was consumed. Kinds without size bits are left out, and
    // so is a boolean element, whose size field is its value.
    if (valueBits > 1 && field.kind != kBool) in->Require(before - in->rest().size() == valueSize);
  }
}

Time TakeStamp(Cursor* in, int flags) {
  const uint64_t ms = in->Number(flags & kHasStamp ? 6 : 0);
  return {ms, static_cast<uint32_t>(in->Number(WidthOfCode(flags >> 1)))};
}

// The given stamp takes effect when the flags hold none. On false, `doc` may be partly filled.
bool TakeDoc(std::string_view bytes, Doc* doc, Time stamp, int depth) {
  Cursor in(bytes);
  const int flags = in.Number(1);
  *doc = {.stamp = flags & kStampBits ? TakeStamp(&in, flags) : stamp,
          .hasDeletes = (flags & kHasDeletes) != 0,
          .version = static_cast<uint8_t>(flags >> 5)};
  TakeTimes(&in, &doc->root, doc->stamp);
  std::string body;
  if (flags & kCompressed) {
    if (!UnpackChunks(in.rest(), &body)) return false;
    in = Cursor(body);
  }
  // The root's children have the stamp as their parent, not root.updated, just as in EncodeDoc.
  TakeBody(&in, &doc->root, doc->stamp, doc->stamp, depth);
  return in.ok() && in.rest().empty();
}

}  // namespace

double Field::real() const {
  return kind == kFloat ? std::bit_cast<float>(static_cast<uint32_t>(number))
                        : std::bit_cast<double>(number);
}

const Field* Field::Find(std::string_view wanted) const {
  if (kind != kMap) return nullptr;
  for (const Field& child : children) {
    if (child.name == wanted) return &child;
  }
  return nullptr;
}

Field Number(Kind kind, int64_t number) { return {.kind = kind, .number = number}; }

Field Real(Kind kind, double real) {
  // The bits are kept as an integer, which real() turns back.
  return Number(kind, kind == kFloat ? std::bit_cast<uint32_t>(static_cast<float>(real))
                                     : std::bit_cast<int64_t>(real));
}

Field Text(std::string bytes, Kind kind) { return {.kind = kind, .bytes = std::move(bytes)}; }

Field Named(std::string name, Field field) {
  field.name = std::move(name);
  return field;
}

Field Map(std::vector<Field> fields) {
  std::sort(fields.begin(), fields.end(),
            [](const Field& a, const Field& b) { return a.name < b.name; });
  return {.kind = kMap, .children = std::move(fields)};
}

Field Array(std::vector<Field> elements) {
  // Replaces the indexes that the elements had with their positions, so an associative index must
  // be set afterwards.
  for (size_t i = 0; i < elements.size(); ++i) elements[i].index = {.time = {i, 0}};
  return {.kind = kArray, .children = std::move(elements)};
}

// Strips times, order, operation and index at each level; names, kinds and values stay.
Field Plain(Field field) {
  field.created = field.updated = field.deleted = {};
  field.order = 0;
  field.op = kNoOp;
  field.index = {};
  for (Field& child : field.children) child = Plain(std::move(child));
  return field;
}

// Gives nothing if a time had no parent to be measured from. The root's times are written ahead of
// the body and so stay outside the packing.
std::optional<std::string> EncodeDoc(const Doc& doc, const DocStyle& style) {
  const bool packed = style.compressor >= 0;
  std::string out;
  PutStamp(&out, (doc.hasDeletes ? kHasDeletes : 0) | (packed ? kCompressed : 0) | doc.version << 5,
           doc.stamp);
  Writer writer(style, doc.stamp);
  writer.Times(&out, doc.root, doc.stamp);
  const std::string body = writer.Body(doc.root, doc.stamp);
  if (!writer.ok()) return {};
  return out + (packed ? PackChunks(body, style.compressor, style.chunkSize) : body);
}

bool DecodeDoc(std::string_view bytes, Doc* doc, Time stamp) {
  return TakeDoc(bytes, doc, stamp, 1);
}

bool DecodeTop(std::string_view bytes, Doc* doc) { return TakeDoc(bytes, doc, {}, kTopOnly); }

// A zero time if there is no stamp or no bytes; what follows the stamp is not looked at.
Time StampOf(std::string_view bytes) {
  Cursor in(bytes);
  const int flags = in.Number(1);
  return TakeStamp(&in, flags);
}

// Gives a stamp to a document that has none; others, and empty bytes, come back unchanged. The
// rest of the bytes can stay as they are, because times marked as the parent's take on the new
// stamp when read.
std::string Stamped(std::string_view bytes, Time stamp) {
  if (bytes.empty() || (bytes[0] & kStampBits)) return std::string(bytes);
  std::string out;
  PutStamp(&out, static_cast<uint8_t>(bytes[0]), stamp);
  return out.append(bytes.substr(1));
}

}  // namespace kivo::fs::standin::rows
