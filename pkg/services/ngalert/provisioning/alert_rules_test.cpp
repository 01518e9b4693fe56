#include "pkg/services/ngalert/provisioning/alert_rules.h"

#include "pkg/services/ngalert/store/testkit/stores.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::provisioning {
namespace {

using models::AlertRule;
using models::ProvenanceAPI;
using models::ProvenanceFile;
using models::ProvenanceNone;
using store::testkit::NewRule;
using testing::Each;
using testing::ElementsAre;
using testing::Field;

constexpr int64_t Org = 1;
constexpr int64_t User = 1;

/// The real store, but its provenances can't be deleted.
class Undeletable final : public store::ProvisioningStore {
 public:
  Undeletable(store::ProvisioningStore& store, db::DB& db) : store(store), db(db) {}

  Result<models::Provenance> GetProvenance(const Context& ctx, const models::Provisionable& resource,
                                           int64_t orgID) override {
    return store.GetProvenance(ctx, resource, orgID);
  }
  Result<std::map<std::string, models::Provenance>> GetProvenances(const Context& ctx, int64_t orgID,
                                                                   std::string_view resourceType) override {
    return store.GetProvenances(ctx, orgID, resourceType);
  }
  Result<> SetProvenance(const Context& ctx, const models::Provisionable& resource, int64_t orgID,
                         const models::Provenance& provenance) override {
    return store.SetProvenance(ctx, resource, orgID, provenance);
  }
  Result<> DeleteProvenance(const Context& ctx, const models::Provisionable&, int64_t) override {
    return db.WithTransactionalDbSession(
        ctx, [](db::DBSession& session) { return session.Exec("DELETE FROM no_such_table").Status(); });
  }

 private:
  store::ProvisioningStore& store;
  db::DB& db;
};

class AlertRuleServiceTest : public store::testkit::StoresTest {
 protected:
  AlertRuleService With(store::ProvisioningStore& provenances) {
    wiring::Graph& graph = console.Services();
    return AlertRuleService({.Cfg = graph.Cfg->UnifiedAlerting,
                             .DB = *graph.SQLStore,
                             .Rules = store,
                             .Provenances = provenances,
                             .Quotas = *graph.Quotas});
  }

  AlertRule Create(std::string_view title, std::string_view group, const models::Provenance& provenance) {
    AlertRule rule = NewRule(title);
    rule.RuleGroup = group;
    return MUST(rules.CreateAlertRule(ctx, rule, provenance, User));
  }

  /// Title, index, interval and owner of each rule.
  std::vector<std::string> Contents(std::string_view group) {
    std::vector<std::string> lines;
    const auto stored = store.ListAlertRules(ctx, {.OrgID = Org, .RuleGroup = std::string(group)});
    for (const models::AlertRulePtr& rule : MUST(stored)) {
      lines.push_back(text::Format("%s %d %ds %s", rule->Title, rule->RuleGroupIndex, rule->IntervalSeconds,
                                   MUST(store.GetProvenance(ctx, *rule, Org))));
    }
    return lines;
  }

