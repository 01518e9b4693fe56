#pragma once

#include <initializer_list>
#include <set>
#include <string>

#include "pkg/services/featuremgmt/toggles.h"

namespace lumeris::testkit {

/// Feature toggles of which exactly the given ones are on.
class Toggles final : public featuremgmt::FeatureToggles {
 public:
  Toggles(std::initializer_list<std::string_view> names = {}) : enabled(names.begin(), names.end()) {}

  bool IsEnabled(std::string_view name) const override { return enabled.contains(name); }

 private:
  std::set<std::string, std::less<>> enabled;
};

}  // namespace lumeris::testkit
