/*
 * Takes the kind out of a provider identifier and builds the label of a scope's data key.
 */
#include "pkg/services/secrets/provider.h"

#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::secrets {

DESCRIBE_AS(ProviderID, std::string);

Result<std::string> ProviderID::Kind() const {
  const text::Halves halves = text::Cut(String(), ".");
  if (!halves.Found) {
    return errors::Format("malformatted provider identifier %s: expected format <provider>.<keyName>", String());
  }
  return std::string(halves.Before);
}

// The local date is part of the name, so the same scope and provider get another label after local
// midnight.
std::string KeyLabel(std::string_view scope, const ProviderID& providerID, const Time& now) {
  return text::Format("%s/%s@%s", now.Local().Format(layouts::DateOnly), scope, providerID.String());
}

}  // namespace lumeris::secrets
