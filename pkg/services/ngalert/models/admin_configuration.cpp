/*
 * Describes the stored configuration, converts the choice of alert managers to and from its name,
 * and checks and hashes the URLs. `Validate` stops at the first URL that `ParseAlertmanagerURL`
 * refuses and passes its error on.
 */
#include "pkg/services/ngalert/models/admin_configuration.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/text/strings.h"
#include "base/url/url.h"

namespace lumeris::ngalert::models {
namespace {

// Indexed by the enum's value, so the order must be that of `AlertmanagersChoice`.
constexpr std::string_view ChoiceNames[] = {"all", "internal", "external"};

}  // namespace

DESCRIBE(AdminConfiguration, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(OrgID, .orm = "'org_id'"),
         FIELD(Alertmanagers), FIELD(SendAlertsTo), FIELD(CreatedAt, .orm = "created"),
         FIELD(UpdatedAt, .orm = "updated"));

std::string_view String(AlertmanagersChoice choice) {
  const auto index = static_cast<size_t>(choice);
  return index < std::size(ChoiceNames) ? ChoiceNames[index] : std::string_view();
}

Result<AlertmanagersChoice> StringToAlertmanagersChoice(std::string_view name) {
  const auto* const found = std::ranges::find(ChoiceNames, name);
  if (found == std::end(ChoiceNames)) {
    return errors::New("invalid alertmanager choice");
  }
  return static_cast<AlertmanagersChoice>(found - ChoiceNames);
}

std::string AdminConfiguration::AsSHA256() const {
  return crypto::Sha256Hex(text::Concat("[", text::Join(Alertmanagers, " "), "]"));
}

Result<> AdminConfiguration::Validate() const {
  for (const std::string& alertmanager : Alertmanagers) {
    TRY(ParseAlertmanagerURL(alertmanager));
  }
  return {};
}

Result<url::URL> ParseAlertmanagerURL(std::string_view text) {
  Result<url::URL> parsed = url::Parse(text);
  const size_t credentialsEnd = text.rfind('@');
  if (parsed || credentialsEnd == std::string_view::npos) {
    return parsed;
  }
  // Any part of the text before the last "@", and the parser's reason, may show some of the password.
  const size_t colon = text.find(':');
  // The first test also covers text without a colon: `npos` isn't less than `credentialsEnd`, so
  // `substr` isn't called with it, which would throw.
  const bool hasScheme = colon < credentialsEnd && text.substr(colon).starts_with("://");
  const std::string_view scheme = hasScheme ? text.substr(0, colon + 3) : std::string_view();
  return errors::Format("parse %q: invalid URL", text::Concat(scheme, "xxxxx", text.substr(credentialsEnd)));
}

}  // namespace lumeris::ngalert::models
