#include "pkg/plugins/repo/repo.h"

#include <algorithm>

#include "base/http/server.h"
#include "base/http/transport.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/plugins/repo/protocol.h"
#include "pkg/setting/redaction.h"

namespace lumeris::plugins::repo {
namespace {

constexpr Duration MetadataTimeout = 10s;
constexpr Duration NoTimeout{};
constexpr size_t MaxMetadataSize = size_t{64} << 20;

std::string SystemInfo(const CompatOpts& options) {
  return text::Format("Lumeris v%s %s", options.ZephrinVersion, OSAndArch(options));
}

std::string NormalizeVersion(std::string_view version) {
  std::string normal = text::ReplaceAll(version, " ", "");
  if (normal.starts_with('^') || normal.starts_with('v')) {
    normal.erase(0, 1);
  }
  return normal;
}

Result<const Version*> SelectVersion(const Plugin& plugin, std::string_view requested, const CompatOpts& options,
                                     const log::Logger& logger) {
  const std::string version = NormalizeVersion(requested);
  const Error unsupported = errors::Of(ErrVersionUnsupported{plugin.ID, version, SystemInfo(options)});
  const Version* latest = plugin.LatestFor(options);
  if (latest == nullptr) {
    return unsupported;
  }
  if (version.empty()) {
    return latest;
  }
  const auto found = std::ranges::find(plugin.Versions, version, &Version::Version);
  if (found == plugin.Versions.end()) {
    logger.Debug(text::Format("Requested plugin version %s v%s not found but potential fallback version '%s' was found",
                              plugin.ID, version, latest->Version));
    return errors::Of(ErrVersionNotFound{plugin.ID, version, SystemInfo(options)});
  }
  if (found->BuildFor(options) == nullptr) {
    logger.Debug(text::Format(
        "Requested plugin version %s v%s is not supported on your system but potential fallback version '%s' was found",
        plugin.ID, version, latest->Version));
    return unsupported;
  }
  return &*found;
}

Response4xxError RefusalIn(http::Response& response, const CompatOpts& options) {
  const std::string message = MessageOf(response);
  return {message, response.StatusCode, message.empty() ? "" : SystemInfo(options)};
}

}  // namespace

std::string Response4xxError::Text() const {
  return Message.empty() ? std::to_string(StatusCode) : text::Format("%s (%s)", Message, SystemInfo);
}

std::string ErrVersionUnsupported::Text() const {
  return text::Format("%s v%s is not supported on your system (%s)", PluginID, RequestedVersion, SystemInfo);
}

std::string ErrVersionNotFound::Text() const {
  return text::Format("%s v%s either does not exist or is not supported on your system (%s)", PluginID,
                      RequestedVersion, SystemInfo);
}

Manager::Manager(std::string baseURL, bool skipVerifyTLS, log::Logger logger, tasks::Clock& clock)
    : baseURL(std::move(baseURL)),
      logger(std::move(logger)),
      clock(clock),
      transport(http::NewTransport({.TLS = {.InsecureSkipVerify = skipVerifyTLS}})) {}

Result<std::unique_ptr<io::Reader>> Manager::Get(const Context& ctx, Duration timeout, std::string_view address,
                                                 const CompatOpts& options) const {
  http::Request request = TRY(http::NewRequest(ctx, "GET", address));
  request.Header = {{"zephrin-version", options.ZephrinVersion},
                    {"zephrin-os", options.OS},
                    {"zephrin-arch", options.Arch},
                    {"User-Agent", "lumeris " + options.ZephrinVersion}};
  const http::Client client{.Transport = transport, .Timeout = timeout};
  http::Response response = TRY(client.Do(std::move(request)));
  if (response.StatusCode / 100 == 4) {
    return errors::Of(RefusalIn(response, options));
  }
  if (response.StatusCode / 100 != 2) {
    return errors::Format("API returned invalid status: %s", response.Status);
  }
  return std::move(response.Body);
}

Result<PluginDownloadOptions> Manager::GetPluginDownloadOptions(const Context& ctx, std::string_view pluginID,
                                                                std::string_view version,
                                                                const CompatOpts& options) const {
  TRY(CheckInstallableID(pluginID));
  const std::string id = url::PathEscape(pluginID);
  logger.Debug(text::Format("Fetching metadata for plugin \"%s\" from repo %s", pluginID,
                            setting::RedactedValue("url", baseURL)));
  const url::URL address = TRY(TRY(setting::ParseURL(baseURL)).JoinPath("repo/" + id));
  const http::DetachedScope detached(ctx);
  const std::unique_ptr<io::Reader> body = TRY(Get(detached, MetadataTimeout, address.String(), options));
  const std::string document = TRY(io::ReadAll(*body, MaxMetadataSize));
  const Result<Plugin> metadata = json::Unmarshal<Plugin>(document);
  if (!metadata) {
    logger.Error("Failed to unmarshal plugin repo response error", "err", metadata.Err());
    return metadata.Err();
  }
  const Version& chosen = *TRY(SelectVersion(*metadata, version, options, logger));
  return PluginDownloadOptions{
      .PluginZipURL = text::Format("%s/%s/versions/%s/download", baseURL, id, url::PathEscape(chosen.Version)),
      .Version = chosen.Version,
      .Checksum = chosen.BuildFor(options)->SHA256};
}

Result<zip::Archive> Manager::GetPluginArchive(const Context& ctx, std::string_view pluginID, std::string_view version,
                                               const CompatOpts& options) const {
  const PluginDownloadOptions chosen = TRY(GetPluginDownloadOptions(ctx, pluginID, version, options));
  return GetPluginArchiveByURL(ctx, chosen.PluginZipURL, chosen.Checksum, options);
}

Result<zip::Archive> Manager::GetPluginArchiveByURL(const Context& ctx, const std::string& pluginZipURL,
                                                    std::string_view checksum, const CompatOpts& options) const {
  os::File file = TRY_OR(os::File::CreateAnonymous(), errors::Format("failed to create temporary file: %w", error));
  TRY_OR(Download(ctx, pluginZipURL, checksum, options, file),
         errors::Format("failed to download plugin archive: %w", error));
  return zip::Archive::Open(file);
}

Result<> Manager::Download(const Context& ctx, const std::string& address, std::string_view checksum,
                           const CompatOpts& options, os::File& target) const {
  logger.Debug(text::Concat("Installing plugin from ", setting::RedactedValue("url", address)));
  const auto request = [&](const Context& receiving) { return Get(receiving, NoTimeout, address, options); };
  const auto reportDelay = [&](std::string_view message) { logger.Warn(message); };
  const Result<> received = ReceiveArchive(ctx, address, request, checksum, target, clock, reportDelay);
  return received.Is(ErrChecksum) ? errors::Format("%w - please contact administrator", received.Err()) : received;
}

}  // namespace lumeris::plugins::repo
