#include "pkg/plugins/repo/repo.h"

#include <algorithm>
#include <map>
#include <optional>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/http/transport.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/setting/redaction.h"

namespace lumeris::plugins::repo {
namespace {

constexpr Duration MetadataTimeout = 10s;
constexpr Duration NoTimeout{};
/// Without an end to silence, a download could hold up all later installations and the server's own end.
constexpr Duration LongestSilence = 60s;
constexpr size_t MaxMetadataSize = size_t{64} << 20;
constexpr size_t MaxRefusalSize = size_t{1} << 20;

/// The name of a platform's build: "linux-amd64".
std::string OSAndArch(const CompatOpts& options) {
  return text::Concat(text::ToLower(options.OS), "-", options.Arch);
}

std::string SystemInfo(const CompatOpts& options) {
  return text::Format("Lumeris v%s %s", options.ZephrinVersion, OSAndArch(options));
}

struct ArchMeta {
  std::string SHA256;
};
RECORD(ArchMeta);
DESCRIBE(ArchMeta, FIELD(SHA256, .json = "sha256"));

struct Version {
  std::string Version;
  std::optional<std::map<std::string, ArchMeta>> Arch;  ///< By platform, or "any". Absent: one build for all.

  /// The build for this system: null when there is none, and a build without a checksum when there is but one.
  const ArchMeta* BuildFor(const CompatOpts& options) const {
    static const ArchMeta only;
    if (!Arch) {
      return &only;
    }
    for (const std::string& platform : {OSAndArch(options), std::string("any")}) {
      if (const auto found = Arch->find(platform); found != Arch->end()) {
        return &found->second;
      }
    }
    return nullptr;
  }
};
RECORD(Version);
DESCRIBE(Version, FIELD(Version, .json = "version"), FIELD(Arch, .json = "arch"));

struct Plugin {
  std::string ID;
  std::vector<repo::Version> Versions;  ///< The latest first.
};
RECORD(Plugin);
DESCRIBE(Plugin, FIELD(ID, .json = "id"), FIELD(Versions, .json = "versions"));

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
  const auto latest =
      std::ranges::find_if(plugin.Versions, [&](const Version& each) { return each.BuildFor(options) != nullptr; });
  if (latest == plugin.Versions.end()) {
    return unsupported;
  }
  if (version.empty()) {
    return &*latest;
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
  Response4xxError refusal{.StatusCode = response.StatusCode};
  std::string body = io::ReadAll(*response.Body, MaxRefusalSize).Or("");
  if (!body.empty()) {
    const auto members = json::Unmarshal<std::map<std::string, std::string>>(body).Or({});
    const auto message = members.find("message");
    refusal.Message = message != members.end() && !message->second.empty() ? message->second : std::move(body);
    refusal.SystemInfo = SystemInfo(options);
  }
  return refusal;
}

/// Passes on what it is given, and keeps its digest. Each piece puts off the end of patience.
class HashingWriter final : public io::Writer {
 public:
  HashingWriter(io::Writer& target, tasks::Timer& patience) : target(target), patience(patience) {}

  Result<> Write(std::string_view data) override {
    patience.Set(LongestSilence);
    hasher.Update(data);
    return target.Write(data);
  }

  std::string Digest() const { return crypto::HexEncode(hasher.Sum()); }

 private:
  io::Writer& target;
  tasks::Timer& patience;
  crypto::Hasher hasher{crypto::Algorithm::Sha256};
};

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
  const url::URL address = TRY(TRY(url::Parse(baseURL)).JoinPath("repo/" + id));
  const std::unique_ptr<io::Reader> body = TRY(Get(ctx.Detached(), MetadataTimeout, address.String(), options));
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
  if (os::Stat(address)) {
    os::File source = TRY_OR(os::File::Open(address), errors::Format("Failed to read plugin archive: %w", error));
    TRY_OR(io::Copy(target, source), errors::Format("Failed to copy plugin archive: %w", error));
    return {};
  }
  // What was begun for a caller who has left is still wanted.
  const CancelScope receiving = ctx.Detached().WithCancel();
  tasks::Timer patience(clock, [&] { receiving.Cancel(errors::New("the repository has stopped sending")); });
  patience.Set(LongestSilence);
  const auto reason = [&](const Error& error) { return receiving.IsDone() ? receiving.Reason().Err() : error; };
  const std::unique_ptr<io::Reader> body = TRY_OR(Get(receiving, NoTimeout, address, options), reason(error));
  HashingWriter hashing(target, patience);
  TRY_OR(io::Copy(hashing, *body), errors::Format("failed to compute SHA256 checksum: %w", reason(error)));
  if (!checksum.empty() && hashing.Digest() != checksum) {
    return errors::New("expected SHA256 checksum does not match the downloaded archive - please contact administrator");
  }
  return {};
}

}  // namespace lumeris::plugins::repo
