/*
 * Answers lookups straight from the raw settings of the `Cfg` it refers to, which must outlive it.
 * Only the full listing hides secrets; a single lookup hands out the value itself.
 */
#include "pkg/setting/provider.h"

#include "pkg/setting/cfg.h"
#include "pkg/setting/overrides.h"
#include "pkg/setting/redaction.h"

namespace lumeris::setting {

SettingsBag OSSImpl::Current() const {
  SettingsBag bag;
  for (const ini::Section& section : cfg.Raw.Sections()) {
    auto& values = bag[section.Name()];
    for (const ini::Key& key : section.Keys()) {
      // The section counts as well as the key: `use_plugin` is hidden because it stands in
      // [secrets].
      values[key.Name()] = RedactedValue(EnvKey(section.Name(), key.Name()), key.Value());
    }
  }
  return bag;
}

KeyValue OSSImpl::KeyValue(std::string_view section, std::string_view key) const {
  return Section(section).KeyValue(key);
}

Section OSSImpl::Section(std::string_view name) const {
  return setting::Section(cfg.Raw.Section(name));
}

Result<> OSSImpl::Update(const SettingsBag&, const SettingsRemovals&) {
  return errors::New("oss settings provider do not have support for settings updates");
}

bool OSSImpl::IsFeatureToggleEnabled(std::string_view name) const {
  return cfg.IsFeatureToggleEnabled(name);
}

}  // namespace lumeris::setting
