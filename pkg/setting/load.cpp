#include "pkg/setting/load.h"

#include <algorithm>
#include <cstdio>

#include "base/os/executable.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/fs/exists.h"
#include "pkg/infra/log/config.h"
#include "pkg/setting/expanders.h"
#include "pkg/setting/overrides.h"
#include "pkg/setting/readers.h"
#include "pkg/setting/redaction.h"

namespace lumeris::setting {
namespace {

constexpr std::string_view DefaultsFile = "conf/defaults.ini";
constexpr std::string_view CustomFile = "conf/custom.ini";

/// A file that cannot be examined counts as there, so that reading it tells why.
bool PathExists(const std::string& path) {
  return fs::Exists(path).Or(true);
}

/// `make install` puts the programs into bin, and the home path into share/tessaly beside it.
std::string InstalledHomePath() {
  return path::Join(path::Dir(path::Dir(os::ExecutablePath().Or(""))), "share/tessaly");
}

Result<std::string> FindHomePath() {
  const std::string here = TRY(os::WorkingDirectory());
  for (const std::string& folder : {here, path::Dir(here)}) {
    // Root often starts a command as the server's user from a folder that this user can't enter.
    if (fs::Exists(path::Join(folder, DefaultsFile)).Or(false)) {
      return folder;
    }
  }
  const std::string installed = InstalledHomePath();
  return PathExists(path::Join(installed, DefaultsFile)) ? installed : here;
}

[[noreturn]] void PrintAndExit(const std::string& line) {
  std::puts(line.c_str());
  log::ExitWithFailure();
}

void LoadDefaults(Cfg& cfg) {
  const std::string path = path::Join(cfg.HomePath, DefaultsFile);
  Result<ini::Document> defaults = ini::Document::Load(path);
  if (defaults.Is(os::ErrNotExist)) {
    PrintAndExit(text::Concat(ApplicationName,
                              " server Init Failed: Could not find config defaults, make sure homepath command line "
                              "parameter is set or working directory is homepath"));
  }
  if (!defaults) {
    PrintAndExit(text::Format("Failed to parse defaults.ini, %v", defaults.Err()));
  }
  cfg.Raw = *defaults;
  cfg.Sources.Files.push_back(path);
}

bool Holds(const ini::Document& document, std::string_view section, std::string_view key) {
  const Result<ini::Section> found = document.GetSection(section);
  return found && found->FindKey(key);
}

/// Whether the console reads the key, although conf/defaults.ini may not list it.
bool IsReadUnlisted(const ini::Document& defaults, std::string_view section, std::string_view key) {
  constexpr std::string_view AnyKey[] = {"feature_toggles", "metrics.environment_info", "auth.saml"};
  if (section.starts_with("plugin.") || std::ranges::count(AnyKey, section) > 0) {
    return true;
  }
  // Only the front end goes by these.
  constexpr std::string_view Switches[] = {"caching", "recorded_queries", "reporting"};
  if (key == "enabled" && std::ranges::count(Switches, section) > 0) {
    return true;
  }
  // Every OAuth provider takes the keys of the generic one.
  return Holds(defaults, section, "client_id") && Holds(defaults, "auth.generic_oauth", key);
}

/// Whether a value of the file has the key's value in it, as domain = %(mine)s has that of mine.
bool IsReferredTo(const ini::Document& file, const ini::Section& section, const ini::Key& key) {
  const std::string reference = text::Concat("%(", key.Name(), ")s");
  return std::ranges::any_of(file.Sections(), [&](const ini::Section& reader) {
    return (reader.Name() == section.Name() || section.Name() == ini::DefaultSection) &&
           std::ranges::any_of(reader.Keys(), [&](const ini::Key& each) { return each.Value().contains(reference); });
  });
}

/// The keys of the configuration file that have no effect, as [SECTION] KEY. `defaults` is the document that the file
/// will be merged into.
std::vector<std::string> UnknownKeys(const ini::Document& defaults, const ini::Document& file) {
  std::vector<std::string> unknown;
  for (const ini::Section& section : file.Sections()) {
    for (const ini::Key& key : section.Keys()) {
      if (!key.Value().empty() && !Holds(defaults, section.Name(), key.Name()) &&
          !IsReadUnlisted(defaults, section.Name(), key.Name()) && !IsReferredTo(file, section, key)) {
        unknown.push_back(text::Format("[%s] %s", section.Name(), key.Name()));
      }
    }
  }
  return unknown;
}

Result<> MergeConfigFile(Cfg& cfg, std::string path) {
  if (path.empty()) {
    path = path::Join(cfg.HomePath, CustomFile);
    if (!PathExists(path)) {
      return {};
    }
  }
  const ini::Document file = TRY_OR(ini::Document::Load(path), errors::Format("failed to parse %q: %w", path, error));
  cfg.Sources.Unknown = UnknownKeys(cfg.Raw, file);
  for (const ini::Section& section : file.Sections()) {
    for (const ini::Key& key : section.Keys()) {
      if (const std::string value = key.Value(); !value.empty()) {
        cfg.Raw.Section(section.Name()).Key(key.Name()).SetValue(value);
      }
    }
  }
  cfg.Sources.Files.push_back(path);
  return {};
}

/// The shipped values of the keys whose built-in ones allow more: strangers sign up, new users are Editors, and
/// unsigned plug-ins are loaded. They stay in force where a variable is unset, or set to quotes with nothing between
/// them.
class ShippedRestrictions {
 public:
  explicit ShippedRestrictions(const ini::Document& document)
      : keys{document.Section(ini::DefaultSection).Key("app_mode"), document.Section("users").Key("allow_sign_up"),
             document.Section("users").Key("auto_assign_org_role")} {
    std::ranges::transform(keys, std::back_inserter(values), &ini::Key::Value);
  }

