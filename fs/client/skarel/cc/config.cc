/*
 * Sets and prints the configuration by key, through one table that ties each key to a field of
 * SkarelConfig. SetConfigParam looks the key up, and the type of the field then picks the Set
 * overload that parses, checks and stores the value. Print walks the same table and picks a Text
 * overload in the same way. A new setting of a known type therefore needs only a row in the table,
 * while a new type also needs a place in the variant, a Set and a Text.
 */
#include "fs/client/skarel/cc/config.h"

#include <charconv>
#include <limits>
#include <variant>
#include <vector>

#include "fs/common/compress/checksum.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/words.h"
#include "fs/proto/skarelserver.pb.h"

namespace kivo::fs {
namespace {

// Used both to parse and to print, so a printed word can be set again. A new enum value needs its
// word at the same position.
constexpr const char* kResetWords[] = {"none", "latest", "earliest"};  // by AutoResetOffset

// ERANGE for digits that make too big a number.
template <class Number>
int ParseDigits(StringRef text, Number* result) {
  // Checked first because from_chars would accept a minus sign and would stop at the first other
  // character, reading "12x" as 12. Empty text passes and gives 0. The result is written only on
  // success.
  if (text.find_first_not_of("0123456789") != StringRef::npos) return EINVAL;
  Number number = 0;
  if (!text.empty() && std::from_chars(text.begin(), text.end(), number).ec != std::errc()) {
    return ERANGE;
  }
  *result = number;
  return 0;
}

// Shortens only what is printed; the setting keeps its full length.
std::string Text(const std::string& text) { return text.empty() ? "(null)" : text.substr(0, 127); }
std::string Text(bool flag) { return flag ? "true" : "false"; }
std::string Text(int32_t number) { return std::to_string(number); }
std::string Text(int64_t number) { return std::to_string(number); }
std::string Text(AutoResetOffset reset) { return kResetWords[reset]; }

}  // namespace

struct SkarelConfig::Setting {
  template <class T>
  using Member = T SkarelConfig::*;

  // Refers to a string in the protobuf default instance, which outlives every Setting, so the
  // table can be rebuilt for each call without copying keys.
  const std::string& key;
  std::variant<Member<std::string>, Member<bool>, Member<int32_t>, Member<int64_t>,
               Member<AutoResetOffset>>
      member;
  // A setting that isn't printed can still be set by its key.
  bool isPrinted = true;
  int32_t least = 0;  // of a 32-bit number
  int32_t most = INT32_MAX;

  // The order here is the order of printing. The idempotent flag, the longest fetch wait and the
  // CDC format have no key and are set only through their own methods.
  static std::vector<Setting> All() {
    using C = SkarelConfig;
    const SkarelConfigDefaults& keys = SkarelConfigDefaults::default_instance();
    return {
        {keys.clientid(), &C::clientId_},
        {.key = keys.rpctimeout(), .member = &C::rpcTimeoutMs_, .least = kMinRpcTimoutMs},
        {keys.hardmount(), &C::hardMount_},
        {keys.parallelflushersperpartition(), &C::parallelFlushersPerPartition_},
        {keys.buffermemory(), &C::bufferMaxSize_},
        {keys.buffertime(), &C::bufferMaxMillis_},
        {keys.metadatamaxage(), &C::metadataMaxAgeMillis_},
        {keys.producerdefaultstream(), &C::producerDefaultStreamName_},
        {.key = keys.maxmessagesize(), .member = &C::maxMessageSize_, .most = kMaxMaxMessageSize},
        {keys.groupid(), &C::groupId_},
        {keys.autocommitenabled(), &C::autoCommitEnabled_},
        {keys.autocommitinterval(), &C::autoCommitIntervalMS_},
        {keys.fetchmsgmaxbytesperpartition(), &C::fetchMsgMaxBytesPerPartition_},
        {keys.fetchmsgmaxbytes(), &C::fetchMsgMaxBytes_, false},
        {keys.fetchminbytes(), &C::fetchMinBytes_},
        {keys.autooffsetreset(), &C::autoOffsetReset_},
        {keys.consumerdefaultstream(), &C::consumerDefaultStreamName_},
        {keys.negativeoffsetoneof(), &C::negativeOffsetOnEof_, false},
        {keys.maxpollrecords(), &C::maxPollRecords_, false},
    };
  }

