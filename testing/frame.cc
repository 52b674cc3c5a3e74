/*
 * Turns frames into bytes and back. EncodeFrame writes a prefix of sizes and checksums, then
 * ticket, header and message, sealing the last two when the frame has a key. A reader goes the
 * other way in two steps: DecodePrefix yields the sizes from the fixed part, and DecodeFrame needs
 * them to split, check and unseal the body. Bulk data is counted in the total but is neither
 * written nor read here; Payload keeps it as shared pieces.
 */
#include "testing/frame.h"

#include <cerrno>
#include <cstring>

#include "testing/seal.h"

namespace kivo::fs::standin {
namespace {

// DecodePrefix refuses sizes outside these bounds, so a frame that is to be read back must keep to
// them. The largest total does not fit a signed 32-bit number.
constexpr uint32_t kMinTotal = 12;
constexpr uint32_t kMaxTotal = 2181103623;
constexpr uint32_t kMinHeader = 10;
constexpr uint32_t kMaxHeader = 512;

// The XOR of all bytes, taken eight at a time and then folded to one. The order of bytes does not
// matter to XOR, so the rest can go into the lowest byte: 01 02 04 gives 07, and no bytes give 0.
uint8_t Xor(std::string_view bytes) {
  uint64_t sum = 0;
  size_t i = 0;
  for (uint64_t word; i + sizeof word <= bytes.size(); i += sizeof word) {
    std::memcpy(&word, &bytes[i], sizeof word);
    sum ^= word;
  }
  for (; i < bytes.size(); ++i) sum ^= static_cast<uint8_t>(bytes[i]);
  sum ^= sum >> 32;
  sum ^= sum >> 16;
  return static_cast<uint8_t>(sum ^ sum >> 8);
}

// Numbers of `size` bytes, the lowest or the highest byte first.
void PutLittle(std::string* out, uint64_t value, int size) {
  for (int i = 0; i < size; ++i) out->push_back(static_cast<char>(value >> 8 * i));
}
void PutBig(std::string* out, uint64_t value, int size) {
  for (int i = size - 1; i >= 0; --i) out->push_back(static_cast<char>(value >> 8 * i));
}
// The cast to an unsigned byte keeps a char above 0x7f from being sign-extended over the bytes
// already read. At most four bytes fit the result.
uint32_t Little(const char* bytes, int size) {
  uint32_t value = 0;
  for (int i = size - 1; i >= 0; --i) value = value << 8 | static_cast<uint8_t>(bytes[i]);
  return value;
}
uint32_t Big(const char* bytes, int size) {
  uint32_t value = 0;
  for (int i = 0; i < size; ++i) value = value << 8 | static_cast<uint8_t>(bytes[i]);
  return value;
}

// The header is a protocol-buffer message, written and read by hand.
class HeaderWriter {
 public:
  void Varint(int field, uint64_t value) {
    Raw(field << 3 | kVarint);
    Raw(value);
  }
  void Optional(int field, uint64_t value) {
    if (value != 0) Varint(field, value);
  }
  void Fixed32(int field, uint32_t value) {
    Raw(field << 3 | kFixed32);
    PutLittle(&out_, value, 4);
  }
  void Bytes(int field, std::string_view value) {
    Raw(field << 3 | kBytes);
    Raw(value.size());
    out_ += value;
  }
  // A key is a message whose field 1 holds its bytes.
  void Key(int field, std::string_view key) {
    // The key "abc" in field 13 becomes 6a 05 0a 03 61 62 63: the outer tag and length, then the
    // inner ones, then the key.
    HeaderWriter message;
    message.Bytes(1, key);
    Bytes(field, message.out_);
  }
  std::string Take() { return std::move(out_); }

 private:
  // A varint: seven bits to a byte, the lowest first, with the high bit set while more follow. 300
  // becomes ac 02.
  void Raw(uint64_t value) {
    for (; value >= 0x80; value >>= 7) out_.push_back(static_cast<char>(value | 0x80));
    out_.push_back(static_cast<char>(value));
  }
  std::string out_;
};

// Reads fields in place, so the input must outlive the reader and the views it returns. Once ok_
// is false it stays so, and every later read yields nothing; callers may therefore check it once,
// after the loop.
class HeaderReader {
 public:
  explicit HeaderReader(std::string_view in) : in_(in) {}

  // Steps to the next field; false at the end of the input or where it breaks.
  bool Next() {
    if (in_.empty() || !ok_) return false;
    const uint64_t tag = Raw();
    field_ = static_cast<int>(tag >> 3);
    value_ = 0;
    bytes_ = {};
    switch (tag & 7) {
      case kVarint:
        value_ = Raw();
        break;
      case kFixed32:
        // The check of ok_ comes after Take has run, as the word is empty when fewer than four
        // bytes are left.
        if (const auto word = Take(4); ok_) value_ = Little(word.data(), 4);
        break;
      case kFixed64:
        Take(8);
        break;
      case kBytes:
        bytes_ = Take(Raw());
        break;
      default:
        ok_ = false;
    }
    return ok_;
  }

