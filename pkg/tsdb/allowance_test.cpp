#include "pkg/tsdb/allowance.h"

#include <list>
#include <thread>

#include "base/testkit/expect.h"

namespace lumeris::tsdb {
namespace {

constexpr size_t Million = 1'000'000;

Context Ended() {
  const CancelScope left = Context().WithCancel();
  left.Cancel();
  return left;
}

/// Requests that have taken all points.
class AllowanceTest : public ::testing::Test {
 protected:
  AllowanceTest() {
    for (Allowance& request : requests) {
      EXPECT_OK(request.TakePoints({}, 1));
    }
  }

  std::list<Allowance> requests = std::list<Allowance>(10);
  Allowance late;
};

TEST_F(AllowanceTest, ARequestTakesAWholeMillionOfTheSharedPointsAndNoSecondOne) {
  EXPECT_OK(requests.front().TakePoints(Ended(), Million));
  EXPECT_FAILS(late.TakePoints(Ended(), 1), ErrCanceled);
  for (Allowance& request : requests) {
    EXPECT_FAILS(late.TakePoints(Ended(), 1), ErrCanceled);
    request.KeepPoints(9 * Million / 10);
  }
  EXPECT_OK(late.TakePoints(Ended(), 1));

  Allowance later;
  EXPECT_FAILS(later.TakePoints(Ended(), 1), ErrCanceled);
  requests.pop_front();
  EXPECT_FAILS(later.TakePoints(Ended(), 1), ErrCanceled) << "only 900,000 are free";
  std::jthread waiting([&] { EXPECT_OK(later.TakePoints({}, 1)); });
  requests.pop_front();
}

TEST_F(AllowanceTest, ARequestThatWaitsHoldsNoPoints) {
  Allowance& one = requests.front();
  Allowance& other = requests.back();
  one.KeepPoints(Million / 2);
  other.KeepPoints(Million / 2);
  EXPECT_OK(late.TakePoints(Ended(), 1));
  EXPECT_FAILS(one.TakePoints(Ended(), 1), ErrCanceled);
  EXPECT_OK(other.TakePoints(Ended(), 1));

  std::list<Allowance> inPlaces(4);
  for (Allowance& request : inPlaces) {
    EXPECT_OK(request.TakePoints(Ended(), Million + 1));
    EXPECT_OK(request.TakePoints(Ended(), 1)) << "a request with a place needs no points";
  }
  EXPECT_FAILS(other.TakePoints(Ended(), Million + 1), ErrNoPlace);
  EXPECT_FAILS(one.TakePoints(Ended(), 1), ErrCanceled);
  EXPECT_FAILS(other.TakePlace(Ended()), ErrCanceled);
  EXPECT_OK(one.TakePoints(Ended(), 1));
}

TEST_F(AllowanceTest, ConcurrentCallsOfOneRequestGiveEachPointBackOnce) {
  requests.pop_front();
  {
    Allowance shared;
    std::list<std::jthread> calls;
    for (size_t call = 0; call < 4; ++call) {
      calls.emplace_back([&, call] {
        for (int i = 0; i < 10'000; ++i) {
          EXPECT_OK(shared.TakePoints({}, 1));
          shared.KeepPoints(call * Million / 4);
        }
      });
    }
  }
  EXPECT_OK(late.TakePoints(Ended(), 1));
  Allowance later;
  EXPECT_FAILS(later.TakePoints(Ended(), 1), ErrCanceled);
}

}  // namespace
}  // namespace lumeris::tsdb
