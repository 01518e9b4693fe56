#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/errors/result.h"
#include "base/ini/ini.h"

namespace lumeris::setting {

struct Cfg;

/// Values by key, by section.
using SettingsBag = std::map<std::string, std::map<std::string, std::string>>;
/// Names of keys, by section.
using SettingsRemovals = std::map<std::string, std::vector<std::string>>;

/// A view of one key of the settings.
class KeyValue {
 public:
  explicit KeyValue(ini::Key key) : key(key) {}

  const std::string& Key() const { return key.Name(); }
  /// As written, with references to other keys unresolved.
  std::string Value() const { return key.Value(); }

  std::string MustString(std::string_view fallback) const { return key.MustString(fallback); }
  bool MustBool(bool fallback) const { return key.MustBool(fallback); }
  Duration MustDuration(Duration fallback) const { return key.MustDuration(fallback); }

 private:
  ini::Key key;
};

/// A view of one section of the settings.
class Section {
 public:
  explicit Section(ini::Section section) : section(section) {}

  setting::KeyValue KeyValue(std::string_view key) const { return setting::KeyValue(section.Key(key)); }

 private:
  ini::Section section;
};

/// A service that can take new settings while it runs.
class ReloadHandler {
 public:
  virtual ~ReloadHandler() = default;

  virtual Result<> Reload(const Section& section) = 0;
  virtual Result<> Validate(const Section& section) = 0;
};

/// The settings, for services that read them after start-up. Safe to use from any thread. Lookups never fail: what is
/// missing is made, empty.
class Provider {
 public:
  virtual ~Provider() = default;

  /// All settings, with secrets hidden.
  virtual SettingsBag Current() const = 0;
  virtual setting::KeyValue KeyValue(std::string_view section, std::string_view key) const = 0;
  virtual void RegisterReloadHandler(std::string_view section, ReloadHandler& handler) = 0;
  virtual setting::Section Section(std::string_view name) const = 0;
  virtual Result<> Update(const SettingsBag& updates, const SettingsRemovals& removals) = 0;
};

/// The provider over the loaded settings. They never change: it refuses updates and calls no handler.
class OSSImpl final : public Provider {
 public:
  explicit OSSImpl(const Cfg& cfg) : cfg(cfg) {}

  SettingsBag Current() const override;
  setting::KeyValue KeyValue(std::string_view section, std::string_view key) const override;
  void RegisterReloadHandler(std::string_view, ReloadHandler&) override {}
  setting::Section Section(std::string_view name) const override;
  Result<> Update(const SettingsBag& updates, const SettingsRemovals& removals) override;

  bool IsFeatureToggleEnabled(std::string_view name) const;

 private:
  const Cfg& cfg;
};

}  // namespace lumeris::setting