  void Restore() const {
    for (size_t i = 0; i < keys.size(); ++i) {
      if (ini::BareWord(keys[i].Value()).empty()) {
        keys[i].SetValue(values[i]);
      }
    }
  }

 private:
  std::vector<ini::Key> keys;
  std::vector<std::string> values;
};

/// Stays in place after loading, since services read further settings when they are made.
void ReportUnreadableSettings(const Cfg& cfg) {
  cfg.Raw.OnUnreadable([logger = cfg.Logger](const ini::Unreadable& found) {
    logger.Report("A setting can't be read", "setting", text::Format("[%s] %s", found.Section, found.Key), "value",
                  RedactedValue(EnvKey(found.Section, found.Key), found.Value), "inForce", found.InForce);
  });
}

Result<> StartLogging(const Cfg& cfg) {
  const std::string modes = cfg.Raw.Section("log").Key("mode").MustWord("console");
  return log::ReadLoggingConfig(text::Split(modes, modes.contains(',') ? "," : " "), ReadPath(cfg, "paths", "logs"),
                                cfg.Raw);
}

Result<> MergeLayers(Cfg& cfg, const CommandLineArgs& args) {
  LoadDefaults(cfg);
  ReportUnreadableSettings(cfg);

  const Result<CommandLineProperties> properties = CommandLineProperties::From(args.Args);
  if (!properties) {
    cfg.Logger.Report("Invalid command line argument.", "argument", text::Concat("cfg:", properties.Err().Text()));
    log::ExitWithFailure();
  }
  cfg.Sources.CommandLineOverrides = properties->ApplyDefaults(cfg.Raw);
  const ShippedRestrictions restrictions(cfg.Raw);

  if (const Result<> merged = MergeConfigFile(cfg, args.Config); !merged) {
    TRY(StartLogging(cfg));
    cfg.Logger.Report(merged.Err().Text());
    log::ExitWithFailure();
  }

  cfg.Sources.EnvironmentOverrides = ApplyEnvOverrides(cfg.Raw);
  for (std::string& applied : properties->Apply(cfg.Raw)) {
    cfg.Sources.CommandLineOverrides.push_back(std::move(applied));
  }
  for (std::string& argument : properties->MissingFrom(cfg.Sources.CommandLineOverrides)) {
    cfg.Sources.Unknown.push_back(std::move(argument));
  }
  TRY(ExpandConfig(cfg.Raw));
  restrictions.Restore();
  return {};
}

}  // namespace

Result<Cfg> NewCfgFromArgs(const CommandLineArgs& args) {
  Cfg cfg;
  cfg.HomePath = args.HomePath;
  if (cfg.HomePath.empty()) {
    cfg.HomePath = TRY(FindHomePath());
  }
  TRY(MergeLayers(cfg, args));
  TRY(StartLogging(cfg));

  const BuildInformation& build = Process().Build;
  cfg.Logger.Info(text::Concat("Starting ", ApplicationName), "version", build.Version, "commit", build.Commit,
                  "branch", build.Branch, "compiled", Time::FromUnix(build.Stamp));
  TRY(ReadAllSettings(cfg));
  PublishToProcess(cfg);
  cfg.LogConfigSources();
  return cfg;
}

Result<Cfg> NewCfgFromDocument(std::string_view homePath, const ini::Document& document) {
  Cfg cfg;
  cfg.HomePath = homePath;
  cfg.Raw = document;
  ReportUnreadableSettings(cfg);
  TRY(ReadAllSettings(cfg));
  return cfg;
}

void PublishToProcess(const Cfg& cfg) {
  ProcessSettings& process = MutableProcess();
  process.Env = cfg.Raw.Section(ini::DefaultSection).Key("app_mode").MustWord(Dev);
  process.AppUrl = cfg.AppURL;
  process.AppSubUrl = cfg.AppSubURL;
  process.ViewersCanEdit = cfg.ViewersCanEdit;
  process.CookieSecure = cfg.CookieSecure;
  process.CookieSameSiteDisabled = cfg.CookieSameSiteDisabled;
  process.CookieSameSiteMode = cfg.CookieSameSiteMode;
}

}  // namespace lumeris::setting
