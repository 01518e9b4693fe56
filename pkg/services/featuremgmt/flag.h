#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/records/records.h"

namespace lumeris::featuremgmt {

/// How mature a feature is: a word in JSON, a number in YAML.
class FeatureFlagState {
 public:
  enum Value : int64_t { Unknown, Alpha, Beta, Stable, Deprecated };

  FeatureFlagState(Value value = Unknown) : value(value) {}

  std::string_view String() const;
  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadJSON(json::Reader& reader);

  bool operator==(const FeatureFlagState&) const = default;

 private:
  int64_t value;
};
RECORD(FeatureFlagState);

struct FeatureFlag {
  std::string Name;
  std::string Description;
  FeatureFlagState State;
  std::string DocsURL;
  /// The toggle is on when this is exactly "true".
  std::string Expression;
  bool RequiresDevMode = false;
  bool RequiresRestart = false;
  bool FrontendOnly = false;
};
RECORD(FeatureFlag);

/// The toggles that the server knows by itself, all off.
std::vector<FeatureFlag> BuiltInFlags();

}  // namespace lumeris::featuremgmt
