/*
 * Checks the order in which turns begin, with a queue that records each start and a map that holds
 * the turns until a test ends them.
 */
#include "alertmanager/notify/turns.h"

#include "base/tasks/queue.h"
#include "base/testkit/expect.h"

namespace lumeris::alertmanager::notify {
namespace {

using Words = Turns<std::string>;

class TurnsTest : public testing::Test {
 protected:
  void Ask(Words& turns, const std::string& key, const Context& ctx = {}) {
    turns.Take(ctx, key, [this, key](Result<Words::Turn> turn) {
      // A failure is recorded by its text, with a null turn. The braces evaluate from left to
      // right, so `turn` is read before it is moved from.
      begun.Offer({turn ? key : std::string(turn.Err().Text()), std::move(turn).Or(nullptr)});
    });
  }

  /// The key of the next turn that begins. The turn lasts until `End`.
  std::string Next() {
    auto [key, turn] = MUST(begun.Receive({}));
    taken.emplace(key, std::move(turn));
    return key;
  }

  void End(const std::string& key) { taken.erase(taken.find(key)); }

  tasks::Queue<std::pair<std::string, Words::Turn>> begun{10};
  std::multimap<std::string, Words::Turn> taken;
};

TEST_F(TurnsTest, GoOneAfterTheOtherForEachKey) {
  Words turns(0);
  Ask(turns, "a");
  EXPECT_EQ(Next(), "a");
  const CancelScope impatient = Context().WithCancel();
  Ask(turns, "a", impatient);
  Ask(turns, "a");
  Ask(turns, "b");
  EXPECT_EQ(Next(), "b");
  impatient.Cancel();
  EXPECT_EQ(Next(), "context canceled");
  End("a");
  EXPECT_EQ(Next(), "a");
  // The handles must go before `turns`, which is destroyed ahead of the fixture's `taken`.
  taken.clear();
}

TEST_F(TurnsTest, BeyondTheLimitBeginOnlyForKeysWithoutOne) {
  Words turns(2);
  for (const char* key : {"a", "a"}) {
    Ask(turns, key);
    EXPECT_EQ(Next(), key);
  }
  Ask(turns, "a");
  Ask(turns, "c");
  EXPECT_EQ(Next(), "c");
  Ask(turns, "b");
  EXPECT_EQ(Next(), "b");
  Ask(turns, "b");
  End("b");
  EXPECT_EQ(Next(), "b");
  End("a");
  End("c");
  // Two turns of "a" and one each of "b" and "c" made four; two have ended, so two are left and
  // the limit of 2 still holds the third "a" back.
  EXPECT_EQ(begun.Poll(), std::nullopt);
  End("b");
  EXPECT_EQ(Next(), "a");
  taken.clear();
}

}  // namespace
}  // namespace lumeris::alertmanager::notify
