#include <algorithm>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/ualert/alertmanager_config.h"
#include "pkg/services/sqlstore/migrations/ualert/migrations.h"
#include "pkg/util/shortid.h"

namespace lumeris::ualert {
namespace {

/// A text and the part of the document that holds it in JSON, which is empty if the text is missing there.
struct PlacedText {
  std::string Value;
  std::string_view Place;

  Result<> ReadJSON(json::Reader& reader) {
    Place = reader.ReadRaw();
    TRY(reader.Status());
    return json::Unmarshal(Place, Value);
  }
};
DESCRIBE_OPAQUE(PlacedText);

struct PlacedContactPoint {
  PlacedText UID;
  PlacedText Name;
};
DESCRIBE(PlacedContactPoint, FIELD(UID, .json = "uid"), FIELD(Name, .json = "name"));

struct PlacedReceiver {
  std::string Name;
  std::vector<PlacedContactPoint> ContactPoints;
};
DESCRIBE(PlacedReceiver, FIELD(Name, .json = "name"), FIELD(ContactPoints, .json = "zephrin_managed_receiver_configs"));

struct PlacedAlertingConfig {
  std::vector<PlacedReceiver> Receivers;
};
DESCRIBE(PlacedAlertingConfig, FIELD(Receivers, .json = "receivers"));

struct PlacedUserConfig {
  PlacedAlertingConfig AlertmanagerConfig;
};
DESCRIBE(PlacedUserConfig, FIELD(AlertmanagerConfig, .json = "alertmanager_config"));

/// Gives each contact point whose uid an earlier one has a new uid and the name of its receiver. Everything else stays
/// byte for byte. Nothing if there is no such contact point, or if the document can't be read.
std::optional<std::string> Separated(const std::string& document) {
  PlacedUserConfig config;
  if (!json::Unmarshal(document, config)) {
    return std::nullopt;
  }
  std::set<std::string> uids;
  std::vector<PlacedText> changes;
  for (const PlacedReceiver& receiver : config.AlertmanagerConfig.Receivers) {
    for (const PlacedContactPoint& contactPoint : receiver.ContactPoints) {
      if (!contactPoint.UID.Value.empty() && !uids.insert(contactPoint.UID.Value).second) {
        changes.push_back({util::GenerateShortUID(), contactPoint.UID.Place});
        changes.push_back({receiver.Name, contactPoint.Name.Place});
      }
    }
  }
  if (changes.empty()) {
    return std::nullopt;
  }
  // From the last to the first, so that the places of the others stay where they are.
  std::ranges::sort(changes, std::greater(), [](const PlacedText& change) { return change.Place.data(); });
  std::string separated = document;
  for (const PlacedText& change : changes) {
    if (!change.Place.empty()) {
      separated.replace(size_t(change.Place.data() - document.data()), change.Place.size(), json::Quote(change.Value));
    }
  }
  return separated;
}

}  // namespace

Result<> SeparateContactPoints::Exec(brelko::Session& session, migrator::Migrator& /*mg*/) {
  // Of servers that start together, the lock lets only the first find anything to do.
  session.Where("id IN (SELECT MAX(id) FROM alert_configuration GROUP BY org_id)").Asc("id").ForUpdate();
  for (const AlertConfiguration& row : TRY(session.Find<AlertConfiguration>())) {
    if (const std::optional<std::string> separated = Separated(row.AlertmanagerConfiguration)) {
      TRY(session.Exec("UPDATE alert_configuration SET alertmanager_configuration = ? WHERE id = ?", *separated,
                       row.ID));
    }
  }
  return {};
}

}  // namespace lumeris::ualert
