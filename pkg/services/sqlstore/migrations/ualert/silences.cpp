/*
 * Makes silences for what a rule can't express about its legacy alert, namely that it was paused
 * or kept its last state, and stores them in a file for each organisation. A write replaces the
 * file, so the silences of all rules of an organisation have to be passed together. The roll-back
 * finds the files by the same folder layout, so the path and the search pattern must change
 * together.
 */
#include "pkg/services/sqlstore/migrations/ualert/silences.h"

#include "base/crypto/random.h"
#include "base/os/staged_file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/services/sqlstore/migrations/ualert/alert_rule.h"
#include "pkg/services/sqlstore/migrations/ualert/legacy_alert.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ualert {
namespace {

using alertmanager::silencepb::Matcher;
using alertmanager::silencepb::MeshSilence;

// 304 days and 4 hours, less than the year that the silences for a state last.
constexpr Duration PausedFor = 7300h;

constexpr std::string_view KeepState = "keep_state";

/// Every alert gets this label from its rule. The rule's own label "rule_uid" can be edited, and copies of the rule
/// keep it.
constexpr const char* RuleUIDLabel = "__alert_rule_uid__";

// The record expires at the moment the silence ends.
MeshSilence MakeSilence(std::vector<Matcher> matchers, Time now, Time end, std::string comment) {
  return {.Silence = {{.Id = crypto::NewUuid(),
                       .Matchers = std::move(matchers),
                       .StartsAt = now,
                       .EndsAt = end,
                       .CreatedBy = "Lumeris Migration",
                       .Comment = std::move(comment)}},
          .ExpiresAt = end};
}

/// Silences the alerts that the rule sends for a state of the evaluation itself.
MeshSilence SilenceState(const AlertRule& rule, Time now, std::string_view state) {
  // Both matchers must fit, for example "DatasourceError" and the rule's uid, so the rule's
  // ordinary alerts still get through.
  return MakeSilence(
      {{.Name = "alertname", .Pattern = text::Concat("Datasource", state)},
       {.Name = RuleUIDLabel, .Pattern = rule.UID}},
      now, now.AddDate(1, 0, 0),
      text::Format("Created during migration to unified alerting to silence %s state for alert rule ID '%s' and Title "
                   "'%s' because the option 'Keep Last State' was selected for %s state",
                   state, rule.UID, rule.Title, state));
}

}  // namespace

// Gives none to three silences: a paused alert with "keep_state" in both settings gets all three.
Silences SilencesFor(const AlertRule& rule, const DashAlert& alert, Time now) {
  Silences silences;
  // MakeAlertRule doesn't carry the paused state over, so this silence is what keeps the rule
  // quiet. It matches by uid alone and so covers each alert of the rule.
  if (alert.State == "paused") {
    silences.push_back(MakeSilence({{.Name = RuleUIDLabel, .Pattern = rule.UID}}, now, now + PausedFor,
                                   "Created during auto migration to unified alerting"));
  }
  if (alert.ParsedSettings.ExecutionErrorState == KeepState) {
    silences.push_back(SilenceState(rule, now, "Error"));
  }
  if (alert.ParsedSettings.NoDataState == KeepState) {
    silences.push_back(SilenceState(rule, now, "NoData"));
  }
  return silences;
}

Result<> WriteSilencesFile(const setting::Cfg& cfg, int64_t orgID, const Silences& silences) {
  // Everything is encoded before the disk is touched, so a silence that fails to encode leaves an
  // earlier file as it was.
  std::string content;
  for (const MeshSilence& silence : silences) {
    content += TRY(alertmanager::silencepb::MarshalMeshSilence(silence));
  }
  const std::string folder = path::Join(cfg.DataPath, "alerting", std::to_string(orgID));
  TRY(os::MakeDirectories(folder));
  return os::ReplaceFile(path::Join(folder, "silences"), content);
}

// The asterisk stands for the organisation's folder, one level deep.
std::vector<std::string> GetSilenceFileNamesForAllOrgs(const setting::Cfg& cfg) {
  return os::Glob(path::Join(cfg.DataPath, "alerting"), "*/silences");
}

}  // namespace lumeris::ualert
