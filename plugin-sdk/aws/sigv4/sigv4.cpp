/*
 * Wraps a sender so that each request is signed on its way. The round tripper finds its source of
 * credentials in a cache shared by the process, asks it for credentials, signs the request without
 * the caller's header fields, and puts those back before passing it on. Sources are made at the
 * first request, not in `New`, so the operator's settings are checked then. The round tripper's
 * own members are constant; the cache is guarded by a mutex.
 */
#include "plugin-sdk/aws/sigv4/sigv4.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "base/crypto/hash.h"
#include "base/http/proxy/inspect.h"
#include "base/http/transport.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "plugin-sdk/aws/awsds/auth_settings.h"
#include "plugin-sdk/aws/sigv4/credentials.h"
#include "plugin-sdk/backend/log/log.h"

namespace lumeris::sigv4 {
namespace {

constexpr std::string_view Mask = "********";

/// How long before their end credentials are renewed, so that none expire on their way to the service.
constexpr Duration RenewalMargin = 1min;
// Credentials that end at 12:00 are due from 11:45 on. The sessions that `AssumeRole` asks for
// last 900 s, just these 15 minutes, so with this margin they would be due at once; the shorter
// one leaves them 14.
constexpr Duration InstanceRenewalMargin = 15min;

// Must cover every field of `Config`: configurations that differ in a field left out would share
// credentials. Quoting keeps neighbours apart, since "a b" with "c" and "a" with "b c" would
// otherwise read the same. Hashing keeps the secret keys out of the cache's map.
std::string Fingerprint(const Config& config) {
  return crypto::Sha256Hex(text::Format("%q %q %q %q %q %q %q %q %q", config.AuthType, config.Profile, config.Service,
                                        config.AccessKey, config.SecretKey, config.SessionToken, config.AssumeRoleARN,
                                        config.ExternalID, config.Region));
}

// Compares the type's own name, not the configured text, so "arn" is looked up as "default". It
// runs when a source is made; later changes to the environment don't affect configurations already
// in the cache.
Result<> CheckAllowed(awsds::AuthType type, const Config& config) {
  const awsds::AuthSettings settings = awsds::ReadAuthSettingsFromEnvironmentVariables();
  if (std::ranges::count(settings.AllowedAuthProviders, String(type)) == 0) {
    return errors::Format("attempting to use an auth type for SigV4 that is not allowed: %q", String(type));
  }
  if (!config.AssumeRoleARN.empty() && !settings.AssumeRoleEnabled) {
    return errors::New("attempting to use assume role (ARN) for SigV4 which is not enabled");
  }
  return {};
}

CredentialSource OwnCredentials(awsds::AuthType type, const Config& config, tasks::Clock& clock) {
  switch (type) {
    case awsds::AuthType::SharedCreds:
      return Cached(SharedFileCredentials(config.Profile), RenewalMargin, clock);
    case awsds::AuthType::Keys:
      // Fixed keys have no end known here, so there is nothing to renew and no cache around them.
      return StaticCredentials({config.AccessKey, config.SecretKey, config.SessionToken});
    case awsds::AuthType::EC2IAMRole:
      return Cached(InstanceRoleCredentials(), InstanceRenewalMargin, clock);
    case awsds::AuthType::Default:
      // Leaves the switch for the return below, which also serves a value that no case names.
      break;
  }
  return Cached(DefaultCredentials(config.Region), RenewalMargin, clock);
}

// Nothing is built before the operator's settings have been checked. With a role there are two
// cached layers: the source of the own credentials moves into that of the role, and each is
// renewed by its own margin.
Result<CredentialSource> NewSource(const Config& config) {
  const awsds::AuthType type = TRY(awsds::ToAuthType(config.AuthType));
  TRY(CheckAllowed(type, config));
  tasks::Clock& clock = tasks::Clock::System();
  CredentialSource own = OwnCredentials(type, config, clock);
  if (config.AssumeRoleARN.empty()) {
    return own;
  }
  return Cached(AssumedRoleCredentials(std::move(own), config.AssumeRoleARN, config.Region), RenewalMargin, clock);
}

/// The process's sources of credentials, by the fingerprint of their configuration. None is ever removed.
class SourceCache {
 public:
  static SourceCache& Shared() {
    static SourceCache* const cache = new SourceCache;  // Never destroyed: tasks may sign while the process ends.
    return *cache;
  }

