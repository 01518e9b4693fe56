// Where the server can be reached, and how it reaches others.

#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/log/config.h"
#include "pkg/setting/origins.h"
#include "pkg/setting/readers.h"
#include "pkg/setting/redaction.h"

namespace lumeris::setting {
namespace {

std::string WithFinalSlash(std::string address) {
  if (!address.ends_with('/')) {
    address += '/';
  }
  return address;
}

// A failed parse ends the process here instead of travelling back as an error. The dereference at
// the end relies on that exit not returning. The address passes through `RedactedValue` before it
// is logged.
url::URL ParseOrExit(const Cfg& cfg, const std::string& address, std::string_view complaint) {
  Result<url::URL> parsed = ParseURL(address);
  if (!parsed) {
    cfg.Logger.Report(complaint, "url", RedactedValue("url", address), "error", parsed.Err());
    log::ExitWithFailure();
  }
  return *std::move(parsed);
}

// The comparison is exact, so `HTTPS` in capitals falls back to "http". For "http" the loop
// matches nothing and `cfg.Protocol` keeps the value it had before.
void ReadProtocol(Cfg& cfg, const ini::Section& section) {
  const std::string name = section.Key("protocol").In("http", {"http", "https", "h2", "socket"});
  for (const Scheme scheme : {Scheme::HTTPS, Scheme::HTTP2, Scheme::Socket}) {
    if (name == String(scheme)) {
      cfg.Protocol = scheme;
    }
  }
  // The certificate keys are looked at only for these two schemes. With `protocol=socket` a
  // `cert_key` in the file leaves `KeyFile` untouched.
  if (cfg.Protocol == Scheme::HTTPS || cfg.Protocol == Scheme::HTTP2) {
    cfg.CertFile = section.Key("cert_file").String();
    cfg.KeyFile = section.Key("cert_key").String();
  }
  if (cfg.Protocol == Scheme::Socket) {
    cfg.SocketPath = section.Key("socket").String();
  }
}

}  // namespace

// A bad `root_url` ends the process, while a bad `cdn_url` is returned as an error.
// `ReadRenderingSettings` falls back to the `AppURL` stored here, so it has to run later.
Result<> ReadServerSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("server");
  ReadProtocol(cfg, section);
  cfg.Domain = section.Key("domain").MustString("localhost");
  cfg.HTTPAddr = section.Key("http_addr").MustString("0.0.0.0");
  cfg.HTTPPort = section.Key("http_port").MustWord("3000");

  // After the keys above, so that a root_url that refers to them sees their defaults.
  cfg.AppURL = WithFinalSlash(section.Key("root_url").MustString("http://localhost:3000/"));
  cfg.AppSubURL = text::TrimSuffix(ParseOrExit(cfg, cfg.AppURL, "Invalid root_url.").Path, "/");
  cfg.ServeFromSubPath = section.Key("serve_from_sub_path").MustBool(false);
  cfg.RouterLogging = section.Key("router_logging").MustBool(false);
  cfg.EnableGzip = section.Key("enable_gzip").MustBool(false);
  cfg.EnforceDomain = section.Key("enforce_domain").MustBool(false);
  cfg.ReadTimeout = section.Key("read_timeout").MustDuration(0s);

  cfg.StaticRootPath = ReadPath(cfg, "server", "static_root_path");
  // A missing build directory is logged and loading goes on.
  if (!os::Stat(path::Join(cfg.StaticRootPath, "build"))) {
    cfg.Logger.Error("Failed to detect generated javascript files in public/build");
  }
  // An empty `cdn_url` leaves `CDNRootURL` as it was. A failed parse is wrapped so that the
  // message names the section and the key.
  if (const std::string cdn = section.Key("cdn_url").String(); !cdn.empty()) {
    cfg.CDNRootURL = TRY_OR(ParseURL(cdn), section.Key("cdn_url").WrapError(error));
  }
  return {};
}

