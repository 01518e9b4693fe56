#pragma once

// Assertions on results. To get at a value, use MUST: its exception fails the test with the error's text.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "base/errors/result.h"
#include "base/time/duration.h"

namespace lumeris {

inline void PrintTo(const Error& error, std::ostream* out) {
  *out << error.Text();
}

namespace testkit {

/// The text of a result's error, or "(no error)".
template <class T>
std::string ErrorText(const Result<T>& result) {
  return result.Ok() ? "(no error)" : std::string(result.Err().Text());
}

template <class T>
testing::AssertionResult Succeeded(const Result<T>& result) {
  return result.Ok() ? testing::AssertionSuccess() : testing::AssertionFailure() << "error: " << ErrorText(result);
}

template <class T>
testing::AssertionResult FailedWith(const Result<T>& result, const Error& expected) {
  return result.Is(expected)
             ? testing::AssertionSuccess()
             : testing::AssertionFailure() << "wanted: " << expected.Text() << ", got: " << ErrorText(result);
}

template <class T>
testing::AssertionResult FailedWith(const Result<T>& result, const testing::Matcher<std::string>& expected) {
  if (!result.Ok() && expected.Matches(ErrorText(result))) {
    return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << "wanted an error whose text " << testing::DescribeMatcher<std::string>(expected)
                                     << ", got: " << ErrorText(result);
}

/// Calls `look` until its result matches, for a minute at most.
template <class Look, class M>
testing::AssertionResult MatchesSoon(const Look& look, M wanted) {
  using Seen = decltype(look());
  const testing::Matcher<const Seen&> matcher = testing::SafeMatcherCast<const Seen&>(wanted);
  const Instant end = std::chrono::steady_clock::now() + 1min;
  while (true) {
    const Seen seen = look();
    if (matcher.Matches(seen)) {
      return testing::AssertionSuccess();
    }
    if (std::chrono::steady_clock::now() > end) {
      return testing::AssertionFailure() << "wanted within a minute: " << testing::DescribeMatcher<const Seen&>(matcher)
                                         << ", got: " << testing::PrintToString(seen);
    }
    std::this_thread::yield();
  }
}

}  // namespace testkit
}  // namespace lumeris

#define EXPECT_OK(...) EXPECT_TRUE(::lumeris::testkit::Succeeded(__VA_ARGS__))
#define ASSERT_OK(...) ASSERT_TRUE(::lumeris::testkit::Succeeded(__VA_ARGS__))

/// The result failed with a named error (also as a cause), with exactly a text, or with a text that a matcher accepts:
/// `EXPECT_FAILS(Open(path), os::ErrNotExist)`, `EXPECT_FAILS(Parse("x"), testing::HasSubstr("invalid"))`.
#define EXPECT_FAILS(...) EXPECT_TRUE(::lumeris::testkit::FailedWith(__VA_ARGS__))
#define ASSERT_FAILS(...) ASSERT_TRUE(::lumeris::testkit::FailedWith(__VA_ARGS__))

/// `EXPECT_THAT` for what another thread brings about: evaluates the value until it matches, for a minute at most.
#define EXPECT_SOON(value, matcher) EXPECT_TRUE(::lumeris::testkit::MatchesSoon([&] { return value; }, matcher))
#define ASSERT_SOON(value, matcher) ASSERT_TRUE(::lumeris::testkit::MatchesSoon([&] { return value; }, matcher))
