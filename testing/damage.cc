/*
 * Damages replies picked at random. Apply draws whether a reply is hit and how: it gets an earlier
 * message, a doubled frame, bulk data of another size, or a spoiled message. Spoil takes a message
 * apart without knowing its schema, changes a field, or goes down into its bytes, and puts it
 * together again. Set and Apply share the generator and the settings under one mutex.
 */
#include "testing/damage.h"

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>

#include <iterator>
#include <vector>

#include "testing/frame.h"

namespace kivo::fs::standin {
namespace {

using google::protobuf::io::CodedInputStream;
using google::protobuf::io::CodedOutputStream;
using google::protobuf::io::StringOutputStream;

// Statuses among them, and what lies at the edge of some type.
constexpr uint64_t kNumbers[] = {
    0,     1,     2,       3,     11,         17,   19,         20,         21,        22,    28,
    38,    116,   119,     136,   137,        2049, 8192,       65535,      65536,     20020, 20022,
    20023, 20025, 1 << 20, ~0ull, 1ull << 31, ~0u,  1ull << 32, 1ull << 62, 1ull << 63};

const std::string kTexts[] = {"",
                              ".",
                              "..",
                              "/",
                              "a/b",
                              "/kivo/other/a",
                              "%s",
                              "\xff\xfe",
                              std::string(3, 0),
                              std::string(5000, 'x'),
                              std::string(200'000, '/')};

constexpr size_t kMostRepeated = 300'000;  // bytes

// A field as it stands in a message: a number, or the bytes of anything else.
struct Field {
  uint32_t tag;
  uint64_t number = 0;
  std::string bytes = {};
};

bool Parse(std::string_view message, std::vector<Field>* fields) {
  CodedInputStream in(reinterpret_cast<const uint8_t*>(message.data()), message.size());
  while (const uint32_t tag = in.ReadTag()) {
    Field& field = fields->emplace_back(Field{tag});
    uint32_t size = 0;
    switch (tag % 8) {
      case kVarint:
        if (!in.ReadVarint64(&field.number)) return false;
        continue;
      case kBytes:
        if (!in.ReadVarint32(&size)) return false;
        break;
      case kFixed64:
      case kFixed32:
        size = tag % 8 == kFixed64 ? 8 : 4;
        break;
      default:
        return false;
    }
    if (size > message.size() || !in.ReadString(&field.bytes, size)) return false;
  }
  // ReadTag returns 0 at the end as well as at a bad tag; this tells the two apart.
  return in.ConsumedEntireMessage();
}

std::string Compose(const std::vector<Field>& fields) {
  std::string message;
  StringOutputStream stream(&message);
  CodedOutputStream out(&stream);
  for (const Field& field : fields) {
    out.WriteTag(field.tag);
    if (field.tag % 8 == kVarint) {
      out.WriteVarint64(field.number);
      continue;
    }
    if (field.tag % 8 == kBytes) out.WriteVarint32(field.bytes.size());
    out.WriteString(field.bytes);
  }
  // The stream claims spare room in the string ahead of its writes, so the string must be cut to
  // size before it is returned.
  out.Trim();
  return message;
}

template <class Random>
uint32_t Below(Random& random, uint32_t limit) {
  return random() / 16 % limit;
}
template <class Random, class List>
auto& Any(Random& random, List& list) {
  return list[Below(random, std::size(list))];
}

// Bytes that parse count as a nested message, even if they are really text. The recursion ends
// because nested bytes are shorter than what holds them, and an empty message is given a number,
// which has nothing inside.
template <class Random>
void Spoil(Random& random, std::string* message) {
  std::vector<Field> fields;
  if (!Parse(*message, &fields)) {
    *message = Any(random, kTexts);
    return;
  }
  if (fields.empty() || Below(random, 8) == 0) {  // one that is not there
    // A multiple of 8 has wire type 0, a number: a draw of 4 gives tag 40, which is field 5.
    fields.push_back({(1 + Below(random, 47)) * 8, Any(random, kNumbers)});
  }
  const size_t at = Below(random, fields.size());
  // This is a copy, since erasing and inserting move the elements that a reference would point to.
  const Field field = fields[at];
  switch (Below(random, 16)) {
    case 0:
      std::erase_if(fields, [&](const Field& other) { return other.tag == field.tag; });
      break;
    case 1:
      // Mostly one more copy, else many: an empty field gets 300000 / 100 = 3000 of them, one of
      // 200 bytes gets 1000.
      fields.insert(fields.begin() + at,
                    Below(random, 4) ? 1 : kMostRepeated / (100 + field.bytes.size()), field);
      break;
    default:
      if (field.tag % 8 == kVarint) {
        fields[at].number = Any(random, kNumbers);
      } else if (field.tag % 8 == kBytes) {
        Spoil(random, &fields[at].bytes);
      }
  }
  *message = Compose(fields);
}

}  // namespace

void Damage::Set(int oneIn, bool same) {
  std::lock_guard lock(mutex_);
  oneIn_ = oneIn;
  // The generator never yields 0, so 0 can mean that `same` is off.
  same_ = same ? random_() : 0;
}

void Damage::Apply(Call* call) {
  std::lock_guard lock(mutex_);
  if (oneIn_ == 0) return;
  // A seed that depends only on same_ and the procedure repeats the draws for each of its replies,
  // including the one that decides whether it is hit.
  Random alike(same_ + call->request.header.procedure);
  Random& random = same_ ? alike : random_;
  if (Below(random, oneIn_) != 0) return;
  std::string& message = call->reply.message;
  std::string before = message;
  switch (Below(random, 12)) {
    case 0:
      message = other_;
      break;
    case 1:
      call->delivery.edit = [](std::string* frame) { *frame += *frame; };
      break;
    case 2: {
      std::string data = call->reply.data.text();
      // The + 1 makes the full length possible and keeps the limit above 0 when there is no data.
      // Growth stays below 1 MiB: 8192 adds that many null bytes, 1 << 20 adds none.
      data.resize(Below(random, 2) ? Below(random, data.size() + 1)
                                   : data.size() + Any(random, kNumbers) % (1 << 20));
      call->reply.data = Payload(data);
      break;
    }
    default:
      for (int times = 1 + Below(random, 3); times > 0; --times) Spoil(random, &message);
  }
  other_ = std::move(before);
}

}  // namespace kivo::fs::standin
