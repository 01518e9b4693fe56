/*
 * Checks errors, results, guards and stack capture. Find and Sum fail for an id of 0, so that one
 * known failure can be followed through TRY, TRY_OR, MUST and Guard up to the final text. The
 * stack tests expect this file's own path, so they change when it moves.
 */
#include <unistd.h>

#include <fstream>

#include "base/errors/guard.h"
#include "base/errors/stack.h"
#include "base/testkit/expect.h"

namespace lumeris::errors {
namespace {

using testing::HasSubstr;

constexpr Named ErrMissing{"not found"};
// The same text as above in a second object, so that a match by text would show.
constexpr Named ErrAlsoMissing{"not found"};

struct StatusError {
  int Status = 0;

  std::string Text() const { return text::Format("status %d", Status); }
  Error Cause() const { return ErrMissing; }
  bool operator==(const StatusError&) const = default;
};

TEST(Error, IsFoundByIdentityThroughItsCausesNeverByText) {
  const Error inner = Format("100%% of %q: %w", "users", ErrMissing);
  const Error outer = Format("%v, then %w", ErrAlsoMissing, inner);
  EXPECT_EQ(outer.Text(), "not found, then 100% of \"users\": not found");
  EXPECT_TRUE(outer.Is(ErrMissing));
  EXPECT_TRUE(outer.Is(inner));
  // %v takes only the text of ErrAlsoMissing, while %w also makes its argument a cause.
  EXPECT_FALSE(outer.Is(ErrAlsoMissing));
  EXPECT_FALSE(New("not found").Is(New("not found")));
}

TEST(Error, PayloadsAreFoundByTypeAndComparedByValue) {
  const Error joined = Join({New("first"), Format("asking: %w", Of(StatusError{404}))});
  EXPECT_EQ(joined.Text(), "2 errors occurred:\n\t* first\n\t* asking: status 404\n\n");
  EXPECT_EQ(joined.As<StatusError>()->Status, 404);
  EXPECT_EQ(joined.Payload<StatusError>(), nullptr);
  EXPECT_TRUE(joined.Is(Of(StatusError{404})));
  EXPECT_FALSE(joined.Is(Of(StatusError{500})));
  EXPECT_TRUE(joined.Is(ErrMissing));
}

Result<std::unique_ptr<int>> Find(int id) {
  if (id == 0) {
    return ErrMissing;
  }
  return std::make_unique<int>(id);
}

Result<int> Sum(int first, int second) {
  const std::unique_ptr<int> one = TRY(Find(first));
  // Sum(1, 0) fails here and gains the prefix, whereas Sum(0, 0) has already returned from the TRY
  // above, with its error unchanged.
  return *one + *TRY_OR(Find(second), Format("second: %w", error));
}

TEST(Result, TryHandsFailuresUp) {
  EXPECT_EQ(MUST(Sum(1, 2)), 3);
  EXPECT_FAILS(Sum(0, 0), "not found");
  EXPECT_FAILS(Sum(1, 0), "second: not found");
  // MUST throws in the lambda, and Guard makes of it a Caught, whose cause is still ErrMissing.
  EXPECT_FAILS(Guard([] { MUST(Sum(0, 1)); }), ErrMissing);
}

[[gnu::noinline]] int ReadBeyondTheEnd() {
  return std::vector<int>().at(3);
}

TEST(Guard, KeepsTheStackOfAThrowInsideALibrary) {
  const Result<> outcome = Guard([] { ReadBeyondTheEnd(); });
  ASSERT_FAILS(outcome, HasSubstr("range_check"));
  EXPECT_THAT(outcome.Err().As<Caught>()->Stack, HasSubstr("ReadBeyondTheEnd\n\tbase/errors/error_test.cpp:"));
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // Their allocators keep freed memory.
TEST(Stack, LeavesLittleMemoryBehind) {
  const auto residentBytes = [] {
    size_t size = 0;
    size_t resident = 0;
    std::ifstream("/proc/self/statm") >> size >> resident;
    // The second number in statm counts resident pages, not bytes.
    return resident * getpagesize();
  };
  const size_t before = residentBytes();
  EXPECT_EQ(CurrentStack().at(0).File, "base/errors/error_test.cpp");
  // 10 << 20 is 10 MiB.
  EXPECT_LT(residentBytes(), before + (10 << 20));
}
#endif

TEST(Stack, BeginsAtTheCaller) {
  EXPECT_EQ(CurrentStack().at(0).Line, __LINE__);
}

}  // namespace
}  // namespace lumeris::errors
