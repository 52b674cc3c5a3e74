/*
 * Feeds a SkarelConfig with keys and values as text and checks the return code, the getters, the
 * printed listing and the complaints on stderr. Print serves both tests as a view of the state:
 * one compares it with the full expected text, the other with that of an untouched config, to show
 * that a refused value leaves nothing behind.
 */
#include "fs/client/skarel/cc/config.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace kivo::fs {
namespace {

using testing::HasSubstr;

// Print writes to stdout, so the text is caught between the two capture calls, which must come in
// pairs.
std::string Printed(const SkarelConfig& config) {
  testing::internal::CaptureStdout();
  config.Print();
  return testing::internal::GetCapturedStdout();
}

TEST(StreamSettings, AreSetByKeyAndPrinted) {
  SkarelConfig config;
  // Most of these sit on a bound that is still accepted: 30000 is the least timeout,
  // 9223372036854775807 is INT64_MAX and 1000000000 is the largest message size. "False" shows
  // that booleans may be capitalised.
  for (const auto& [key, value] : {std::pair("client.id", "me"),
                                   {"streams.rpc.timeout.ms", "30000"},
                                   {"fs.kivo.hardmount", "False"},
                                   {"buffer.memory", "9223372036854775807"},
                                   {"metadata.max.age.ms", "250000"},
                                   {"message.max.bytes", "1000000000"},
                                   {"auto.offset.reset", "earliest"},
                                   {"max.poll.records", "2147483647"}}) {
    EXPECT_EQ(config.SetConfigParam(key, value), 0) << key;
  }
  // The scan interval follows from metadata.max.age.ms: 250000 gives 25000, a tenth.
  EXPECT_EQ(config.unknownTopicsScanInterval(), 25'000);
  // The listing below has no line for max.poll.records, so the getter has to show it.
  EXPECT_EQ(config.maxPollRecords(), INT32_MAX);
  // The match is exact, with order and tabs. Keys that were not set appear with their defaults,
  // strings without a value as (null), and "False" comes back as "false".
  EXPECT_EQ(Printed(config),
            "***** Printing StreamsConfiguration *****\n"
            "client.id: \tme\n"
            "streams.rpc.timeout.ms: \t30000\n"
            "fs.kivo.hardmount: \tfalse\n"
            "streams.parallel.flushers.per.partition: \ttrue\n"
            "buffer.memory: \t9223372036854775807\n"
            "streams.buffer.max.time.ms: \t3000\n"
            "metadata.max.age.ms: \t250000\n"
            "streams.producer.default.stream: \t(null)\n"
            "message.max.bytes: \t1000000000\n"
            "group.id: \t(null)\n"
            "enable.auto.commit: \ttrue\n"
            "auto.commit.interval.ms: \t1000\n"
            "max.partition.fetch.bytes: \t1048576\n"
            "fetch.min.bytes: \t1\n"
            "auto.offset.reset: \tearliest\n"
            "streams.consumer.default.stream: \t(null)\n"
            "***** Done printing StreamsConfiguration *****\n");
}

TEST(StreamSettings, RefuseBadValuesAndStayAsTheyWere) {
  // Numbers fail one step past their bound, as 29999 or 2147483648 do. The zero-padded ones equal
  // 1, which would fit, but have more digits than the largest long or int, so the text counts and
  // not just its value.
  const struct {
    const char *key, *value, *said;
  } cases[] = {
      {nullptr, "1", "param (null), value 1 cannot be NULL"},
      {"client.id", "", "cannot be empty string"},
      {"enable.idempotence", "true", "invalid param_name enable.idempotence (value true)"},
      {"streams.rpc.timeout.ms", "29999", "invalid value 29999, must be atleast 30000"},
      {"buffer.memory", "9223372036854775808", "negative value not allowed"},
      {"buffer.memory", "00000000000000000001", "cannot be a long"},
      {"fetch.min.bytes", "00000000001", "cannot be an int"},
      {"auto.offset.reset", "Latest", "Latest is invalid (latest/earliest/none)"},
      {"fetch.min.bytes", "2147483648", "param fetch.min.bytes, invalid value 2147483648"},
      {"fetch.min.bytes", "-1", "param fetch.min.bytes, invalid value -1"},
      {"message.max.bytes", "1000000001", "param message.max.bytes, invalid value 1000000001"},
      {"enable.auto.commit", "0", "param enable.auto.commit, invalid value 0"},
  };
  for (const auto& [key, value, said] : cases) {
    SkarelConfig config;
    testing::internal::CaptureStderr();
    EXPECT_EQ(config.SetConfigParam(key, value), EINVAL) << value;
    // The added newline pins the end of the message, so nothing may follow the refused value.
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(said + std::string("\n")));
    EXPECT_EQ(Printed(config), Printed(SkarelConfig()));
  }
}

}  // namespace
}  // namespace kivo::fs
