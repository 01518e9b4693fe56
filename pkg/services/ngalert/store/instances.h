#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/ngalert/models/alert_instance.h"

namespace lumeris::ngalert::models {
struct AlertRuleKey;
}

namespace lumeris::ngalert::store {

/// The alerts' states, one for each rule and set of labels, as they were last saved.
class InstanceStore {
 public:
  virtual ~InstanceStore() = default;

  /// Fails when there is none.
  virtual Result<models::AlertInstance> GetAlertInstance(const Context& ctx,
                                                         const models::GetAlertInstanceQuery& query) = 0;

  virtual Result<std::vector<models::AlertInstance>> ListAlertInstances(
      const Context& ctx, const models::ListAlertInstancesQuery& query) = 0;

  /// The states of a rule, but of series that are gone only those that ended at `endedSince` or later. Reads them
  /// together with those of other rules that somebody asks for in the same few milliseconds. Has a context of its own,
  /// which ends after five seconds: never call it in a transaction.
  virtual Result<std::vector<models::AlertInstance>> ListAlertInstancesByRule(const models::AlertRuleKey& key,
                                                                              const Time& endedSince) = 0;

  /// The last time, up to `until`, for which any rule's evaluation has stored a state; `until` when there is none.
  virtual Result<Time> LastEvaluation(const Context& ctx, const Time& until) = 0;

  /// The organisations that have stored states.
  virtual Result<std::vector<int64_t>> FetchOrgIds(const Context& ctx) = 0;

  /// Replaces an earlier state of the same rule and labels.
  virtual Result<> SaveAlertInstance(const Context& ctx, const models::SaveAlertInstanceCommand& command) = 0;

  /// Saves the states of one evaluation, all at once, together with those of other evaluations that come in the same
  /// few milliseconds. Returns what became of each. Gives up after 30 seconds, or when `limit` ends. Never call it in a
  /// transaction.
  virtual std::vector<Result<>> SaveAlertInstances(const std::vector<models::SaveAlertInstanceCommand>& commands,
                                                   const Context& limit = {}) = 0;

  /// Deletes the rule's states with these hashes of their labels, all at once.
  virtual Result<> DeleteAlertInstances(const Context& ctx, const models::AlertRuleKey& key,
                                        const std::vector<std::string>& labelsHashes) = 0;

  /// For rules that are deleted or start anew. People may still have to be notified that the alerts are resolved:
  /// what has fired lately stays stored as a series that is gone, and the rest is deleted. What was evaluated after
  /// `until` stays as it is, for another server may have evaluated the new version already.
  virtual Result<> EndAlertInstances(const Context& ctx, int64_t orgID, const std::vector<std::string>& ruleUIDs,
                                     const std::optional<Time>& until) = 0;

  /// The states of series that are gone, once they have been kept for long enough: see `state::MaxVanishedLifetime`.
  /// Deletes few at a time, so that nobody who saves waits for long. All servers may do it.
  virtual Result<> DeleteVanishedAlertInstances(const Context& ctx, const Time& now) = 0;
};

}  // namespace lumeris::ngalert::store