  // The pointer stays valid after the lock is released, because a map doesn't move its entries and
  // none is removed. Several tasks may therefore call one source at the same time.
  Result<const CredentialSource*> Get(const std::string& fingerprint, const Config& config) {
    const std::lock_guard lock(mutex);
    auto entry = sources.find(fingerprint);
    if (entry == sources.end()) {
      // A failure returns before anything is stored, so the next request tries again.
      CredentialSource source = TRY(NewSource(config));
      entry = sources.emplace(fingerprint, std::move(source)).first;
    }
    return &entry->second;
  }

 private:
  std::mutex mutex;
  std::map<std::string, CredentialSource> sources;
};

class SigningRoundTripper final : public http::RoundTripper {
 public:
  SigningRoundTripper(Config settings, http::Sender next, Opts opts)
      : config(std::move(settings)), fingerprint(Fingerprint(config)), next(std::move(next)), opts(std::move(opts)) {}

  Result<http::Response> RoundTrip(http::Request request) override {
    const CredentialSource* source = TRY(SourceCache::Shared().Get(fingerprint, config));
    const std::string body = TRY(http::PeekBody(request));
    LogRequest(request, body, "pre-signature");
    const Credentials credentials = TRY((*source)(request.Context));

    // Proxies on the way may change these fields, so they stay out of the signature.
    http::Header unsignedFields = std::exchange(request.Header, {});
    // With no host set, `Sign` takes the URL's, so a host that the caller had set is neither
    // signed nor sent.
    request.Host.clear();
    // Lists of index names: the services expect a plain comma on the wire, and its escape in the signature.
    if (request.URL.RawPath.contains("%2C")) {
      // Without the raw form the path is escaped anew from the decoded one: "/one%2Ctwo" is sent
      // as "/one,two" and signed as "/one%2Ctwo".
      request.URL.RawPath.clear();
    }
    const Scope scope{.Service = config.Service, .Region = config.Region, .At = tasks::Clock::System().Now()};
    LogSigning(TRY(Sign(request, body, credentials, scope)), credentials);
    // The signature's fields replace the caller's of the same name, "Authorization" among them;
    // the others go along untouched.
    unsignedFields.SetAll(request.Header);
    request.Header = std::move(unsignedFields);

    LogRequest(request, body, "post-signature");
    return next->RoundTrip(std::move(request));
  }

 private:
  const logging::Logger& Log() const { return opts.Log != nullptr ? *opts.Log : backend::Logger(); }

  // Masks a copy, since the request itself must go out with its real values. The check comes first
  // to spare quiet requests that copy.
  void LogRequest(const http::Request& request, std::string_view body, std::string_view stage) const {
    if (!opts.VerboseMode) {
      return;
    }
    http::Request masked = request;
    opts.SecretHeaders.MaskIn(masked.Header, Mask);
    Log().Debug("Request dump", "dump", http::DumpRequest(masked, body), "stage", stage);
  }

  // `Sign` covers "X-Amz-Security-Token", so the canonical request holds the session token in
  // plain text until it is replaced here.
  void LogSigning(const SignedTexts& texts, const Credentials& credentials) const {
    if (opts.VerboseMode) {
      const std::string report =
          text::Format("canonical request:\n%s\nstring to sign:\n%s", texts.CanonicalRequest, texts.StringToSign);
      Log().Debug("[AWS SigV4 log]", "args", text::ReplaceAll(report, credentials.SessionToken, Mask));
    }
  }

  // Must be declared before `fingerprint`, which is computed from it: members are initialised in
  // the order of declaration.
  const Config config;
  const std::string fingerprint;
  const http::Sender next;
  const Opts opts;
};

}  // namespace

// The parsed type is dropped, as `NewSource` parses it again. Parsing here makes an unknown name
// fail at setup and not at the first request.
Result<http::Sender> New(Config config, http::Sender next, Opts opts) {
  TRY(awsds::ToAuthType(config.AuthType));
  return std::make_shared<SigningRoundTripper>(std::move(config), next ? next : http::DefaultTransport(),
                                               std::move(opts));
}

}  // namespace lumeris::sigv4
