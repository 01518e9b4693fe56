#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"

namespace lumeris::url {
struct URL;
}

namespace lumeris::ngalert::models {

/// Which alert managers an organisation's alerts are sent to.
enum class AlertmanagersChoice : int64_t { All, Internal, External };

/// "all", "internal" or "external".
std::string_view String(AlertmanagersChoice choice);
Result<AlertmanagersChoice> StringToAlertmanagersChoice(std::string_view name);

/// A row of the table "ngalert_configuration", of which an organisation has one at most.
struct AdminConfiguration {
  int64_t ID = 0;
  int64_t OrgID = 0;
  std::vector<std::string> Alertmanagers;  ///< The URLs of external ones, as typed. They may hold passwords.
  AlertmanagersChoice SendAlertsTo = AlertmanagersChoice::All;
  int64_t CreatedAt = 0;  ///< Unix seconds; so is `UpdatedAt`.
  int64_t UpdatedAt = 0;

  static std::string_view TableName() { return "ngalert_configuration"; }

  /// Of the URLs alone, in their order.
  std::string AsSHA256() const;

  /// Whether all of `Alertmanagers` are URLs.
  Result<> Validate() const;
};
RECORD(AdminConfiguration);

/// Reads the URL of an external alert manager. The error shows no credentials.
Result<url::URL> ParseAlertmanagerURL(std::string_view text);

}  // namespace lumeris::ngalert::models
