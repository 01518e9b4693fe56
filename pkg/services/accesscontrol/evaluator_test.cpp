/*
 * Pins down how scopes are matched, how questions combine, print and are rewritten, and how a
 * scope string is split. The matching and combining tests run tables of cases against hand-built
 * permission sets; the rewriting test compares the GoString form, which shows scopes and structure
 * at once. A log capture tells a scope that merely fails to match from one that is rejected as
 * invalid.
 */
#include "pkg/services/accesscontrol/evaluator.h"

#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/user/permission_set.h"

namespace lumeris::accesscontrol {
namespace {

using Scopes = std::vector<std::string>;

TEST(EvaluatorTest, MatchesScopes) {
  enum Outcome { Granted, Refused, Invalid };
  // Each case is a held scope, a wanted scope and the outcome. Invalid means refused with a log
  // entry, even when both texts are equal, as with "dashboards:uid:ab*". A narrower wildcard does
  // not cover a wider one: "dashboards:*" does not begin with "dashboards:uid:".
  const std::tuple<std::string, std::string, Outcome> cases[] = {
      {"dashboards:uid:abc", "dashboards:uid:abc", Granted},
      {"dashboards:uid:abc", "dashboards:uid:abcd", Refused},
      {"dashboards:uid:abc", "dashboards:uid:ABC", Refused},
      {"dashboards:uid:abc", "dashboards:*", Refused},
      {"dashboards:uid:*", "dashboards:*", Refused},
      {"dashboards:uid:*", "dashboards:id:1", Refused},
      {"dashboards:uid:*", "dashboards:uid:", Granted},
      {"dashboards:*", "dashboards:uid:*", Granted},
      {"users:*", "global.users:id:1", Refused},
      {"files:path:/a/*", "files:path:/a/b/c", Granted},
      {"*", "anything", Granted},
      {"dashboards:uid:a?", "dashboards:uid:a?", Granted},
      {"dashboards:uid:a?", "dashboards:uid:ab", Refused},
      {"", "", Refused},
      {"dashboards*", "dashboards:uid:abc", Invalid},
      {"dashboards:uid:ab*", "dashboards:uid:ab*", Invalid},
      {"dashboards:*:abc", "dashboards:*:abc", Invalid},
      {"dashboards:uid:a?c", "dashboards:uid:a?c", Invalid},
  };
  for (const auto& [held, wanted, outcome] : cases) {
    SCOPED_TRACE(held + " for " + wanted);
    const testkit::LogCapture log;
    // The scope under test sits among valid ones that grant none of the wanted scopes, and "write"
    // holds "*" to show that one action's scopes do not count for another.
    const user::PermissionSet permissions{{"read", {"zoo:id:1", held, "zoo:uid:*", "ark:id:1"}}, {"write", {"*"}}};
    EXPECT_EQ(EvalPermission("read", wanted).Evaluate(permissions), outcome == Granted);
    EXPECT_EQ(log.Find("invalid scope").size(), outcome == Invalid ? 1U : 0U);
  }
}

TEST(EvaluatorTest, CombinesQuestions) {
  // "create" holds just an empty scope and "list" none; both pass when no scope is asked for, but
  // the empty scope does not grant "teams:id:1".
  const user::PermissionSet permissions{{"read", {"teams:id:1"}}, {"create", {""}}, {"list", {}}};
  const std::pair<Evaluator, bool> cases[] = {
      {EvalPermission("create"), true},
      {EvalPermission("list"), true},
      {EvalPermission("write"), false},
      {EvalPermission("create", "teams:id:1"), false},
      {EvalPermission("read", "teams:id:2", "teams:id:1"), true},
      {EvalAll(), true},
      {EvalAny(), false},
      {EvalAll("read", "write"), false},
      {EvalAny("write", EvalPermission("read", "teams:id:2")), false},
      {EvalAll("read", EvalAny("write", "create")), true},
  };
  for (const auto& [evaluator, passes] : cases) {
    EXPECT_EQ(evaluator.Evaluate(permissions), passes) << evaluator.GoString();
  }
}

TEST(EvaluatorTest, HasAFormForUsersAndOneForTheLog) {
  const Evaluator scoped = EvalPermission("a:b", "x:1", "x:2");
  const Evaluator any = EvalAny(scoped, EvalAll("c:d", "e:f"));
  EXPECT_EQ(any.String(), "any of a:b, all of c:d, e:f");
  EXPECT_EQ(EvalAll(scoped, "g:h", any).GoString(),
            "all(action:a:b scopes:x:1, x:2 action:g:h scopes: any(a:b all of c:d, e:f))");
}

TEST(EvaluatorTest, MutatesEveryScope) {
  // Covers three results a mutator can give: a failure for "bad", no scope for "gone", and two
  // scopes for the rest.
  const auto mutate = [](const Context&, const std::string& scope) -> Result<Scopes> {
    if (scope == "bad") {
      return ErrInvalidScope;
    }
    return scope == "gone" ? Scopes{} : Scopes{scope + "1", scope + "2"};
  };
  // "write" has no scopes, so the mutator is not called for it and it stays unscoped.
  const Evaluator original = EvalAll(EvalPermission("read", "a", "gone", "b"), EvalAll("write"));
  EXPECT_EQ(MUST(original.MutateScopes({}, mutate)).GoString(),
            "all(action:read scopes:a1, a2, b1, b2 all(action:write scopes:))");
  EXPECT_FAILS(EvalAny("write", EvalPermission("read", "a", "bad")).MutateScopes({}, mutate), ErrInvalidScope);

  // Or a resource that resolves to nothing would be open to all who hold the action on any other.
  EXPECT_FALSE(MUST(EvalPermission("read", "gone").MutateScopes({}, mutate)).Evaluate({{"read", {"other"}}}));
}

TEST(ScopeTest, IsTakenApart) {
  // The columns are the scope, its prefix, and its identifier as text and as a number.
  // 9223372036854775808 is one more than int64_t can hold, so only the text form succeeds; a scope
  // with fewer than three parts, or with an empty last one, yields neither.
  const std::tuple<std::string_view, std::string_view, std::optional<std::string>, std::optional<int64_t>> cases[] = {
      {"dashboards:id:12", "dashboards:id:", "12", 12},
      {"dashboards:uid:x:y", "dashboards:uid:", "x:y", {}},
      {"dashboards:id:9223372036854775808", "dashboards:id:", "9223372036854775808", {}},
      {"dashboards:id:", "dashboards:id:", {}, {}},
      {"dashboards:7", "dashboards:7", {}, {}},
      {"dashboards", "dashboards", {}, {}},
  };
  for (const auto& [scope, prefix, uid, id] : cases) {
    EXPECT_EQ(ScopePrefix(scope), prefix);
    EXPECT_EQ(ParseScopeUID(scope).OrNothing(), uid) << scope;
    EXPECT_EQ(ParseScopeID(scope).OrNothing(), id) << scope;
  }
  EXPECT_FAILS(ParseScopeID("dashboards:id:x"), ErrInvalidScope);
}

}  // namespace
}  // namespace lumeris::accesscontrol
