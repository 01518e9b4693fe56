/*
 * Holds the catalogue against a written list of types with their secure settings, and one form
 * against its exact JSON. The maps are compared as a whole, so a new kind or a setting that
 * becomes secure needs a change here too.
 */
#include "pkg/services/ngalert/notifier/catalogue/catalogue.h"

#include <map>
#include <set>

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"

namespace lumeris::ngalert::catalogue {
namespace {

TEST(Catalogue, KnowsAllKindsAndTheirSecrets) {
  using Names = std::set<std::string>;
  // An empty set stands for a kind without secure settings. Such kinds must be listed as well.
  const std::map<std::string, Names> secrets = {
      {"LINE", {"token"}},
      {"dingding", {}},
      {"discord", {}},
      {"email", {}},
      {"googlechat", {}},
      {"kafka", {}},
      {"opsgenie", {"apiKey"}},
      {"pagerduty", {"integrationKey"}},
      {"prometheus-alertmanager", {"basicAuthPassword"}},
      {"pushover", {"apiToken", "userKey"}},
      {"sensugo", {"apikey"}},
      {"slack", {"token", "url"}},
      {"teams", {}},
      {"telegram", {"bottoken"}},
      {"threema", {"api_secret"}},
      {"victorops", {}},
      {"webhook", {"password", "authorization_credentials"}},
      {"wecom", {"secret", "url"}},
  };
  std::map<std::string, Names> found;
  for (const alerting::NotifierPlugin& kind : GetAvailableNotifiers()) {
    // A kind on offer without a factory could be set up but never made into a channel.
    EXPECT_NE(channels::Factory(kind.Type), nullptr) << kind.Type;
    // Makes the entry even if no option turns out to be secure, so that "kafka" is found with an
    // empty set.
    Names& names = found[kind.Type];
    for (const alerting::NotifierOption& option : kind.Options) {
      if (option.Secure) {
        names.insert(option.PropertyName);
      }
    }
  }
  EXPECT_EQ(found, secrets);
}

TEST(Catalogue, DescribesForms) {
  const std::vector<alerting::NotifierPlugin> kinds = GetAvailableNotifiers();
  // Index 4 depends on the order of the kinds. Members that were not set are still written, such
  // as `selectOptions` as null and `showWhen` with empty strings.
  EXPECT_EQ(MUST(json::Marshal(kinds.at(4))),
            R"({"type":"victorops","name":"VictorOps","heading":"VictorOps settings",)"
            R"("description":"Sends notifications to VictorOps","info":"","options":[)"
            R"({"element":"input","inputType":"text","label":"URL","description":"","placeholder":"VictorOps url",)"
            R"("propertyName":"url","selectOptions":null,"showWhen":{"field":"","is":""},"required":true,)"
            R"("validationRule":"","secure":false,"dependsOn":""},)"
            R"({"element":"select","inputType":"","label":"Message Type","description":"","placeholder":"",)"
            R"("propertyName":"messageType","selectOptions":[{"value":"CRITICAL","label":"CRITICAL"},)"
            R"({"value":"WARNING","label":"WARNING"}],"showWhen":{"field":"","is":""},"required":false,)"
            R"("validationRule":"","secure":false,"dependsOn":""}]})");
}

}  // namespace
}  // namespace lumeris::ngalert::catalogue
