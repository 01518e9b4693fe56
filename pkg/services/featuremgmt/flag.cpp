#include "pkg/services/featuremgmt/flag.h"

#include <algorithm>
#include <array>

#include "base/json/reader.h"
#include "base/json/writer.h"

namespace lumeris::featuremgmt {
namespace {

constexpr std::array<std::string_view, 5> StateNames = {"unknown", "alpha", "beta", "stable", "deprecated"};

}  // namespace

DESCRIBE_AS(FeatureFlagState, int64_t);

DESCRIBE(FeatureFlag, FIELD(Name, .json = "name"), FIELD(Description, .json = "description"),
         FIELD(State, .json = "state,omitempty"), FIELD(DocsURL, .json = "docsURL,omitempty"),
         FIELD(Expression, .json = "expression,omitempty"), FIELD(RequiresDevMode, .json = "requiresDevMode,omitempty"),
         FIELD(RequiresRestart, .json = "requiresRestart,omitempty"),
         FIELD(FrontendOnly, .json = "frontend,omitempty"));

std::string_view FeatureFlagState::String() const {
  return StateNames[static_cast<size_t>(value >= Alpha && value <= Deprecated ? value : Unknown)];
}

Result<> FeatureFlagState::WriteJSON(json::Writer& writer) const {
  return writer.String(String()).Status();
}

Result<> FeatureFlagState::ReadJSON(json::Reader& reader) {
  const auto found = std::find(StateNames.begin(), StateNames.end(), reader.ReadString());
  value = found != StateNames.end() ? found - StateNames.begin() : Unknown;
  return reader.Status();
}

}  // namespace lumeris::featuremgmt
