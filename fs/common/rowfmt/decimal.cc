/*
 * Stores decimals, compares them and prints them. DecimalSizeDescriptor turns a DecimalValue into
 * bytes and back, while Decimal::SetValue splits its two's complement integer into a sign and a
 * magnitude of 64-bit words. Zero words are dropped from the top of the magnitude, so 0 has none;
 * comparing and printing rely on that.
 */
#include "fs/common/rowfmt/decimal.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <numbers>
#include <ranges>

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/bytes.h"

namespace kivo::fs {
namespace {

using Words = std::vector<uint64_t>;

// In the first byte's high half: the length follows in four bytes.
constexpr uint32_t kLongLength = 15;

// Needs both without zero words at the top: then the longer one is the larger, and equal lengths
// are decided by the highest word that differs.
int CompareWords(const Words& a, const Words& b) {
  if (a.size() != b.size()) return a.size() < b.size() ? -1 : 1;
  const auto [inA, inB] = std::mismatch(a.rbegin(), a.rend(), b.rbegin());
  return inA == a.rend() ? 0 : *inA < *inB ? -1 : 1;
}

void Multiply(Words* words, uint64_t factor) {
  unsigned __int128 carry = 0;
  for (uint64_t& word : *words) {
    carry += static_cast<unsigned __int128>(word) * factor;
    word = static_cast<uint64_t>(carry);
    carry >>= 64;
  }
  if (carry) words->push_back(static_cast<uint64_t>(carry));
}

double Bits(const Words& words) { return 64.0 * words.size() - std::countl_zero(words.back()); }

// The order of a * 10^digits and b, neither 0. The product is only built if it is about b's size.
int CompareScaled(Words a, uint32_t digits, const Words& b) {
  // The difference in bit lengths is less than 1 off the difference in logarithms, so beyond 2 the
  // order is certain, rounding included. For 5 * 10^3 and 4000 it is 3 + 9.97 - 12 = 0.97, so the
  // product is built. Without this, scales far apart would build huge numbers.
  const double excess = Bits(a) + digits * (std::numbers::ln10 / std::numbers::ln2) - Bits(b);
  if (excess > 2 || excess < -2) return excess > 0 ? 1 : -1;
  while (digits) {
    uint64_t factor = 1;
    // Takes up to 19 digits a round, as 10^19 is the largest power of ten that fits in a word.
    for (; digits && factor <= UINT64_MAX / 10; digits--) factor *= 10;
    Multiply(&a, factor);
  }
  return CompareWords(a, b);
}

}  // namespace

// Must agree with Serialize. Precision 10, scale 2 and 3 bytes of digits take 1 + 1 + 1 + 3 = 6,
// and the first byte is 1 | 1 << 2 | 3 << 4 = 0x35. A negative scale counts as a large unsigned
// number and takes 4 bytes.
uint32_t DecimalSizeDescriptor::GetSerializedSize(const DecimalValue* value) {
  return 1 + (value->len >= kLongLength ? 4 : 0) +
         DocRowColHelper::GetUint32Size(value->precision) +
         DocRowColHelper::GetUint32Size(value->scale) + value->len;
}

void DecimalSizeDescriptor::Serialize(const DecimalValue* value, ByteWriter* w) {
  w->WriteSmall([&](uint8_t* out) {
    const uint32_t precisionSize = DocRowColHelper::GetUint32Size(value->precision);
    const uint32_t scaleSize = DocRowColHelper::GetUint32Size(value->scale);
    *out++ = WidthCode(precisionSize) | WidthCode(scaleSize) << 2 |
             std::min(value->len, kLongLength) << 4;
    if (value->len >= kLongLength) out = PutNumber(out, value->len, 4);
    return PutNumber(PutNumber(out, value->precision, precisionSize), value->scale, scaleSize);
  });
  w->WriteBytes(value->data, value->len);
}

int DecimalSizeDescriptor::Deserialize(ByteReader* r, DecimalValue* value, Arena* arena) {
  const uint32_t sizes = r->TakeByte();
  const uint32_t length = sizes >> 4 == kLongLength ? r->Take(4) : sizes >> 4;
  value->precision = r->Take(WidthOfCode(sizes & 3));
  value->scale = r->Take(WidthOfCode(sizes >> 2 & 3));
  const StringRef digits = r->TakeBytes(length);
  // The size of what was read, not the stored length: after a failure it is 0 and the data null.
  value->len = digits.size();
  value->data = ArenaCopy(arena, reinterpret_cast<const int8_t*>(digits.data()), digits.size());
  return r->error();
}

bool Decimal::SetValue(int64_t value) {
  const uint64_t bigEndian = __builtin_bswap64(value);
  const DecimalValue stored{0, 0, sizeof bigEndian, reinterpret_cast<const int8_t*>(&bigEndian)};
  return SetValue(&stored);
}

bool Decimal::SetValue(const DecimalValue* value) {
  const bool negative = value->len && value->data[0] < 0;
  // Filling with the sign extends a number that doesn't fill its top word.
  magnitude_.assign((size_t{value->len} + 7) / 8, negative ? UINT64_MAX : 0);
  std::reverse_copy(value->data, value->data + value->len,
                    reinterpret_cast<int8_t*>(magnitude_.data()));
  if (negative) {
    // Negates by inverting and adding one; the carry goes on only while words wrap to 0. The bytes
    // ff 85 end the extended word, whose inverse is 0x7a, and one more makes 0x7b, or 123.
    bool carry = true;
    for (uint64_t& word : magnitude_) {
      word = ~word + carry;
      carry = carry && word == 0;
    }
  }
  while (!magnitude_.empty() && magnitude_.back() == 0) magnitude_.pop_back();
  signum_ = negative ? -1 : !magnitude_.empty();
  scale_ = static_cast<int32_t>(value->scale);
  strVal_.clear();
  return true;
}

const char* Decimal::AsCStr() const {
  if (!strVal_.empty()) return strVal_.c_str();
  strVal_ = signum_ < 0 ? "-0x" : signum_ > 0 ? "0x" : "0x0";
  for (auto word = magnitude_.rbegin(); word != magnitude_.rend(); ++word) {
    char digits[17];
    snprintf(digits, sizeof digits, word == magnitude_.rbegin() ? "%" PRIx64 : "%016" PRIx64,
             *word);
    strVal_ += digits;
  }
  return strVal_.c_str();
}

std::string Decimal::Text() const {
  constexpr uint64_t kNineteenDigits = 10'000'000'000'000'000'000u;
  std::string digits;  // the last one first
  for (std::vector<uint64_t> rest = magnitude_; !rest.empty();) {
    uint64_t part = 0;
    for (uint64_t& word : std::views::reverse(rest)) {
      const unsigned __int128 dividend = static_cast<unsigned __int128>(part) << 64 | word;
      // The remainder so far is below 10^19, so the quotient fits in a word.
      word = static_cast<uint64_t>(dividend / kNineteenDigits);
      part = static_cast<uint64_t>(dividend % kNineteenDigits);
    }
    while (!rest.empty() && rest.back() == 0) rest.pop_back();
    // Inner parts give all 19 digits, zeros included; the last part stops at its leading digit.
    for (int i = 0; i < 19 && (!rest.empty() || part > 0); ++i, part /= 10) {
      digits += static_cast<char>('0' + part % 10);
    }
  }
  if (digits.empty()) digits = "0";
  std::ranges::reverse(digits);

  const int64_t scale = scale_, exponent = std::ssize(digits) - 1 - scale;
  if (scale >= 0 && exponent >= -6) {
    // For 5 with scale 3 the exponent is -3, so 0005 becomes 0.005.
    if (exponent < 0) digits.insert(0, -exponent, '0');
    if (scale > 0) digits.insert(digits.size() - scale, ".");
  } else {
    if (digits.size() > 1) digits.insert(1, ".");
    if (exponent != 0) digits += (exponent > 0 ? "E+" : "E") + std::to_string(exponent);
  }
  return signum_ < 0 ? '-' + digits : digits;
}

int32_t Decimal::SPrint(char* buff, size_t buffLen) const {
  return snprintf(buff, buffLen, "%s", AsCStr());
}

int Decimal::CompareTo(const Decimal* other, bool*) const {
  if (!other) return 1;
  if (signum_ != other->signum_) return signum_ > other->signum_ ? 1 : -1;
  if (signum_ == 0) return 0;
  // The number with the smaller scale is multiplied: 1.5 against 1.25 is 15 * 10 against 125. The
  // difference is at most 2^32 - 1, which fits CompareScaled's count.
  const int64_t digits = int64_t{other->scale_} - scale_;
  return digits >= 0 ? signum_ * CompareScaled(magnitude_, digits, other->magnitude_)
                     : -signum_ * CompareScaled(other->magnitude_, -digits, magnitude_);
}

}  // namespace kivo::fs
