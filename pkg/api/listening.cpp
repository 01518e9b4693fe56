/*
 * Turns the server settings into a listening socket and, for HTTPS and HTTP2, a TLS configuration
 * with the certificate loaded. The two public functions don't call each other, and the listener
 * comes back without TLS, so applying the configuration is up to the caller. Failures are returned
 * as errors that name the setting, path or address concerned.
 */
#include "pkg/api/listening.h"

#include "base/net/listener.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

// Offers HTTP/1.1 alone, so clients can't negotiate h2 here. The CBC and plain RSA suites must not
// move to HTTP2Config, because the HTTP/2 standard lets a peer refuse them.
net::TLSConfig HTTPSConfig() {
  return {.CipherSuites =
              {
                  "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256",
                  "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256",
                  "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384",
                  "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384",
                  "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA",
                  "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA",
                  "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA",
                  "TLS_RSA_WITH_AES_128_GCM_SHA256",
                  "TLS_RSA_WITH_AES_256_GCM_SHA384",
                  "TLS_RSA_WITH_AES_128_CBC_SHA",
                  "TLS_RSA_WITH_AES_256_CBC_SHA",
              },
          .NextProtos = {"http/1.1"}};
}

// Prefers h2 and falls back to HTTP/1.1. The first three suites are those of TLS 1.3.
// TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256 has to stay, as HTTP/2 requires it over TLS 1.2.
net::TLSConfig HTTP2Config() {
  return {.CipherSuites =
              {
                  "TLS_CHACHA20_POLY1305_SHA256",
                  "TLS_AES_128_GCM_SHA256",
                  "TLS_AES_256_GCM_SHA384",
                  "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256",
                  "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256",
                  "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384",
                  "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384",
                  "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256",
                  "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256",
              },
          .NextProtos = {"h2", "http/1.1"}};
}

// Checks both settings before touching the disk, so the first message names what is missing. The
// protocol serves the messages only.
Result<net::KeyPair> LoadCertificate(const setting::Cfg& cfg, std::string_view protocol) {
  if (cfg.CertFile.empty()) {
    return errors::Format("cert_file cannot be empty when using %s", protocol);
  }
  if (cfg.KeyFile.empty()) {
    return errors::Format("cert_key cannot be empty when using %s", protocol);
  }
  // Catches only a missing file; one that exists but can't be read or parsed is left to
  // KeyPair::FromFiles.
  if (os::Stat(cfg.CertFile).Is(os::ErrNotExist)) {
    return errors::Format("cannot find SSL cert_file at %q", cfg.CertFile);
  }
  if (os::Stat(cfg.KeyFile).Is(os::ErrNotExist)) {
    return errors::Format("cannot find SSL key_file at %q", cfg.KeyFile);
  }
  return net::KeyPair::FromFiles(cfg.CertFile, cfg.KeyFile);
}

}  // namespace

// An empty optional means that the protocol has no TLS, while a certificate that can't be loaded
// is an error, so the two can't be confused.
Result<std::optional<net::TLSConfig>> ConfigureTLS(const setting::Cfg& cfg) {
  const bool http2 = cfg.Protocol == setting::Scheme::HTTP2;
  if (!http2 && cfg.Protocol != setting::Scheme::HTTPS) {
    return std::nullopt;
  }
  net::TLSConfig config = http2 ? HTTP2Config() : HTTPSConfig();
  config.Certificate = TRY(LoadCertificate(cfg, http2 ? "HTTP2" : "HTTPS"));
  return config;
}

Result<std::unique_ptr<net::Listener>> OpenListener(const Context& ctx, const setting::Cfg& cfg) {
  if (cfg.Protocol == setting::Scheme::Socket) {
    auto listener = TRY_OR(net::Listen(ctx, net::Network::Unix, cfg.SocketPath),
                           errors::Format("failed to open listener for socket %s: %w", cfg.SocketPath, error));
    // Must follow Listen, which creates the file. Mode 0660 lets the owner and the group connect
    // and nobody else.
    TRY_OR(os::ChangePermissions(cfg.SocketPath, 0660),
           errors::Format("failed to change socket permissions: %w", error));
    return listener;
  }
  // JoinHostPort puts brackets round an IPv6 address itself, so those in the setting come off
  // first: "[::1]" with port 3000 becomes "::1" and then "[::1]:3000", not "[[::1]]:3000".
  const std::string address =
      net::JoinHostPort(text::TrimSuffix(text::TrimPrefix(cfg.HTTPAddr, "["), "]"), cfg.HTTPPort);
  return TRY_OR(net::Listen(ctx, net::Network::TCP, address),
                errors::Format("failed to open listener on address %s: %w", address, error));
}

}  // namespace lumeris::api