  int Set(SkarelConfig& config, Member<std::string> text, const char* value) const {
    config.*text = value;
    return 0;
  }
  int Set(SkarelConfig& config, Member<bool> flag, const char* value) const {
    return GetBool(value, &(config.*flag));
  }
  int Set(SkarelConfig& config, Member<int64_t> number, const char* value) const {
    return GetInt64(value, &(config.*number));
  }
  // Ignores the member pointer, since SetAutoOffsetReset writes the field itself.
  int Set(SkarelConfig& config, Member<AutoResetOffset>, const char* value) const {
    return config.SetAutoOffsetReset(value);
  }
  // Parses into a local, so a number outside the limits leaves the field as it was. For the RPC
  // timeout 29999 is refused and 30000 accepted.
  int Set(SkarelConfig& config, Member<int32_t> number, const char* value) const {
    int32_t parsed;
    // The parser must come first, as `parsed` has no value when it fails.
    if (GetInt32(value, &parsed) != 0 || parsed > most) return EINVAL;
    if (parsed < least) {
      PrintError("SkarelConfig::SetConfigParam param %s, invalid value %d, must be atleast %d\n",
                 key.c_str(), parsed, least);
      return EINVAL;
    }
    config.*number = parsed;
    return 0;
  }
};

int32_t SkarelConfig::SetConfigParam(const char* key, const char* value) {
  if (!key || !value || !*key || !*value) {
    PrintError("SkarelConfig::SetConfigParam param %s, value %s cannot be %s\n",
               key ? key : "(null)", value ? value : "(null)",
               key && value ? "empty string" : "NULL");
    return EINVAL;
  }
  for (const Setting& setting : Setting::All()) {
    // Keys must match exactly, including case.
    if (setting.key != key) continue;
    const int err =
        std::visit([&](auto member) { return setting.Set(*this, member, value); }, setting.member);
    if (err != 0) {
      PrintError("SkarelConfig::SetConfigParam param %s, invalid value %s\n", key, value);
    }
    return err;
  }
  PrintError("SkarelConfig invalid param_name %s (value %s)\n", key, value);
  return EINVAL;
}

void SkarelConfig::Print(FILE* out) const {
  fputs("***** Printing StreamsConfiguration *****\n", out);
  for (const Setting& setting : Setting::All()) {
    if (!setting.isPrinted) continue;
    const std::string value =
        std::visit([&](auto member) { return Text(this->*member); }, setting.member);
    fprintf(out, "%s: \t%s\n", setting.key.c_str(), value.c_str());
  }
  fputs("***** Done printing StreamsConfiguration *****\n", out);
}

int32_t SkarelConfig::GetBool(const char* value, bool* result) {
  const bool isTrue = SameWord(value, "true");
  if (!isTrue && !SameWord(value, "false")) return EINVAL;
  *result = isTrue;
  return 0;
}

int32_t SkarelConfig::GetInt32(const char* value, int32_t* result) {
  // INT32_MAX has 10 digits, so longer text is refused at once, even if it only has leading zeros.
  // Ten digits can still be too many: 4294967296 gets past this test and fails in ParseDigits.
  if (strlen(value) <= 10) return ParseDigits(value, result) == 0 ? 0 : EINVAL;
  PrintError("SkarelConfig::GetInt32 %s cannot be an int\n", value);
  return EINVAL;
}

int32_t SkarelConfig::GetInt64(const char* value, int64_t* result) {
  // INT64_MAX has 19 digits. A larger number of the same length, such as 9999999999999999999, is
  // caught by ParseDigits.
  if (strlen(value) > 19) {
    PrintError("SkarelConfig::GetInt64 %s cannot be a long\n", value);
    return EINVAL;
  }
  const int err = ParseDigits(value, result);
  if (err == ERANGE) {
    PrintError("SkarelConfig::GetInt64 value %s, negative value not allowed\n", value);
  }
  return err == 0 ? 0 : EINVAL;
}

uint64_t SkarelConfig::clientIdNum() const {
  // The fixed seed makes equal ids give equal numbers in every process.
  return MurmurHash64A(clientId_.data(), clientId_.size(), 0x7fffffff);
}

int32_t SkarelConfig::SetAutoOffsetReset(const char* word) {
  for (const AutoResetOffset reset : {RESET_NONE, RESET_LATEST_OFFSET, RESET_EARLIEST_OFFSET}) {
    // Case counts, so "Latest" is refused, and the old choice stays.
    if (strcmp(word, kResetWords[reset]) != 0) continue;
    autoOffsetReset_ = reset;
    return 0;
  }
  PrintError("SkarelConfig::SetAutoOffsetReset %s is invalid (latest/earliest/none)\n", word);
  return EINVAL;
}

}  // namespace kivo::fs
