#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lumeris::accesscontrol {
struct SQLFilter;
}

namespace lumeris::migrator {
class Dialect;
}

namespace lumeris::filestorage {

/// Decides which paths a caller may see or change, whatever their letter case. Immutable, and safe to use from any
/// thread. A listing puts a folder to it with a trailing "/".
class PathFilter {
 public:
  virtual ~PathFilter() = default;

  virtual bool IsAllowed(std::string_view path) const = 0;

  /// The rules, for logs.
  virtual std::string ToString() const = 0;

  /// For the database back end: the condition that selects, of the rows of `file` below `rootFolder`, exactly those
  /// that `IsAllowed` accepts when "/" stands for that folder. It is in lower case and ends with "/".
  virtual accesscontrol::SQLFilter AsSQLFilter(const migrator::Dialect& dialect, std::string_view rootFolder) const = 0;
};

using PathFilterPtr = std::shared_ptr<const PathFilter>;

/// A prefix is one of the text, not of its parts: "/a" covers "/a/b" and "/ab".
struct PathRules {
  std::optional<std::vector<std::string>> AllowedPrefixes;
  std::optional<std::vector<std::string>> AllowedPaths;
  std::vector<std::string> DisallowedPrefixes;
  std::vector<std::string> DisallowedPaths;
};

/// A path needs an allowing rule and no disallowing one, so disallowing rules alone allow nothing. The exception: when
/// both allowed lists are absent and nothing is disallowed, everything is allowed.
///
///   NewPathFilter({.AllowedPrefixes = {{"/"}}, .DisallowedPrefixes = {"/private/"}})
PathFilterPtr NewPathFilter(const PathRules& rules);

PathFilterPtr AllowAllPathFilter();
PathFilterPtr DenyAllPathFilter();

/// Allows what every one of the filters allows; without any, everything. None may be null.
PathFilterPtr AllOfPathFilter(std::vector<PathFilterPtr> filters);

}  // namespace lumeris::filestorage
