#include "pkg/api/frontendlogging/source_maps.h"

#include "base/os/file.h"
#include "base/sourcemap/sourcemap.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/api/frontendlogging/sentry_event.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::frontendlogging {
namespace {

constexpr std::string_view BuildPath = "/public/build/";
constexpr std::string_view PluginsPath = "/public/plugins/";
constexpr std::string_view CoreModule = "core";

constexpr size_t MaxUseless = 1000;
constexpr size_t MaxScriptLength = 250;

/// Where the map of a script lies, which is named relative to its folder.
std::string MapBeside(std::string_view folder, std::string_view script) {
  return path::Join(folder, path::Clean(text::Concat("/", script, ".map")));
}

/// Of all failures to resolve a frame, `failure` keeps the first.
std::string FmtStacktrace(const Context& ctx, const FrontendSentryExceptionValue& value, SourceMapStore& store,
                          std::optional<Error>& failure) {
  std::string trace = value.FmtMessage();
  for (const SentryFrame& frame : value.Stacktrace.Frames) {
    const Result<std::optional<Frame>> resolved = store.ResolveSourceLocation(ctx, frame);
    if (!resolved && !failure) {
      failure = resolved.Err();
    }
    trace += resolved.Or({}).value_or(frame).String();
  }
  return trace;
}

}  // namespace

Result<std::optional<Frame>> SourceMapStore::ResolveSourceLocation(const Context& ctx, const Frame& frame) {
  const std::optional<SourceMapLocation> location = TRY(GuessSourceMapLocation(frame.Filename));
  if (!location) {
    return std::nullopt;
  }
  const MapPtr map = TRY(GetSourceMap(ctx, location->Path));
  const std::optional<sourcemap::Original> original = map ? map->Find(frame.Lineno, frame.Colno) : std::nullopt;
  if (!original) {
    return std::nullopt;
  }
  return Frame{.Function = original->Name.empty() ? "?" : std::string(original->Name),
               .Module = location->Module,
               .Filename = std::string(original->Source),
               .Lineno = original->Line,
               .Colno = original->Column};
}

Result<std::optional<SourceMapStore::SourceMapLocation>> SourceMapStore::GuessSourceMapLocation(
    const std::string& script) const {
  const url::URL address = TRY(url::Parse(script));
  std::string_view path = address.Path;
  if (std::string_view own = path; text::ConsumePrefix(own, cfg.AppSubURL) && own.starts_with("/public/")) {
    path = own;  // Browsers name scripts below the path of root_url.
  }
  const size_t build = path.find(BuildPath);
  const bool isDelivered = cfg.CDNRootURL && script.starts_with(cfg.CDNRootURL->String());
  if (build == 0 || (isDelivered && build != std::string::npos)) {
    const std::string_view inBuild = path.substr(build + BuildPath.size());
    if (inBuild.size() <= MaxScriptLength) {
      return SourceMapLocation{MapBeside(path::Join(cfg.StaticRootPath, "build"), inBuild), std::string(CoreModule)};
    }
  } else if (path.starts_with(PluginsPath)) {
    for (const plugins::StaticRoute& route : plugins.Routes()) {
      const std::string folder = text::Concat(PluginsPath, route.PluginID, "/");
      if (path.starts_with(folder) && path.size() - folder.size() <= MaxScriptLength) {
        return SourceMapLocation{MapBeside(route.Directory, path.substr(folder.size())), route.PluginID};
      }
    }
  }
  return std::nullopt;
}

Result<SourceMapStore::MapPtr> SourceMapStore::GetSourceMap(const Context& ctx, const std::string& path) {
  const auto lock = TRY(mutex.Lock(ctx));
  if (const auto known = maps.find(path); known != maps.end()) {
    return known->second;
  }
  if (useless.contains(path)) {
    return nullptr;
  }
  const auto giveUp = [&] {
    if (useless.size() >= MaxUseless) {
      useless.clear();
    }
    useless.insert(path);
  };
  const Result<std::string> content = os::ReadFile(path);
  if (content.Is(os::ErrNotExist)) {
    giveUp();
    return nullptr;
  }
  Result<sourcemap::Map> map = sourcemap::Map::Parse(TRY(content));
  if (!map) {
    giveUp();
    return map.Err();
  }
  return maps[path] = std::make_shared<const sourcemap::Map>(std::move(*map));
}

Exception TransformException(const Context& ctx, const Exception& exception, SourceMapStore& store) {
  if (!exception.Stacktrace) {
    return exception;
  }
  Exception transformed{.Type = exception.Type,
                        .Value = exception.Value,
                        .Stacktrace = exception.Stacktrace,
                        .Timestamp = exception.Timestamp};
  for (Frame& frame : transformed.Stacktrace->Frames) {
    if (std::optional<Frame> resolved = store.ResolveSourceLocation(ctx, frame).Or({})) {
      frame = std::move(*resolved);
      frame.Module.clear();
    }
  }
  return transformed;
}

std::string FmtStacktraces(const Context& ctx, const FrontendSentryException& exception, SourceMapStore& store) {
  std::vector<std::string> traces;
  std::optional<Error> failure;
  for (const FrontendSentryExceptionValue& value : exception.Values) {
    traces.push_back(FmtStacktrace(ctx, value, store, failure));
  }
  if (failure) {
    // Once only, for a small report can name thousands of broken addresses.
    log::New("frontendlogging").Error("Error resolving stack trace frame source location", "err", *failure);
  }
  return text::Join(traces, "\n\n");
}

}  // namespace lumeris::frontendlogging