  bool ok() const { return ok_; }
  int field() const { return field_; }
  uint64_t value() const { return value_; }
  std::string_view bytes() const { return bytes_; }
  std::string Key() {
    HeaderReader message(bytes_);
    std::string key;
    while (message.Next()) {
      if (message.field() == 1) key = message.bytes();
    }
    // A broken key breaks the whole header, as the outer loop stops at its next step.
    ok_ = ok_ && message.ok();
    return key;
  }

 private:
  std::string_view Take(uint64_t size) {
    ok_ = ok_ && size <= in_.size();
    if (!ok_) return {};
    const auto taken = in_.substr(0, size);
    in_.remove_prefix(size);
    return taken;
  }
  uint64_t Raw() {
    uint64_t value = 0;
    // Ten bytes are the most that 64 bits can need; if the tenth still announces another, the
    // input is broken.
    for (int shift = 0; shift < 64; shift += 7) {
      const auto byte = Take(1);
      if (!ok_) return 0;
      value |= static_cast<uint64_t>(byte[0] & 0x7f) << shift;
      if (!(byte[0] & 0x80)) return value;
    }
    ok_ = false;
    return 0;
  }

  std::string_view in_;
  bool ok_ = true;
  int field_ = 0;
  uint64_t value_ = 0;
  std::string_view bytes_;
};

std::string EncodeHeader(const FrameHeader& header) {
  HeaderWriter out;
  // Fields 1 to 6 are written even when they are 0, because DecodeHeader insists on their
  // presence.
  out.Varint(1, header.version);
  out.Fixed32(2, header.epoch);
  // Both share one number, the procedure in the low 16 bits: program 38 and procedure 5 give 38 *
  // 65536 + 5 = 2490373. A larger procedure would spill into the program.
  out.Fixed32(3, header.program << 16 | header.procedure);
  out.Varint(4, header.sequence);
  out.Varint(5, header.callId);
  out.Varint(6, header.request);
  out.Optional(7, header.port);
  // Each address is a field of its own rather than part of a packed list, since DecodeHeader takes
  // one value from each occurrence.
  for (const uint32_t address : header.ipv4) out.Varint(10, address);
  out.Optional(11, header.doNotTimeout);
  out.Varint(12, header.connId);
  if (!header.sessionKey.empty()) out.Key(13, header.sessionKey);
  if (!header.nextSessionKey.empty()) {
    out.Key(14, header.nextSessionKey);
    out.Varint(15, header.keyNum);
  }
  out.Optional(17, header.myId);
  out.Optional(18, header.flags);
  out.Optional(20, header.capabilities);
  out.Optional(21, header.rdmaPort);
  if (!header.rdmaAccessInfo.empty()) out.Bytes(22, header.rdmaAccessInfo);
  out.Optional(23, header.hasRdmaPayload);
  for (const std::string& address : header.ipv6) out.Bytes(25, address);
  return out.Take();
}

// Fields may come in any order. When one is repeated the last wins, except for addresses, which
// add up. On false the header may be partly filled.
bool DecodeHeader(std::string_view bytes, FrameHeader* header) {
  *header = {};
  uint32_t seen = 0;
  HeaderReader in(bytes);
  while (in.Next()) {
    const uint64_t value = in.value();
    if (in.field() < 32) seen |= 1u << in.field();
    switch (in.field()) {
      case 1:
        header->version = value;
        break;
      case 2:
        header->epoch = value;
        break;
      case 3:
        header->program = value >> 16;
        header->procedure = value & 0xffff;
        break;
      case 4:
        header->sequence = value;
        break;
      case 5:
        header->callId = value;
        break;
      case 6:
        header->request = value;
        break;
      case 7:
        header->port = value;
        break;
      case 10:
        header->ipv4.push_back(value);
        break;
      case 11:
        header->doNotTimeout = value;
        break;
      case 12:
        header->connId = value;
        break;
      case 13:
        header->sessionKey = in.Key();
        break;
      case 14:
        header->nextSessionKey = in.Key();
        break;
      case 15:
        header->keyNum = value;
        break;
      case 17:
        header->myId = value;
        break;
      case 18:
        header->flags = value;
        break;
      case 20:
        header->capabilities = value;
        break;
      case 21:
        header->rdmaPort = value;
        break;
      case 22:
        header->rdmaAccessInfo = in.bytes();
        break;
      case 23:
        header->hasRdmaPayload = value;
        break;
      case 25:
        header->ipv6.emplace_back(in.bytes());
        break;
      default:
        // Unknown fields do no harm, as Next has already stepped over their contents.
        break;
    }
  }
  constexpr uint32_t kRequired = 0b1111110;  // fields 1 to 6
  return in.ok() && (seen & kRequired) == kRequired && header->version == 1;
}

}  // namespace

Payload::Payload(std::string text) { Add(std::move(text)); }

void Payload::Add(std::string text) {
  if (text.empty()) return;
  // The string moves to its final place before data() is taken, since moving a short string
  // changes the address of its bytes. The piece's pointer shares ownership of the whole string and
  // so keeps it alive.
  const auto owner = std::make_shared<const std::string>(std::move(text));
  Add({owner, owner->data()}, owner->size());
}

void Payload::Add(std::shared_ptr<const char> bytes, size_t size) {
  size_ += size;
  pieces_.push_back({std::move(bytes), size});
}

void Payload::Clear() {
  pieces_.clear();
  size_ = 0;
}

std::string Payload::text() const {
  std::string text;
  text.reserve(size_);
  for (const Piece& piece : pieces_) text.append(piece.bytes.get(), piece.size);
  return text;
}

// Returns the frame up to the end of the message; the caller has to send frame.data right behind
// it, because the total already includes it.
std::string EncodeFrame(const Frame& frame, Layout layout) {
  const bool encrypted = !frame.key.empty();
  const bool sealMessage = encrypted && !(frame.header.flags & kPlainMessage);
  std::string header = EncodeHeader(frame.header);
  if (encrypted) header = Seal(frame.key, header);
  // The view below may point into this string, which therefore has to live until the message is
  // appended.
  const std::string sealed = sealMessage ? Seal(frame.key, frame.message) : "";
  const std::string_view message = sealMessage ? sealed : frame.message;

  std::string out;
  const size_t body = frame.ticket.size() + header.size() + message.size();
  out.reserve(FramePrefix::Size(layout) + body);
  PutBig(&out, FramePrefix::Size(layout) - 4 + body + frame.data.size(), 4);
  if (layout == Layout::kSecure) {
    out.push_back(encrypted);
    PutLittle(&out, frame.ticket.size(), 3);
  }
  PutBig(&out, header.size(), 2);
  PutLittle(&out, message.size(), 3);
  // Sealed parts carry 0 in place of a checksum, and DecodeFrame refuses anything else there.
  out.push_back(static_cast<char>(encrypted ? 0 : Xor(header)));
  out.push_back(static_cast<char>(sealMessage ? 0 : Xor(message)));
  // The ticket is never sealed, as the reader needs it to find the key.
  out += frame.ticket;
  out += header;
  out += message;
  return out;
}

// Returns 0 or EMSGSIZE. The bytes must hold the whole prefix of the layout, unless the total is
// 0: then nothing behind it is read and the other fields keep their defaults.
int DecodePrefix(const char* bytes, Layout layout, FramePrefix* prefix) {
  *prefix = {};
  prefix->total = Big(bytes, 4);
  if (prefix->total == 0) return 0;
  const char* block = bytes + 4;
  if (layout == Layout::kSecure) {
    prefix->encrypted = bytes[4] & 1;
    prefix->ticketSize = Little(bytes + 5, 2);
    block += 4;
  }
  prefix->headerSize = Big(block, 2);
  prefix->messageSize = Little(block + 2, 3);
  prefix->headerXor = block[5];
  prefix->messageXor = block[6];
  const size_t fixed = FramePrefix::Size(layout) - 4;
  if (prefix->total < kMinTotal || prefix->total > kMaxTotal || prefix->headerSize < kMinHeader ||
      prefix->headerSize > kMaxHeader || fixed + prefix->bodySize() > prefix->total) {
    return EMSGSIZE;
  }
  // The check above keeps this from wrapping below 0. With 7 fixed bytes, a total of 157 and a
  // body of 50, 100 bytes of data remain.
  prefix->dataSize = prefix->total - fixed - prefix->bodySize();
  return 0;
}

// The body must hold ticket, header and message in full, with the sizes from DecodePrefix. Returns
// EBADMSG for a wrong checksum, EACCES when there is no key for the ticket, and EPROTO for what
// cannot be unsealed or decoded.
int DecodeFrame(const FramePrefix& prefix, const char* body, const FrameKeys& keys, Frame* frame) {
  const std::string_view ticket(body, prefix.ticketSize);
  const std::string_view header(ticket.end(), prefix.headerSize);
  const std::string_view message(header.end(), prefix.messageSize);
  frame->key.clear();
  frame->ticket = ticket;

  if (!prefix.encrypted) {
    if (Xor(header) != prefix.headerXor || Xor(message) != prefix.messageXor) return EBADMSG;
    frame->message = message;
    return DecodeHeader(header, &frame->header) ? 0 : EPROTO;
  }

  frame->key = keys ? keys(ticket) : "";
  if (frame->key.empty()) return EACCES;
  std::string plainHeader;
  if (prefix.headerXor != 0) return EBADMSG;
  // The header has to be opened first, because its flags tell whether the message is sealed as
  // well.
  if (!Unseal(frame->key, header, &plainHeader) || !DecodeHeader(plainHeader, &frame->header)) {
    return EPROTO;
  }
  if (frame->header.flags & kPlainMessage) {
    frame->message = message;
    return Xor(message) == prefix.messageXor ? 0 : EBADMSG;
  }
  if (prefix.messageXor != 0) return EBADMSG;
  return Unseal(frame->key, message, &frame->message) ? 0 : EPROTO;
}

}  // namespace kivo::fs::standin
