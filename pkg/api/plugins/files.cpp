// The files that plug-ins bring along: their documents and what their front ends load.

#include <fcntl.h>

#include "base/http/content/content.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/api/plugins/plugins.h"
#include "pkg/api/request/request.h"
#include "pkg/plugins/store.h"
#include "pkg/setting/process.h"
#include "pkg/util/filepath.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using plugins::PluginPtr;
using response::Response;

std::string MdFilepath(const plugins::PluginDTO& plugin, std::string_view name) {
  return path::Join(plugin.PluginDir, util::CleanRelativePath(text::Concat(name, ".md")));
}

/// Nothing when there is no such file.
Result<std::optional<std::string>> ReadIfThere(std::string_view path) {
  Result<std::string> content = os::ReadFile(path);
  if (content.Is(os::ErrNotExist)) {
    return std::nullopt;
  }
  return TRY(std::move(content));
}

}  // namespace

Result<std::string> PluginsAPI::PluginMarkdown(const Context& ctx, std::string_view pluginID,
                                               std::string_view name) const {
  const PluginPtr plugin = services.Plugins.Plugin(ctx, pluginID);
  if (!plugin) {
    return errors::Of(plugins::NotFoundError{std::string(pluginID)});
  }
  std::optional<std::string> content = TRY(ReadIfThere(MdFilepath(*plugin, text::ToUpper(name))));
  if (!content) {
    content = TRY(ReadIfThere(MdFilepath(*plugin, text::ToLower(name))));
  }
  return std::move(content).value_or("");
}

Response PluginsAPI::GetPluginMarkdown(ReqContext& c) const {
  constexpr std::string_view Failed = "Could not get markdown file";
  const std::string& pluginID = request::Param(c, ":pluginId");
  Result<std::string> content = PluginMarkdown(c.Ctx(), pluginID, request::Param(c, ":name"));
  if (!content) {
    if (const auto* unknown = content.Err().As<plugins::NotFoundError>()) {
      return response::Error(http::StatusNotFound, unknown->Text());
    }
    return response::For(content.Err(), Failed);
  }
  if (content->empty()) {
    content =
        TRY_OR(PluginMarkdown(c.Ctx(), pluginID, "readme"), response::Error(http::StatusNotImplemented, Failed, error));
  }
  return response::Respond(http::StatusOK, *std::move(content)).SetHeader("Content-Type", "text/plain; charset=utf-8");
}

void PluginsAPI::GetPluginAssets(ReqContext& c) const {
  const PluginPtr plugin = services.Plugins.Plugin(c.Ctx(), request::Param(c, ":pluginId"));
  if (!plugin) {
    return c.JsonApiErr(http::StatusNotFound, "Plugin not found");
  }
  const std::string name = util::CleanRelativePath(request::Param(c, "*"));
  if (!plugin->IncludedInSignature(name)) {
    logger.Warn(
        "Access to requested plugin file will be forbidden in upcoming Lumeris versions as the file is not included in "
        "the plugin signature",
        "file", name);
  }

  // Without O_NONBLOCK, opening a named pipe would wait for its writer.
  Result<os::File> file = os::File::Open(path::Join(plugin->PluginDir, name), O_RDONLY | O_NONBLOCK, 0);
  if (!file) {
    return file.Is(os::ErrNotExist)
               ? c.JsonApiErr(http::StatusNotFound, "Plugin file not found", file.Err())
               : c.JsonApiErr(http::StatusInternalServerError, "Could not open plugin file", file.Err());
  }
  const Result<os::FileInfo> info = file->Stat();
  if (!info) {
    return c.JsonApiErr(http::StatusInternalServerError, "Plugin file exists but could not open", info.Err());
  }
  if (!info->IsRegular()) {
    return c.JsonApiErr(http::StatusNotFound, "Plugin file not found");
  }
  c.Resp().Header().Set("Cache-Control", setting::Process().Env == setting::Dev ? "max-age=0, must-revalidate, no-cache"
                                                                                : "public, max-age=3600");
  http::ServeContent(c.Resp(), c.Req(), http::Content::OfFile(*file, *info));
  if (const Result<> closed = file->Close(); !closed) {
    logger.Error("Failed to close file", "error", closed.Err());
  }
}

}  // namespace lumeris::api
