/*
 * Describes the row of an alert instance and turns its labels into a text and a hash, and the text
 * back into labels. `StringAndHash` hashes the very text that `StringKey` writes, so a change to
 * the form of that text changes the hashes too and they no longer match stored ones.
 */
#include "pkg/services/ngalert/models/alert_instance.h"

#include <array>

#include "base/crypto/hash.h"
#include "base/json/json.h"

namespace lumeris::ngalert::models {

DESCRIBE_AS(InstanceLabels, std::map<std::string, std::string, std::less<>>);
DESCRIBE_AS(InstanceStateType, std::string);

DESCRIBE(AlertInstance, FIELD(RuleOrgID, .orm = "'rule_org_id'"), FIELD(RuleUID, .orm = "'rule_uid'"), FIELD(Labels),
         FIELD(LabelsHash), FIELD(CurrentState), FIELD(CurrentReason), FIELD(CurrentStateSince), FIELD(CurrentStateEnd),
         FIELD(LastEvalTime), FIELD(Annotations));

std::string InstanceLabels::StringKey() const {
  json::Writer writer;
  writer.BeginArray();
  // The labels come sorted by name, whatever order they were added in, so equal sets give the same
  // text.
  for (const auto& [name, value] : *this) {
    writer.BeginArray().String(name).String(value).EndArray();
  }
  return MUST(writer.EndArray().Finish());
}

InstanceLabels::Key InstanceLabels::StringAndHash() const {
  std::string text = StringKey();
  // Has to come before the text is moved out in the return.
  std::string hash = crypto::Sha1Hex(text);
  return {std::move(text), std::move(hash)};
}

Result<> InstanceLabels::FromDB(std::string_view stored) {
  const auto pairs = TRY(json::Unmarshal<std::vector<std::array<std::string, 2>>>(stored));
  // Filled apart, so that a failure leaves the old labels as they were.
  InstanceLabels labels;
  for (const auto& [name, value] : pairs) {
    // Without this check `emplace` would keep the first value and silently drop the second.
    if (!labels.emplace(name, value).second) {
      return errors::Format("duplicate key '%v' in lables: %v", name, pairs);
    }
  }
  *this = std::move(labels);
  return {};
}

Result<std::optional<std::string>> InstanceLabels::ToDB() const {
  return errors::New("database serialization of alerting ng Instance labels is not implemented");
}

bool InstanceStateType::IsValid() const {
  return IsOneOf(InstanceStateNormal, InstanceStateFiring, InstanceStatePending, InstanceStateNoData,
                 InstanceStateError);
}

}  // namespace lumeris::ngalert::models
