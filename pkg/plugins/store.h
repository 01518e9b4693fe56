#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/plugins/errors.h"
#include "pkg/plugins/models.h"

namespace lumeris::backend {
class StreamHandler;
}

namespace lumeris::plugins {

/// What the server knows of a loaded plug-in: its manifest and where it was found. Everybody shares one record, which
/// never changes.
struct PluginDTO : JSONData {
  std::string PluginDir;  ///< Absolute.
  plugins::Class Class;
  std::string IncludedInAppID;  ///< The app that it came with, or "".
  std::string DefaultNavURL;    ///< Of an app.
  bool Pinned = false;
  SignatureStatus Signature;
  plugins::SignatureType SignatureType;
  std::string SignatureOrg;
  /// The files that its signature covers, relative to its directory. Absent without a signed manifest.
  std::optional<std::set<std::string, std::less<>>> SignedFiles;
  std::string Module;   ///< The URL path of its front end, without extension.
  std::string BaseURL;  ///< The URL path of its files.
  /// Of its back end; null when it has none.
  std::shared_ptr<backend::StreamHandler> Streams;

  bool IsCorePlugin() const { return Class == ClassCore; }
  bool IsBundledPlugin() const { return Class == ClassBundled; }
  bool IsExternalPlugin() const { return Class == ClassExternal; }

  bool SupportsStreaming() const { return Streams != nullptr; }

  /// Whether the file may be served: of a plug-in with a signed manifest only what that lists.
  bool IncludedInSignature(std::string_view file) const;
};

using PluginPtr = std::shared_ptr<const PluginDTO>;

/// The plug-ins that are loaded and not about to go. Safe to use from any thread.
class Store {
 public:
  virtual ~Store() = default;

  /// Null when there is none.
  virtual PluginPtr Plugin(const Context& ctx, std::string_view id) const = 0;

  /// The plug-ins of the given types, or of all types when none is given, by ascending id.
  virtual std::vector<PluginPtr> Plugins(const Context& ctx, const std::vector<Type>& types = {}) const = 0;
};

struct StaticRoute {
  std::string PluginID;
  std::string Directory;
};

class StaticRouteResolver {
 public:
  virtual ~StaticRouteResolver() = default;

  /// The directories of all plug-ins but the core ones, by ascending id.
  virtual std::vector<StaticRoute> Routes() const = 0;
};

}  // namespace lumeris::plugins
