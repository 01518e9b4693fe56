#include "pkg/services/ngalert/store/deltas.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/store/rules.h"

namespace lumeris::ngalert::store {
namespace {

using models::AlertRule;
using models::AlertRuleGroupKey;
using models::AlertRulePtr;
using models::RulesGroup;
using testing::ElementsAre;
using testing::IsEmpty;

AlertRule RuleOf(std::string_view uid, std::string_view group, int64_t index) {
  return {.ID = uid.empty() ? 0 : uid.front(),
          .OrgID = 1,
          .Title = text::Concat("title ", uid),
          .Condition = "A",
          .Data = {{.RefID = "A"}},
          .IntervalSeconds = 60,
          .Version = 3,
          .UID = std::string(uid),
          .NamespaceUID = "folder",
          .RuleGroup = std::string(group),
          .RuleGroupIndex = index};
}

/// Two groups: "own" with a and b, "other" with x, y and z.
class StoredRules : public RuleReader {
 public:
  Result<RulesGroup> ListAlertRules(const Context&, const models::ListAlertRulesQuery& query) override {
    return Failure ? Result<RulesGroup>(*Failure) : Group(query.RuleGroup);
  }

  Result<RulesGroup> GetAlertRulesGroupByRuleUID(const Context&,
                                                 const models::GetAlertRulesGroupByRuleUIDQuery& query) override {
    for (const AlertRulePtr& rule : rules) {
      if (rule->UID == query.UID) {
        return Group(rule->RuleGroup);
      }
    }
    return RulesGroup();
  }

  std::optional<Error> Failure;

 private:
  RulesGroup Group(std::string_view name) const {
    RulesGroup group;
    std::ranges::copy_if(rules, std::back_inserter(group),
                         [&](const AlertRulePtr& rule) { return rule->RuleGroup == name; });
    return group;
  }

  const std::vector<AlertRulePtr> rules = [] {
    std::vector<AlertRulePtr> shared;
    for (const AlertRule& rule : {RuleOf("a", "own", 1), RuleOf("b", "own", 2), RuleOf("z", "other", 3),
                                  RuleOf("x", "other", 1), RuleOf("y", "other", 2)}) {
      shared.push_back(std::make_shared<const AlertRule>(rule));
    }
    return shared;
  }();
};

class GroupDeltaTest : public testing::Test {
 protected:
  Result<GroupDelta> Calculate(const std::vector<AlertRule>& submitted, std::string_view group = "own") {
    return CalculateChanges({}, stored, {1, "folder", std::string(group)}, submitted);
  }

  /// "uid@index: path path" for each update.
  static std::vector<std::string> Updates(const GroupDelta& delta) {
    std::vector<std::string> updates;
    for (const RuleDelta& update : delta.Update) {
      EXPECT_EQ(update.New.UID, update.Existing->UID);
      updates.push_back(
          text::Format("%s@%d: %s", update.New.UID, update.New.RuleGroupIndex, text::Join(update.Diff.Paths(), " ")));
    }
    return updates;
  }

  StoredRules stored;
};

TEST_F(GroupDeltaTest, IsEmptyForTheStoredGroup) {
  AlertRule emptied{.OrgID = 1, .UID = "b", .RuleGroupIndex = 2, .For = -1ns};
  AlertRule resaved = RuleOf("a", "own", 1);
  resaved.ID = resaved.Version = 0;
  resaved.Updated = Time::FromUnix(5);
  const GroupDelta delta = MUST(Calculate({resaved, emptied}));
  EXPECT_THAT(delta.New, IsEmpty());
  EXPECT_THAT(delta.Update, IsEmpty());
  EXPECT_THAT(delta.Delete, IsEmpty());
  EXPECT_THAT(Updates(UpdateCalculatedRuleFields(delta)), ElementsAre("a@1: ", "b@2: "));

  // Their order counts, not their numbers.
  const std::vector<AlertRule> inOrder{RuleOf("z", "other", 1), RuleOf("x", "other", 2), RuleOf("y", "other", 3)};
  EXPECT_TRUE(MUST(Calculate(inOrder, "other")).IsEmpty());
}

TEST_F(GroupDeltaTest, AddsChangesAndDeletes) {
  AlertRule retitled = RuleOf("a", "own", 1);
  retitled.Title = "new";
  const GroupDelta delta = MUST(Calculate({retitled, RuleOf("", "own", 2)}));
  EXPECT_THAT(delta.New, ElementsAre(testing::Field(&AlertRule::RuleGroupIndex, 2)));
  EXPECT_THAT(Updates(delta), ElementsAre("a@1: Title"));
  EXPECT_THAT(delta.Delete, ElementsAre(testing::Pointee(testing::Field(&AlertRule::UID, "b"))));
  EXPECT_THAT(Updates(UpdateCalculatedRuleFields(delta)), ElementsAre("a@1: Title"));

  const GroupDelta all = UpdateCalculatedRuleFields(MUST(Calculate({})));
  EXPECT_THAT(all.Update, IsEmpty());
  EXPECT_EQ(all.Delete.size(), 2);
}

TEST_F(GroupDeltaTest, TakesRulesFromOtherGroupsAndNumbersTheseAnew) {
  const GroupDelta delta = MUST(Calculate({RuleOf("a", "own", 1), RuleOf("b", "own", 2), RuleOf("y", "own", 3)}));
  EXPECT_THAT(delta.AffectedGroups, ElementsAre(testing::Key(AlertRuleGroupKey{1, "folder", "other"}),
                                                testing::Key(AlertRuleGroupKey{1, "folder", "own"})));
  EXPECT_THAT(Updates(UpdateCalculatedRuleFields(delta)),
              ElementsAre("y@3: RuleGroup RuleGroupIndex", "x@1: ", "z@2: RuleGroupIndex", "a@1: ", "b@2: "));

  const GroupDelta moved = MUST(Calculate({RuleOf("x", "new", 1), RuleOf("z", "new", 2)}, "new"));
  EXPECT_THAT(Updates(moved), ElementsAre("x@1: RuleGroup", "z@2: RuleGroup RuleGroupIndex"));
  EXPECT_EQ(moved.AffectedGroups.size(), 1);
}

TEST_F(GroupDeltaTest, FailsForAnUnknownRuleAndWithTheStore) {
  const Result<GroupDelta> unknown = Calculate({RuleOf("?", "own", 1)});
  EXPECT_FAILS(unknown, models::ErrAlertRuleMissing);
  EXPECT_FAILS(unknown, "failed to update rule with UID ? because could not find alert rule");
  stored.Failure = errors::New("closed");
  EXPECT_FAILS(
      Calculate({}),
      "failed to query database for rules in the group {orgID: 1, namespaceUID: folder, groupName: own}: closed");
}

}  // namespace
}  // namespace lumeris::ngalert::store
