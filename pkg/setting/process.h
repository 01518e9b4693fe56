#pragma once

// The few settings that code without a `Cfg` at hand needs. Whoever can take a `Cfg` does that instead.

#include <cstdint>
#include <string>
#include <string_view>

#include "base/http/same_site.h"

namespace lumeris::setting {

inline constexpr std::string_view ApplicationName = "Ardentix lumeris Tessaly";

// The application modes.
inline constexpr std::string_view Dev = "development";
inline constexpr std::string_view Prod = "production";

struct BuildInformation {
  std::string Version;
  std::string Commit;
  std::string Branch;
  int64_t Stamp = 0;  ///< Unix seconds.
  std::string Packaging;
};

struct ProcessSettings {
  /// Set by the program's entry before it loads the settings, which take it over.
  BuildInformation Build;

  /// The application mode, app_mode. It is kept nowhere else. In development, templates are compiled again for every
  /// request; outside production, JSON is indented and answers show their errors.
  std::string Env{Dev};

  // Copies from the `Cfg` that was loaded last.
  std::string AppUrl;
  std::string AppSubUrl;
  bool ViewersCanEdit = false;
  bool CookieSecure = false;
  bool CookieSameSiteDisabled = false;
  http::SameSite CookieSameSiteMode = http::SameSite::Unset;
};

/// Read from any thread without a lock.
const ProcessSettings& Process();

/// For start-up, before other threads read. Tests use `testkit::ScopedProcessSettings`.
ProcessSettings& MutableProcess();

/// The public address of a path, which is given without its leading "/".
std::string ToAbsUrl(std::string_view relative);

}  // namespace lumeris::setting
