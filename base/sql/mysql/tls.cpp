/*
 * Keeps one table of named TLS settings for the whole process and turns a data source's "tls"
 * parameter into settings. Both functions deal with the fixed words before they lock the table, so
 * a registered name can never take the place of one.
 */
#include "base/sql/mysql/tls.h"

#include <map>
#include <mutex>
#include <utility>

namespace lumeris::sql::mysql {
namespace {

struct Registry {
  std::mutex mutex;
  std::map<std::string, TLSSettings, std::less<>> settings;
};

Registry& TheRegistry() {
  // Built at the first call, so other files may register settings while their own statics are
  // being initialised.
  static Registry registry;
  return registry;
}

bool MeansNone(std::string_view parameter) {
  return parameter.empty() || parameter == "false";
}

bool IsBuiltIn(std::string_view parameter) {
  return parameter == "true" || parameter == "skip-verify";
}

}  // namespace

Result<> RegisterTLS(std::string_view name, TLSSettings settings) {
  if (MeansNone(name) || IsBuiltIn(name)) {
    return errors::Format("mysql: the name %q is reserved", name);
  }
  Registry& registry = TheRegistry();
  const std::lock_guard lock(registry.mutex);
  registry.settings[std::string(name)] = std::move(settings);
  return {};
}

Result<std::optional<TLSSettings>> FindTLS(std::string_view parameter) {
  if (MeansNone(parameter)) {
    return std::nullopt;
  }
  if (IsBuiltIn(parameter)) {
    return TLSSettings{.Config = {.InsecureSkipVerify = parameter == "skip-verify"}};
  }
  Registry& registry = TheRegistry();
  const std::lock_guard lock(registry.mutex);
  const auto found = registry.settings.find(parameter);
  if (found == registry.settings.end()) {
    return errors::Format("mysql: no TLS settings are registered as %q", parameter);
  }
  // Copied while the lock is held; a later registration doesn't change what the caller has.
  return found->second;
}

}  // namespace lumeris::sql::mysql
