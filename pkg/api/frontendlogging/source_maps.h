#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/tasks/mutex.h"

namespace lumeris::plugins {
class StaticRouteResolver;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::sourcemap {
class Map;
}

namespace lumeris::frontendlogging {

struct Exception;
struct Frame;
struct FrontendSentryException;

/// Leads from the front end's generated scripts, and those of plug-ins, to their sources. A script's map lies beside it
/// and is read once. The addresses come from strangers: none leads out of the folder of its scripts, and little is
/// remembered of those without a map. Safe to use from any thread.
class SourceMapStore {
 public:
  /// The arguments must outlive the store.
  SourceMapStore(const setting::Cfg& cfg, const plugins::StaticRouteResolver& plugins) : cfg(cfg), plugins(plugins) {}

  /// The frame in the source, with a plug-in's id or "core" as its module. Nothing when that isn't known.
  Result<std::optional<Frame>> ResolveSourceLocation(const Context& ctx, const Frame& frame);

 private:
  using MapPtr = std::shared_ptr<const sourcemap::Map>;

  struct SourceMapLocation {
    std::string Path;
    std::string Module;
  };

  Result<std::optional<SourceMapLocation>> GuessSourceMapLocation(const std::string& script) const;

  /// Null when there is no such file, or when it has turned out to be broken.
  Result<MapPtr> GetSourceMap(const Context& ctx, const std::string& path);

  const setting::Cfg& cfg;
  const plugins::StaticRouteResolver& plugins;

  tasks::Mutex mutex;  ///< Also held while a map is read, so that each is read once.
  std::map<std::string, MapPtr> maps;
  std::set<std::string> useless;  ///< Places without a map, or with a broken one.
};

/// The exception with its stack trace in the sources, as far as they are known.
Exception TransformException(const Context& ctx, const Exception& exception, SourceMapStore& store);

/// The text of the exceptions with their stack traces in the sources, as far as they are known.
std::string FmtStacktraces(const Context& ctx, const FrontendSentryException& exception, SourceMapStore& store);

}  // namespace lumeris::frontendlogging
