/*
 * Builds a map from toggle names to states out of one section.
 */
#include "pkg/setting/feature_toggles.h"

#include "base/text/numbers.h"
#include "pkg/util/strings.h"

namespace lumeris::setting {

Result<ToggleValues> ReadFeatureTogglesFromInitFile(const ini::Section& section) {
  ToggleValues toggles;
  for (const std::string& name : util::SplitString(section.Key("enable").MustWord())) {
    toggles[name] = true;
  }
  // Runs after the list so that a toggle's own key wins: with "a" in "enable" and a = false, a
  // ends up off.
  for (const ini::Key& key : section.Keys()) {
    if (key.Name() != "enable") {
      toggles[key.Name()] = TRY_OR(text::ParseBool(ini::BareWord(key.Value())), key.WrapError(error));
    }
  }
  return toggles;
}

}  // namespace lumeris::setting
