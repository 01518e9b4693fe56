#pragma once

#include <functional>

#include "pkg/services/ngalert/notifier/alertmanagers.h"

namespace lumeris::ngalert::definitions {
struct GettableUserConfig;
struct PostableApiReceiver;
struct PostableUserConfig;
}  // namespace lumeris::ngalert::definitions

namespace lumeris::ngalert::notifier {

/// The payload of the refusal of a contact point whose uid is not in the stored configuration.
struct UnknownReceiverError {
  std::string UID;

  std::string Text() const { return "unknown receiver: " + UID; }
};

/// The payload of the refusal of a configuration that can't be saved and applied.
struct AlertmanagerConfigRejectedError {
  Error Inner;

  std::string Text() const {
    return std::string("failed to save and apply Alertmanager configuration: ").append(Inner.Text());
  }
  Error Cause() const { return Inner; }
};

/// The payload of the failure to make sense of a stored configuration, or of a secret in it. It lasts until another one
/// is stored.
struct UnreadableConfigurationError {
  std::string What;
  Error Err;

  std::string Text() const { return std::string(What).append(": ").append(Err.Text()); }
  Error Cause() const { return Err; }
};

/// The secure settings of contact points.
class Crypto {
 public:
  virtual ~Crypto() = default;

  /// Gives contact points the stored secure settings that they leave out, in plain text. Fails with
  /// `UnknownReceiverError`.
  virtual Result<> LoadSecureSettings(const Context& ctx, int64_t orgID,
                                      std::vector<definitions::PostableApiReceiver>& receivers) = 0;

  /// For `definitions::ProcessReceiverConfigs`.
  virtual Result<std::string> Encrypt(const Context& ctx, std::string_view value) = 0;
};

/// Decides whether the posted configuration may replace the current one, and may still change it.
using ConfigurationGuard =
    std::function<Result<>(const definitions::GettableUserConfig& current, definitions::PostableUserConfig& posted)>;

/// Keeps an alert manager for each organisation that is not disabled, with its latest stored configuration in force.
class MultiOrgAlertmanager : public Alertmanagers {
 public:
  /// Brings all alert managers in line with the database. Fails only when the organisations can't be read; what goes
  /// wrong with one of them is logged. Called while the server starts, before `Run`.
  virtual Result<> LoadAndSyncAlertmanagersForOrgs(const Context& ctx) = 0;

  /// Repeats `LoadAndSyncAlertmanagersForOrgs` until the context ends, then stops all alert managers. Never fails.
  virtual Result<> Run(const Context& ctx) = 0;

  /// Has `Run` synchronise at once, and waits for that, but two seconds at most. For callers that have made an
  /// organisation: its alert manager may be needed right after. Does nothing while `Run` doesn't run.
  virtual void SyncNow(const Context& ctx) = 0;

  /// This server's place among those that share the alerting, from 0. It changes when servers come and go.
  virtual int Position() const = 0;

  virtual notifier::Crypto& Crypto() = 0;

  /// The stored configuration, with provenances and without secrets. Fails with `UnreadableConfigurationError`, and
  /// wraps `store::ErrAlertmanagerConfigurationNotFound` when there is none.
  virtual Result<definitions::GettableUserConfig> GetAlertmanagerConfiguration(const Context& ctx, int64_t orgID) = 0;

  /// Saves a posted configuration and puts it in force, or changes nothing. Secure settings that it leaves out stay.
  /// Contact points that can't be built and unknown time zones are refused, unless they are stored already. The guard,
  /// if there is one, is asked about exactly what is replaced, so maybe several times; not where nothing readable is
  /// stored. Fails with its error, `UnknownReceiverError`, `AlertmanagerConfigRejectedError` or
  /// `ErrOrgAlertmanagerMissing`.
  virtual Result<> ApplyAlertmanagerConfiguration(const Context& ctx, int64_t orgID,
                                                  const definitions::PostableUserConfig& config,
                                                  const ConfigurationGuard& guard) = 0;
};

}  // namespace lumeris::ngalert::notifier
