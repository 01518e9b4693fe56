#include "pkg/services/featuremgmt/featuremgmtimpl/manager.h"

#include "base/os/file.h"
#include "base/prom/registry.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/yaml/yaml.h"
#include "pkg/services/featuremgmt/strcase/strcase.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/feature_toggles.h"

namespace lumeris::featuremgmt {
namespace {

struct ToggleFile {
  /// Expressions cannot refer to them, but the file may have them.
  std::map<std::string, json::Value> Vars;
  std::vector<FeatureFlag> Flags;
};
DESCRIBE(ToggleFile, FIELD(Vars), FIELD(Flags));

struct Listing {
  FeatureManager::EnabledSet Enabled;
  std::vector<FeatureFlag> Info;
};
DESCRIBE(Listing, FIELD(Enabled, .json = "enabled"), FIELD(Info, .json = "info"));

void ReplaceIfGiven(std::string& known, const std::string& given) {
  if (!given.empty()) {
    known = given;
  }
}

/// Adds the toggle. If one of that name is known already, changes only what the new one gives.
void Register(FeatureManager::FlagsByName& flags, const FeatureFlag& flag) {
  FeatureFlag& known = flags.try_emplace(flag.Name, flag).first->second;
  ReplaceIfGiven(known.Description, flag.Description);
  ReplaceIfGiven(known.DocsURL, flag.DocsURL);
  ReplaceIfGiven(known.Expression, flag.Expression);
  if (flag.State != FeatureFlagState::Unknown) {
    known.State = flag.State;
  }
  known.RequiresDevMode |= flag.RequiresDevMode;
  known.RequiresRestart |= flag.RequiresRestart;
}

Result<ToggleFile> ReadToggleFile(const std::string& path) {
  ToggleFile file;
  if (os::Stat(path)) {
    log::New("featuremgmt").Info("[experimental] loading features from config file", "path", path);
    const std::string content = TRY(os::ReadFile(path));
    TRY_OR(yaml::Unmarshal(content, file), errors::Format("%s: %w", path, error));
  }
  return file;
}

Result<FeatureManager::FlagsByName> GatherFlags(const setting::Cfg& cfg) {
  FeatureManager::FlagsByName flags;
  for (const FeatureFlag& flag : BuiltInFlags()) {
    Register(flags, flag);
  }
  const setting::ToggleValues values = TRY(setting::ReadFeatureTogglesFromInitFile(cfg.Raw.Section("feature_toggles")));
  for (const auto& [name, on] : values) {
    Register(flags, {.Name = name, .Expression = std::string(text::FormatBool(on))});
  }
  const ToggleFile file = TRY(ReadToggleFile(path::Join(cfg.HomePath, "conf", "features.yaml")));
  for (const FeatureFlag& flag : file.Flags) {
    if (!flag.Name.empty()) {
      Register(flags, flag);
    }
  }
  return flags;
}

}  // namespace

FeatureManager::FeatureManager(FlagsByName flags, bool isDevMode) : flags(std::move(flags)), isDevMode(isDevMode) {
  for (const auto& [name, flag] : this->flags) {
    if (IsAvailable(flag) && flag.Expression == "true") {
      enabled[name] = true;
    }
  }
}

std::vector<FeatureFlag> FeatureManager::GetFlags() const {
  std::vector<FeatureFlag> all;
  for (const auto& [name, flag] : flags) {
    all.push_back(flag);
  }
  return all;
}

std::map<std::string, int64_t> FeatureManager::GetUsageStats() const {
  std::map<std::string, int64_t> stats;
  for (const auto& [name, on] : enabled) {
    stats[text::Format("stats.features.%s.count", strcase::ToScreamingDelimited(name, '_', "", false))] = 1;
  }
  return stats;
}

response::Response FeatureManager::HandleGetSettings(models::ReqContext&) const {
  return response::JSON(200, Listing{enabled, GetFlags()});
}

void FeatureManager::PublishMetrics(prom::Registry& registry) const {
  prom::GaugeVec& gauge =
      registry.AddVec<prom::Gauge>({.Namespace = "zephrin",
                                    .Name = "feature_toggles_info",
                                    .Help = "info metric that exposes what feature toggles are enabled or not"},
                                   {"name"});
  for (const auto& [name, flag] : flags) {
    if (IsAvailable(flag)) {
      gauge.With({name}).Set(IsEnabled(name) ? 1 : 0);
    }
  }
}

Result<std::unique_ptr<FeatureManager>> ProvideManagerService(setting::Cfg& cfg, prom::Registry& registry) {
  FeatureManager::FlagsByName flags = TRY(GatherFlags(cfg));
  auto manager = std::make_unique<FeatureManager>(std::move(flags), setting::Process().Env != setting::Prod);
  manager->PublishMetrics(registry);
  // A copy, because the settings outlive every service.
  cfg.IsFeatureToggleEnabled = [enabled = manager->GetEnabled()](std::string_view name) {
    return enabled.contains(name);
  };
  return manager;
}

}  // namespace lumeris::featuremgmt
