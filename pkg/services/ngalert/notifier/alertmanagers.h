#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/regex/matching_time.h"

namespace lumeris::alertmanager::models {
struct AlertGroup;
struct GettableAlert;
struct GettableSilence;
struct PostableSilence;
struct Receiver;
}  // namespace lumeris::alertmanager::models
namespace lumeris::alertmanager::types {
struct LabelSet;
}
namespace lumeris::ngalert::definitions {
struct GettableStatus;
struct PostableAlerts;
struct TestReceiversConfigBodyParams;
}  // namespace lumeris::ngalert::definitions

/// The alert managers of the organisations: who is notified of which alert, and how.
namespace lumeris::ngalert::notifier {

struct TestReceiversResult;

inline constexpr errors::Named ErrOrgAlertmanagerMissing{"Alertmanager does not exist for this organization"};
inline constexpr errors::Named ErrOrgAlertmanagerNotReady{"Alertmanager is not ready yet"};

inline constexpr errors::Named ErrAlertsQueryBadRequest{"unable to retrieve alerts"};
inline constexpr errors::Named ErrAlertsQueryUnavailable{
    "unable to retrieve alerts(s) as alertmanager is not initialised yet"};
inline constexpr errors::Named ErrAlertGroupsQueryBadRequest{"unable to retrieve alerts groups"};
inline constexpr errors::Named ErrSilencesListBadRequest{"unable to list silences"};
inline constexpr errors::Named ErrSilenceCreateBadRequest{"unable to create silence"};
inline constexpr errors::Named ErrNoReceiversToTest{"no receivers"};

/// Which alerts to list.
struct AlertsQuery {
  bool Active = true;
  bool Silenced = true;
  bool Inhibited = true;
  std::vector<std::string> Filter;  ///< Label matchers; all must hold.
  std::string Receiver;             ///< A pattern for the whole name of a receiver. May be empty.

  /// The processor time for matching all patterns of the query. One that needs more is a bad request.
  Duration MatchingTime = regex::MatchingTime::Limit;
};

/// Whether some contact point was notified that an alert with these labels fires, and not yet that it is resolved.
using IsNotifiedAsFiring = std::function<bool(const alertmanager::types::LabelSet& labels)>;

/// Makes the alerts that were there before a restart.
using FormerAlerts = std::function<definitions::PostableAlerts(const IsNotifiedAsFiring& isNotifiedAsFiring)>;

/// The alert manager of one organisation. It lives as long as somebody holds it, but stops when its organisation goes.
/// Safe to use from any thread. Only `TestReceivers` waits for notifications.
class Alertmanager {
 public:
  virtual ~Alertmanager() = default;

  /// Takes in firing and resolved alerts. The error lists the alerts that are not valid; the others are taken.
  virtual Result<> PutAlerts(const definitions::PostableAlerts& alerts) = 0;

  /// Updates alerts of which another alert manager notifies now. It takes in only those that are stored and not
  /// resolved: whoever was notified that they fire is still notified of their end, and of nothing else.
  virtual Result<> UpdateAlerts(const definitions::PostableAlerts& alerts) = 0;

  /// Restores the alerts that a restart made it forget, before the first `PutAlerts`. They inhibit others, but until
  /// they are put again, nobody is notified of them who wasn't before. Those that are neither put nor updated in time
  /// are resolved.
  virtual Result<> RestoreAlerts(const FormerAlerts& alerts) = 0;

  // The patterns in a query or in a new silence are bounded together: see `regex::Allowance`. Calls that list
  // something end with their context.

  /// The alerts that are not resolved, in the order of their fingerprints. Fails with `ErrAlertsQueryBadRequest` or
  /// `ErrAlertsQueryUnavailable`.
  virtual Result<std::vector<alertmanager::models::GettableAlert>> GetAlerts(const Context& ctx,
                                                                             const AlertsQuery& query) = 0;
  /// Fails with `ErrAlertGroupsQueryBadRequest`.
  virtual Result<std::vector<alertmanager::models::AlertGroup>> GetAlertGroups(const Context& ctx,
                                                                               const AlertsQuery& query) = 0;

  // Calls that don't find their silence fail with `alertmanager::silence::ErrNotFound`.

  /// Those that have all of these matchers. Fails with `ErrSilencesListBadRequest`.
  virtual Result<std::vector<alertmanager::models::GettableSilence>> ListSilences(
      const Context& ctx, const std::vector<std::string>& filter) = 0;
  virtual Result<alertmanager::models::GettableSilence> GetSilence(std::string_view id) = 0;
  /// Creates a silence that was validated, or changes the one whose id it has. Returns its id, which may be a new one.
  /// Fails with `ErrSilenceCreateBadRequest`.
  virtual Result<std::string> CreateSilence(const Context& ctx,
                                            const alertmanager::models::PostableSilence& silence) = 0;
  virtual Result<> DeleteSilence(std::string_view id) = 0;

  /// With the configuration that is in force, but for the secure settings of its contact points. The other settings are
  /// there: remove what the caller may not read, from a `DeepCopy`, for they are shared with that configuration.
  virtual definitions::GettableStatus GetStatus() = 0;
  /// The receivers that are in force, and how their last notifications went.
  virtual std::vector<alertmanager::models::Receiver> GetReceivers() = 0;

  /// Sends a test alert through contact points that need not be stored, and waits for all, no longer than the context
  /// lasts. Their secure settings are in the stored form. Fails with `ErrNoReceiversToTest`.
  virtual Result<TestReceiversResult> TestReceivers(const Context& ctx,
                                                    const definitions::TestReceiversConfigBodyParams& params) = 0;

  /// Puts the configuration with which organisations start in the place of the stored one.
  virtual Result<> SaveAndApplyDefaultConfig(const Context& ctx) = 0;
};

class Alertmanagers {
 public:
  virtual ~Alertmanagers() = default;

  /// `ErrOrgAlertmanagerMissing` for an organisation that is unknown, new or disabled, and `ErrOrgAlertmanagerNotReady`
  /// while no configuration is in force. Safe to call from any thread; never waits.
  virtual Result<std::shared_ptr<Alertmanager>> AlertmanagerFor(int64_t orgID) = 0;

  /// For callers that only put alerts: while no configuration is in force, the alert manager keeps them. Only fails
  /// with `ErrOrgAlertmanagerMissing`.
  virtual Result<std::shared_ptr<Alertmanager>> IntakeFor(int64_t orgID) = 0;
};

}  // namespace lumeris::ngalert::notifier
