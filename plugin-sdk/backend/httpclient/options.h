#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/http/client.h"
#include "base/http/transport.h"

/// The HTTP clients with which data source back ends reach outside servers.
namespace lumeris::backend::httpclient {

/// Zero is no limit, unless a member says otherwise.
struct TimeoutOptions {
  /// For the whole request at a client, and for the wait for the response's head at a transport.
  Duration Timeout{};
  Duration DialTimeout{};
  /// The period of TCP keep-alive probes. Zero is the usual one, a negative one switches them off.
  Duration KeepAlive{};
  Duration TLSHandshakeTimeout{};
  /// Zero sends the body at once.
  Duration ExpectContinueTimeout{};
  int64_t MaxConnsPerHost = 0;
  int64_t MaxIdleConns = 0;
  /// Zero means 2.
  int64_t MaxIdleConnsPerHost = 0;
  Duration IdleConnTimeout{};

  bool operator==(const TimeoutOptions&) const = default;
};

/// For all clients without timeouts of their own. It has no lock: the server sets it once, before any client is built.
inline constinit TimeoutOptions DefaultTimeoutOptions{
    .Timeout = 30s,
    .DialTimeout = 10s,
    .KeepAlive = 30s,
    .TLSHandshakeTimeout = 10s,
    .ExpectContinueTimeout = 1s,
    .MaxConnsPerHost = 0,
    .MaxIdleConns = 100,
    .MaxIdleConnsPerHost = 100,
    .IdleConnTimeout = 90s,
};

struct BasicAuthOptions {
  std::string User;
  std::string Password;
};

struct TLSOptions {
  /// PEM. When given, the only roots that are trusted.
  std::string CACertificate;
  /// PEM, like the key. Used only when certificate and key are given.
  std::string ClientCertificate;
  std::string ClientKey;
  bool InsecureSkipVerify = false;
  /// The name that the server must prove, in place of the URL's host.
  std::string ServerName;
  /// As on the wire, 0x0301 (TLS 1.0) to 0x0304 (TLS 1.3); 0 is not set.
  uint16_t MinVersion = 0;
  uint16_t MaxVersion = 0;
};

/// Carried for a signing middleware; see plugin-sdk/aws/sigv4.
struct SigV4Config {
  std::string AuthType;
  std::string Profile;
  std::string Service;
  std::string AccessKey;
  std::string SecretKey;
  std::string AssumeRoleARN;
  std::string ExternalID;
  std::string Region;
};

struct Options;

/// Runs once for each chain that is built. It returns `next` itself when it has nothing to do for these options, else
/// a round tripper that does its work on each request and calls `next`. The options last only for the call.
using MiddlewareFunc = std::function<http::Sender(const Options& options, http::Sender next)>;

struct Middleware {
  std::string Name;
  MiddlewareFunc CreateMiddleware;
};

using ConfigureMiddlewareFunc = std::function<std::vector<Middleware>(const Options&, std::vector<Middleware>)>;
using ConfigureClientFunc = std::function<void(const Options&, http::Client&)>;
using ConfigureTransportFunc = std::function<void(const Options&, http::TransportOptions&)>;
using ConfigureTLSConfigFunc = std::function<void(const Options&, net::TLSConfig&)>;

/// All that describes one client. Everything is optional.
struct Options {
  /// Absent: `DefaultTimeoutOptions`.
  std::optional<TimeoutOptions> Timeouts;
  std::optional<BasicAuthOptions> BasicAuth;
  std::optional<TLSOptions> TLS;
  std::optional<SigV4Config> SigV4;
  /// Set on every request.
  std::map<std::string, std::string> Headers;

  /// These two are free for middlewares to read.
  std::map<std::string, std::any> CustomOptions;
  std::map<std::string, std::string> Labels;

  /// The chain, outermost first. Absent: `DefaultMiddlewares`; empty: none at all.
  std::optional<std::vector<Middleware>> Middlewares;

  /// May replace the list just before the chain is built.
  ConfigureMiddlewareFunc ConfigureMiddleware;
  /// These may change what the options above have given.
  ConfigureClientFunc ConfigureClient;
  ConfigureTransportFunc ConfigureTransport;
  ConfigureTLSConfigFunc ConfigureTLSConfig;
};

}  // namespace lumeris::backend::httpclient
