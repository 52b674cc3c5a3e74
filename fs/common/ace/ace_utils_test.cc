/*
 * Checks the conversion of expressions in both directions, first with fixed examples and then with
 * a very long expression and random ones. The random test ties the two directions together:
 * whatever ToPostFix accepts, ToInfix must be able to read.
 */
#include "fs/common/ace/ace_utils.h"

#include <gtest/gtest.h>

#include <random>

#include "fs/common/ace/ace_tokens.h"

namespace kivo::fs {
namespace {

// This host's root has the number 0, as a user and as a group.
TEST(AceUtils, ExpressionsAreStoredWithNumbersBehindTheirOperands) {
  // `shown` comes from `stored`, not from `written`, so it has full parentheses, no units, and a
  // name only where this host knows the number: 0 becomes root, while 424242 stays.
  const struct {
    const char* written;
    const char* stored;
    const char* shown;
  } kCases[] = {
      {"p", "p", "p"},
      {"  u: ro ot ", " u:0", "u:root"},
      {"u:0424242", " u:0424242", "u:424242"},
      {"u:root & (g:424242 | !r:ops-team_2)", " u:0 g:424242 r:ops-team_2 ! | &",
       "(u:root & (g:424242 | !r:ops-team_2))"},
      {"!!g:root & u:424241 & u:424242", " g:0 ! ! u:424241 & u:424242 &",
       "((!!g:root & u:424241) & u:424242)"},
      {"((u:424242)) | a:30s", " u:424242 a:30 |", "(u:424242 | a:30)"},
      {"m:2d & s:10k", " m:172800 s:10240 &", "(m:172800 & s:10240)"},
      {"s:8g", " s:8589934592", "s:8589934592"},
  };
  for (const auto& test : kCases) {
    std::string text;
    EXPECT_EQ(AceUtils::ToPostFix(test.written, &text), 0) << test.written;
    EXPECT_EQ(text, test.stored);
    EXPECT_EQ(AceUtils::ToInfix(test.stored, &text), 0) << test.stored;
    EXPECT_EQ(text, test.shown);
  }
  std::string text;
  // Without blanks, the 5 ends at the `a` because a colon follows that letter.
  EXPECT_EQ(AceUtils::ToInfix("m:5a:6&", &text), 0);
  EXPECT_EQ(text, "(m:5 & a:6)");
}

TEST(AceUtils, ExpressionsWithoutSenseAreRefused) {
  std::string text;
  // "m:1h30s" ends in a valid unit, but "1h30" before it is no number. "u:4294967295" is the
  // highest id, which marks none.
  for (const char* written : {"",           "   ",          " p",
                              "px",         "u:0 & p",      "u",
                              "u:",         "x:1",          "u:0 & g:0 | r:a",
                              "u:0 &",      "& u:0",        "()",
                              "(u:0",       "u:0)",         "(u:0)(g:0)",
                              "(u:0) g:0",  "u:0 !g:0",     "m:5",
                              "m:99999d",   "s:-1b",        "s:99999999999g",
                              "r:bad.role", "u:4294967295", "s:10mb",
                              "m:1h30s",    "a:d"}) {
    EXPECT_EQ(AceUtils::ToPostFix(written, &text), EINVAL) << written;
  }
  EXPECT_EQ(AceUtils::ToPostFix("u:no such user", &text), ENOENT);
  // Only a bare "p" is the public, and stored text has no parentheses, as the order of its tokens
  // already says what belongs together.
  for (const char* stored : {"", "p ", " p", " u:1 &", "& u:1 u:2", " u:1 u:2", " !",
                             " u:4294967295", " u:x", " u:", " r:x.y", "(u:1)"}) {
    EXPECT_EQ(AceUtils::ToInfix(stored, &text), -1) << stored;
  }
}

TEST(AceUtils, ALongExpressionIsRenderedAtOnce) {
  constexpr size_t kOperators = 200'000;  // in quadratic time they take minutes
  std::string stored = "r:a", text;
  for (size_t i = 0; i < kOperators; ++i) stored += "r:a&";
  ASSERT_EQ(AceUtils::ToInfix(stored, &text), 0);
  // Each & takes all that precedes it as its first operand, so every one of them opens a
  // parenthesis at the very start.
  EXPECT_EQ(text.find_first_not_of('('), kOperators);
  EXPECT_TRUE(text.ends_with("r:a) & r:a)"));
  const auto list = AceTokenList::ParseAceExpr(stored);
  EXPECT_TRUE(list->hasOnlyAnds() && !list->hasOnlyORs());
}

TEST(AceUtils, WhateverIsStoredCanBeReadAgain) {
  const char* const kPieces[] = {"u:1", "g:", "r:a", "m:2s", "s:", "7", "k", "&",   "&",
                                 "|",   "!",  "(",   ")",    " ",  "p", ":", "\xff"};
  // The fixed seed gives the same texts in each run, so a failure can be repeated.
  std::minstd_rand random(1);
  // Most refusals print a message, which would flood the test's output.
  testing::internal::CaptureStderr();
  int accepted = 0;
  for (int i = 0; i < 20'000; ++i) {
    std::string text, stored, shown;
    for (int n = random() % 8; n > 0; --n) text += kPieces[random() % std::size(kPieces)];
    // The empty text is the one exception: it is valid, but has no tokens to show.
    EXPECT_EQ(AceUtils::ToInfix(text, &shown) == 0,
              !text.empty() && AceTokenList::IsAceExprValid(text));
    if (AceUtils::ToPostFix(text, &stored) != 0) continue;
    ++accepted;
    EXPECT_EQ(AceUtils::ToInfix(stored, &shown), 0) << text;
  }
  testing::internal::GetCapturedStderr();
  // Makes sure that the check in the loop was reached often enough to mean something.
  EXPECT_GT(accepted, 100);
}

}  // namespace
}  // namespace kivo::fs