  const AlertRuleService rules = With(store);
};
ON_ALL_DATABASES(AlertRuleServiceTest);

TEST_P(AlertRuleServiceTest, RulesBelongToWhoProvisionsThem) {
  const AlertRule first = Create("first", "g", ProvenanceNone);
  MUST(rules.UpdateRuleGroup(ctx, Org, "folder", "g", 120));
  AlertRule second = Create("second", "g", ProvenanceFile);
  Create("third", "g", ProvenanceAPI);
  EXPECT_THAT(Contents("g"), ElementsAre("first 1 120s ", "second 2 120s file", "third 3 120s api"));

  second.Title = "2nd";
  second.IntervalSeconds = 7;
  second.RuleGroupIndex = 0;
  EXPECT_FAILS(rules.UpdateAlertRule(ctx, second, ProvenanceAPI), "cannot changed provenance from 'file' to 'api'");
  EXPECT_EQ(MUST(rules.UpdateAlertRule(ctx, second, ProvenanceFile)).Version, second.Version + 1);
  const int64_t version = MUST(rules.GetAlertRule(ctx, Org, first.UID)).Rule.Version;
  EXPECT_EQ(MUST(rules.UpdateAlertRule(ctx, first, ProvenanceAPI)).Version, version);  // The rule itself is unchanged.
  EXPECT_THAT(Contents("g"), ElementsAre("first 1 120s api", "2nd 2 120s file", "third 3 120s api"));

  Create("other", "h", ProvenanceFile);
  second.RuleGroup = "h";
  MUST(rules.UpdateAlertRule(ctx, second, ProvenanceFile));
  EXPECT_THAT(Contents("h"), ElementsAre("other 1 60s file", "2nd 2 120s file"));

  EXPECT_FAILS(rules.DeleteAlertRule(ctx, Org, second.UID, ProvenanceAPI),
               "cannot delete with provided provenance 'api', needs 'file'");
  MUST(rules.DeleteAlertRule(ctx, Org, second.UID, ProvenanceFile));
  EXPECT_FAILS(rules.GetAlertRule(ctx, Org, second.UID), models::ErrAlertRuleMissing);
  EXPECT_EQ(MUST(store.GetProvenance(ctx, second, Org)), ProvenanceNone);
  EXPECT_OK(rules.DeleteAlertRule(ctx, Org, "unknown", ProvenanceAPI));
}

TEST_P(AlertRuleServiceTest, AGroupIsReplacedAsAWhole) {
  const AlertRule kept = Create("kept", "g", ProvenanceNone);
  const AlertRule dropped = Create("dropped", "g", ProvenanceAPI);
  Create("neighbour 1", "h", ProvenanceNone);
  const AlertRule moved = Create("moved", "h", ProvenanceNone);
  Create("neighbour 2", "h", ProvenanceNone);

  AlertRule added = NewRule("added");
  models::AlertRuleGroup group{.Title = "g", .FolderUID = "folder", .Interval = 30, .Rules = {moved, added, kept}};
  MUST(rules.ReplaceRuleGroup(ctx, Org, group, User, ProvenanceAPI));
  EXPECT_THAT(Contents("g"), ElementsAre("moved 1 30s api", "added 2 30s api", "kept 3 30s api"));
  EXPECT_THAT(Contents("h"), ElementsAre("neighbour 1 1 60s ", "neighbour 2 2 60s "));
  EXPECT_EQ(MUST(store.GetProvenance(ctx, dropped, Org)), ProvenanceNone);

  EXPECT_FAILS(rules.ReplaceRuleGroup(ctx, Org, group, User, ProvenanceFile),
               "cannot update with provided provenance 'file', needs 'api'");

  group = MUST(rules.GetRuleGroup(ctx, Org, "folder", "g"));
  const int64_t version = group.Rules.front().Version;
  MUST(rules.ReplaceRuleGroup(ctx, Org, group, User, ProvenanceAPI));
  EXPECT_EQ(MUST(rules.GetRuleGroup(ctx, Org, "folder", "g")).Rules.front().Version, version);

  group.Rules.clear();
  group.Interval = 60;
  MUST(rules.ReplaceRuleGroup(ctx, Org, group, User, ProvenanceAPI));
  EXPECT_THAT(Contents("g"), ElementsAre("moved 1 60s api", "added 2 60s api", "kept 3 60s api"));
}

TEST_P(AlertRuleServiceTest, RulesOfAGroupHaveTitlesThatOthersGiveUp) {
  AlertRule first = Create("a", "g", ProvenanceAPI);
  AlertRule second = Create("b", "g", ProvenanceAPI);
  first.Title = "b";
  second.Title = "c";
  models::AlertRuleGroup group{
      .Title = "g", .FolderUID = "folder", .Interval = 60, .Rules = {first, second, NewRule("a")}};
  MUST(rules.ReplaceRuleGroup(ctx, Org, group, User, ProvenanceAPI));
  EXPECT_THAT(Contents("g"), ElementsAre("b 1 60s api", "c 2 60s api", "a 3 60s api"));

  group.Rules = {NewRule("a")};  // The stored one has the title until the group has lost it.
  EXPECT_FAILS(rules.ReplaceRuleGroup(ctx, Org, group, User, ProvenanceAPI), models::ErrAlertRuleTitleConflict);
}

TEST_P(AlertRuleServiceTest, AGroupThatIsSentBackAsItWasReadStaysAsItIs) {
  Create("a", "g", ProvenanceNone);
  const AlertRule dropped = Create("b", "g", ProvenanceNone);
  Create("c", "g", ProvenanceFile);
  MUST(rules.DeleteAlertRule(ctx, Org, dropped.UID, ProvenanceNone));
  const models::AlertRuleGroup read = MUST(rules.GetRuleGroup(ctx, Org, "folder", "g"));
  MUST(rules.ReplaceRuleGroup(ctx, Org, read, User, ProvenanceAPI));
  EXPECT_THAT(Contents("g"), ElementsAre("a 1 60s ", "c 3 60s file"));
  EXPECT_THAT(MUST(rules.GetRuleGroup(ctx, Org, "folder", "g")).Rules, Each(Field(&AlertRule::Version, 1)));
}

TEST_P(AlertRuleServiceTest, RefusesInvalidGroups) {
  Create("a", "g", ProvenanceAPI);
  for (const int64_t interval : {0, -10, 15}) {
    EXPECT_FAILS(rules.UpdateRuleGroup(ctx, Org, "folder", "g", interval), models::ErrAlertRuleInvalid);
    EXPECT_FAILS(rules.ReplaceRuleGroup(
                     ctx, Org, {.Title = "g", .FolderUID = "folder", .Interval = interval, .Rules = {}}, User, {}),
                 models::ErrAlertRuleInvalid);
  }
  EXPECT_FAILS(rules.ReplaceRuleGroup(ctx, Org, {.FolderUID = "folder", .Interval = 10, .Rules = {NewRule("b")}}, User,
                                      ProvenanceAPI),
               models::ErrAlertRuleInvalid);
  EXPECT_THAT(Contents("g"), ElementsAre("a 1 60s api"));
  EXPECT_FAILS(rules.GetRuleGroup(ctx, Org, "folder", "unknown"), store::ErrRuleGroupMissing);
  EXPECT_FAILS(rules.GetRuleGroup(ctx, Org, "folder", ""), store::ErrRuleGroupMissing);
}

TEST_P(AlertRuleServiceTest, ALimitAdmitsThatManyRules) {
  setting::QuotaSettings& quota = console.Services().Cfg->Quota;
  quota.Enabled = true;
  quota.Org.AlertRule = 2;
  Create("1", "g", ProvenanceAPI);
  Create("2", "g", ProvenanceAPI);
  EXPECT_FAILS(rules.CreateAlertRule(ctx, NewRule("3"), ProvenanceAPI, User), models::ErrQuotaExceeded);
  models::AlertRuleGroup group{.Title = "h", .FolderUID = "folder", .Interval = 60, .Rules = {NewRule("3")}};
  EXPECT_FAILS(rules.ReplaceRuleGroup(ctx, Org, group, User, ProvenanceAPI), models::ErrQuotaExceeded);
  EXPECT_EQ(MUST(store.ListAlertRules(ctx, {.OrgID = Org})).size(), 2);

  quota.Org.AlertRule = 1;
  EXPECT_OK(rules.UpdateRuleGroup(ctx, Org, "folder", "g", 10));
}

TEST_P(AlertRuleServiceTest, ARuleIsDeletedEvenWhenItsProvenanceStays) {
  Undeletable provenances(store, *console.Services().SQLStore);
  const AlertRule rule = Create("a", "g", ProvenanceAPI);
  MUST(With(provenances).DeleteAlertRule(ctx, Org, rule.UID, ProvenanceAPI));
  EXPECT_FAILS(rules.GetAlertRule(ctx, Org, rule.UID), models::ErrAlertRuleMissing);
}

}  // namespace
}  // namespace lumeris::ngalert::provisioning
