#include "pkg/middleware/headers.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "pkg/models/req_context.h"
#include "pkg/setting/cfg.h"

namespace lumeris::middleware {
namespace {

constexpr size_t NonceBytes = 16;

constexpr std::string_view Relayed = "/api/datasources/proxy/";

/// Handlers under these paths say how long their answers may be cached. Their errors say nothing.
constexpr std::string_view CachedByTheirOwnRules[] = {
    "/api/snapshots/",
    "/avatar/",
    "/public/plugins/",
};

void AddNoCacheHeaders(http::Header& header) {
  header.Set("Cache-Control", "no-cache");
  header.Set("Pragma", "no-cache");
  header.Set("Expires", "-1");
}

void AddSecurityHeaders(http::Header& header, const setting::Cfg& cfg) {
  if (!cfg.AllowEmbedding) {
    header.Set("X-Frame-Options", "deny");
  }
  if (cfg.StrictTransportSecurity) {
    header.Set("Strict-Transport-Security",
               text::Format("max-age=%d%s%s", cfg.StrictTransportSecurityMaxAge,
                            cfg.StrictTransportSecurityPreload ? "; preload" : "",
                            cfg.StrictTransportSecuritySubDomains ? "; includeSubDomains" : ""));
  }
  if (cfg.ContentTypeProtectionHeader) {
    header.Set("X-Content-Type-Options", "nosniff");
  }
  if (cfg.XSSProtectionHeader) {
    header.Set("X-XSS-Protection", "1; mode=block");
  }
}

class ContentSecurityPolicy {
 public:
  ContentSecurityPolicy(const setting::Cfg& cfg, log::Logger logger)
      : logger(std::move(logger)),
        cfgAddress(text::Format("0x%x", reinterpret_cast<uintptr_t>(&cfg))),
        policy(text::ReplaceAll(cfg.CSPTemplate, "$ROOT_PATH",
                                regex::Regex::MustCompile(R"(^\w+:(//)?)").ReplaceAllLiteral(cfg.AppURL, ""))) {}

  void operator()(models::ReqContext& context) const {
    logger.Debug("Adding CSP header to response", "cfg", cfgAddress);
    if (policy.empty()) {
      logger.Debug("CSP template not configured, so returning 500");
      context.JsonApiErr(http::StatusInternalServerError, "CSP template has to be configured");
      return;
    }
    std::string nonce = crypto::Base64Encode(crypto::RandomBytes(NonceBytes), crypto::Base64::StandardUnpadded);
    context.Resp().Header().Set("Content-Security-Policy",
                                text::ReplaceAll(policy, "$NONCE", text::Concat("'nonce-", nonce, "'")));
    logger.Debug("Successfully generated CSP nonce", "nonce", nonce);
    context.RequestNonce = std::move(nonce);
  }

 private:
  log::Logger logger;
  std::string cfgAddress;
  std::string policy;  ///< The template with all but the nonce filled in.
};

}  // namespace

web::Handler AddDefaultResponseHeaders(const setting::Cfg& cfg) {
  return [&cfg](web::Context& context) {
    const auto isUnder = [&path = context.Req().URL.Path](std::string_view prefix) { return path.starts_with(prefix); };
    const bool relayed = isUnder(Relayed);
    const bool mayHaveOwnRules = std::ranges::any_of(CachedByTheirOwnRules, isUnder);
    context.Resp().Before([&cfg, relayed, mayHaveOwnRules](web::ResponseWriter& writer) {
      if (writer.Written()) {
        return;
      }
      if (!relayed && !(mayHaveOwnRules && writer.Header().Has("Cache-Control"))) {
        AddNoCacheHeaders(writer.Header());
      }
      AddSecurityHeaders(writer.Header(), cfg);
    });
  };
}

web::Middleware AddCSPHeader(const setting::Cfg& cfg, log::Logger logger) {
  if (!cfg.CSPEnabled) {
    return [](http::Handler next) { return next; };
  }
  return [link = web::Handler(ContentSecurityPolicy(cfg, std::move(logger)))](http::Handler next) {
    return link.Then(std::move(next));
  };
}

void HandleNoCacheHeader(models::ReqContext& context) {
  context.SkipCache = context.Req().Header.Get("X-Zephrin-NoCache") == "true";
}

}  // namespace lumeris::middleware