void ReadDataProxySettings(Cfg& cfg) {
  constexpr int64_t UsualRowLimit = 1'000'000;
  const ini::Section section = cfg.Raw.Section("dataproxy");
  cfg.SendUserHeader = section.Key("send_user_header").MustBool(false);
  cfg.DataProxyLogging = section.Key("logging").MustBool(false);
  cfg.DataProxyTimeout = section.Key("timeout").MustInt(10);
  cfg.DataProxyDialTimeout = section.Key("dialTimeout").MustInt(30);
  cfg.DataProxyKeepAlive = section.Key("keep_alive_seconds").MustInt(30);
  cfg.DataProxyTLSHandshakeTimeout = section.Key("tls_handshake_timeout_seconds").MustInt(10);
  cfg.DataProxyExpectContinueTimeout = section.Key("expect_continue_timeout_seconds").MustInt(1);
  cfg.DataProxyMaxConnsPerHost = section.Key("max_conns_per_host").MustInt(0);
  cfg.DataProxyMaxIdleConns = section.Key("max_idle_connections").MustInt();
  cfg.DataProxyIdleConnTimeout = section.Key("idle_conn_timeout_seconds").MustInt(90);
  cfg.ResponseLimit = section.Key("response_limit").MustInt(0);
  cfg.DataProxyRowLimit = section.Key("row_limit").MustInt(UsualRowLimit);
  // A negative number is readable, so the default passed to `MustInt` does not replace it. This
  // check does: -5 becomes 1000000, and so does 0.
  if (cfg.DataProxyRowLimit <= 0) {
    cfg.DataProxyRowLimit = UsualRowLimit;
  }
}

// Needs `DataPath` from `ReadPaths` and `AppURL` from `ReadServerSettings`. With `data=/d` the
// images go to `/d/png`.
void ReadRenderingSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("rendering");
  cfg.RendererUrl = section.Key("server_url").String();
  cfg.RendererAuthToken = section.Key("renderer_token").String();
  cfg.RendererConcurrentRequestLimit = section.Key("concurrent_render_request_limit").MustInt(30);
  cfg.ImagesDir = path::Join(cfg.DataPath, "png");
  cfg.CSVsDir = path::Join(cfg.DataPath, "csv");

  const std::string callback = section.Key("callback_url").String();
  // `AppURL` already ends in a slash, so only a callback from the file needs one added.
  cfg.RendererCallbackUrl = callback.empty() ? cfg.AppURL : WithFinalSlash(callback);
  // The parsed URL is dropped. The call is there to stop the process when the address can't be
  // parsed.
  ParseOrExit(cfg, cfg.RendererCallbackUrl, "Invalid callback_url.");
}

Result<> ReadLiveSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("live");
  cfg.LiveMaxConnections = section.Key("max_connections").MustInt(100);
  // -1 is the lowest number accepted; -2 is refused.
  if (cfg.LiveMaxConnections < -1) {
    return errors::Format("unexpected value %d for [live] max_connections", cfg.LiveMaxConnections);
  }
  cfg.LiveHAEngine = section.Key("ha_engine").MustWord();
  // The engine's name is compared exactly, so `Redis` is refused. An empty name passes.
  if (!cfg.LiveHAEngine.empty() && cfg.LiveHAEngine != "redis") {
    return errors::Format("unsupported live HA engine type: %s", cfg.LiveHAEngine);
  }
  cfg.LiveHAEngineAddress = section.Key("ha_engine_address").MustString("127.0.0.1:6379");
  if (!cfg.LiveHAEngine.empty() && cfg.LiveHAEngineAddress.contains("://")) {
    // Otherwise the failure to connect would quote it, with its password.
    return section.Key("ha_engine_address").WrapError(errors::New("expected a host and a port, found a URL"));
  }
  cfg.LiveAllowedOrigins = SplitAtCommasDroppingEmpty(section.Key("allowed_origins").String());
  // The compiled patterns are thrown away: this only refuses a malformed one, such as `[b`, while
  // the settings load.
  TRY_OR(GetAllowedOriginGlobs(cfg.LiveAllowedOrigins), section.Key("allowed_origins").WrapError(error));
  return {};
}

}  // namespace lumeris::setting
