/*
 * Declares the settings for TLS, authentication, proxies and request signing that the integrations
 * build on. They are plain values that can be copied freely, and optional members tell a section
 * that was not given from one with empty fields.
 */
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "alertmanager/config/values.h"

/// How integrations reach their services.
namespace lumeris::alertmanager::config {

struct TLSConfig {
  std::string CAFile;
  std::string CertFile;
  std::string KeyFile;
  std::string ServerName;
  bool InsecureSkipVerify = false;
  std::string MinVersion;
};
RECORD(TLSConfig);

struct BasicAuth {
  std::string Username;
  Secret Password;
  std::string PasswordFile;
};
RECORD(BasicAuth);

struct Authorization {
  std::string Type;
  Secret Credentials;
  std::string CredentialsFile;
};
RECORD(Authorization);

struct OAuth2 {
  std::string ClientID;
  Secret ClientSecret;
  std::string ClientSecretFile;
  std::vector<std::string> Scopes;
  std::string TokenURL;
  std::map<std::string, std::string> EndpointParams;
  // The type is written with its namespace because the member takes over the name TLSConfig inside
  // this struct.
  std::optional<config::TLSConfig> TLSConfig;
  std::string ProxyURL;
};
RECORD(OAuth2);

struct HTTPClientConfig {
  std::optional<config::BasicAuth> BasicAuth;
  std::optional<config::Authorization> Authorization;
  std::optional<config::OAuth2> OAuth2;
  Secret BearerToken;
  std::string BearerTokenFile;
  std::string ProxyURL;
  std::optional<config::TLSConfig> TLSConfig;
  // True unless the document says otherwise, so both flags have to be written out even when false.
  bool FollowRedirects = true;
  bool EnableHTTP2 = true;
};
RECORD(HTTPClientConfig);

/// The keys with which requests to a cloud are signed.
struct SigV4Config {
  std::string Region;
  std::string AccessKey;
  Secret SecretKey;
  std::string Profile;
  std::string RoleARN;

  // Fails if just one of AccessKey and SecretKey is given.
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(SigV4Config);

}  // namespace lumeris::alertmanager::config
