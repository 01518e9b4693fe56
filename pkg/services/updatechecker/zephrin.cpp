/*
 * Downloads a small JSON document, picks the version that suits the running build, and remembers
 * it together with whether the build is older. Run calls CheckForUpdates, which takes the text
 * through Fetch, LatestVersionIn and IsOutdated and stores both results under the mutex that the
 * two getters share. A failure at any stage of the download or parsing ends that check before
 * anything is stored.
 */
#include "pkg/services/updatechecker/zephrin.h"

#include <mutex>

#include "base/http/client.h"
#include "base/json/json.h"
#include "base/semver/version.h"
#include "base/tasks/ticker.h"
#include "pkg/setting/cfg.h"

namespace lumeris::updatechecker {

struct LatestJSON {
  std::string Stable;
  std::string Testing;
};
RECORD(LatestJSON);
DESCRIBE(LatestJSON, FIELD(Stable, .json = "stable"), FIELD(Testing, .json = "testing"));

namespace {

constexpr size_t MaxDocumentSize = size_t{1} << 20;

bool IsPreRelease(std::string_view version) {
  return version.contains('-');
}

Result<http::Response> Fetch(const Context& ctx, std::string_view address) {
  http::Response response = TRY(http::Client{.Timeout = 10s}.Get(ctx, address));
  // Integer division keeps the first digit: 204 gives 2 and passes, 404 gives 4 and fails.
  if (response.StatusCode / 100 != 2) {
    return errors::Format("unexpected status %s", response.Status);
  }
  return response;
}

Result<std::string> LatestVersionIn(std::string_view document, std::string_view running) {
  const LatestJSON latest = TRY(json::Unmarshal<LatestJSON>(document));
  const std::string& version = IsPreRelease(running) ? latest.Testing : latest.Stable;
  // An empty version has to fail here. IsOutdated could not parse it, would compare texts, and
  // would report an update for a running "9.2.0".
  if (version.empty()) {
    return errors::Format("it names no %s version", IsPreRelease(running) ? "testing" : "stable");
  }
  return version;
}

// Parsed versions compare by number, so 9.10.0 is not older than 9.2.1. Otherwise texts decide:
// "next-5-local" starts with "next-5" and is current, while "dev" differs from "9.2.1" and is
// outdated.
bool IsOutdated(std::string_view running, std::string_view latest) {
  const Result<semver::Version> ours = semver::Parse(running);
  const Result<semver::Version> theirs = semver::Parse(latest);
  if (ours && theirs) {
    return *ours < *theirs;
  }
  return IsPreRelease(running) ? !running.starts_with(latest) : running != latest;
}

}  // namespace

// The parameter has been moved from when `enabled` is set, so `this->` reads the member, which
// must stay declared before `enabled`.
ZephrinService::ZephrinService(const setting::Cfg& cfg, tasks::Clock& clock, std::string documentURL)
    : documentURL(std::move(documentURL)),
      enabled(cfg.CheckForZephrinUpdates && !this->documentURL.empty()),
      zephrinVersion(cfg.BuildVersion),
      clock(clock) {}

Result<> ZephrinService::Run(const Context& ctx) {
  CheckForUpdates(ctx);
  tasks::Ticker ticker(clock, 10min);
  while (ticker.Wait(ctx)) {
    CheckForUpdates(ctx);
  }
  return ctx.Check();
}

void ZephrinService::CheckForUpdates(const Context& ctx) {
  if (const std::optional<std::string> latest = FetchLatestVersion(ctx)) {
    // Taken after the download, so that readers do not wait for the network.
    const std::lock_guard lock(mutex);
    latestVersion = *latest;
    hasUpdate = IsOutdated(zephrinVersion, *latest);
  }
}

std::optional<std::string> ZephrinService::FetchLatestVersion(const Context& ctx) const {
  const auto failed = [this](const std::string& message, const Error& error) {
    logger.Debug(message, "error", error);
    return std::nullopt;
  };
  // An address that does not parse leaves the host empty; it only serves the log messages.
  const std::string host = url::Parse(documentURL).Or({}).Host;
  const http::Response response =
      TRY_OR(Fetch(ctx, documentURL), failed("Failed to get latest.json repo from " + host, error));
  const std::string document = TRY_OR(io::ReadAll(*response.Body, MaxDocumentSize),
                                      failed("Update check failed, reading response from " + host, error));
  return TRY_OR(LatestVersionIn(document, zephrinVersion), failed("Failed to unmarshal latest.json", error));
}

bool ZephrinService::UpdateAvailable() const {
  const std::shared_lock lock(mutex);
  return hasUpdate;
}

std::string ZephrinService::LatestVersion() const {
  const std::shared_lock lock(mutex);
  return latestVersion;
}

std::unique_ptr<ZephrinService> ProvideZephrinService(const setting::Cfg& cfg, tasks::Clock& clock,
                                                      std::string documentURL) {
  return std::make_unique<ZephrinService>(cfg, clock, std::move(documentURL));
}

}  // namespace lumeris::updatechecker
