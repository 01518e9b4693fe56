/*
 * Ties the HTTP and signing settings to their keys in YAML and JSON, and checks signing keys when
 * they are read from YAML. Most keys are left out when empty, so a written document holds little
 * beyond what was set.
 */
#include "alertmanager/config/http.h"

#include "alertmanager/textform/keys.h"
#include "alertmanager/textform/reading.h"

namespace lumeris::alertmanager::config {

using textform::ReadOver;

DESCRIBE(TLSConfig, KEY_IF_SET(CAFile, "ca_file"), KEY_IF_SET(CertFile, "cert_file"), KEY_IF_SET(KeyFile, "key_file"),
         KEY_IF_SET(ServerName, "server_name"), KEY_IF_SET(InsecureSkipVerify, "insecure_skip_verify"),
         KEY_IF_SET(MinVersion, "min_version"));

DESCRIBE(BasicAuth, KEY_IF_SET(Username, "username"), KEY_IF_SET(Password, "password"),
         KEY_IF_SET(PasswordFile, "password_file"));

DESCRIBE(Authorization, KEY_IF_SET(Type, "type"), KEY_IF_SET(Credentials, "credentials"),
         KEY_IF_SET(CredentialsFile, "credentials_file"));

DESCRIBE(OAuth2, KEY_IF_SET(ClientID, "client_id"), KEY_IF_SET(ClientSecret, "client_secret"),
         KEY_IF_SET(ClientSecretFile, "client_secret_file"), KEY_IF_SET(Scopes, "scopes"),
         KEY_IF_SET(TokenURL, "token_url"), KEY_IF_SET(EndpointParams, "endpoint_params"),
         KEY_IF_SET(TLSConfig, "tls_config"), KEY_IF_SET(ProxyURL, "proxy_url"));

// The last two keys are written even when false. Both default to true, so a false that was left
// out would come back as true at the next reading.
DESCRIBE(HTTPClientConfig, KEY_IF_SET(BasicAuth, "basic_auth"), KEY_IF_SET(Authorization, "authorization"),
         KEY_IF_SET(OAuth2, "oauth2"), KEY_IF_SET(BearerToken, "bearer_token"),
         KEY_IF_SET(BearerTokenFile, "bearer_token_file"), KEY_IF_SET(ProxyURL, "proxy_url"),
         KEY_IF_SET(TLSConfig, "tls_config"), KEY(FollowRedirects, "follow_redirects"),
         KEY(EnableHTTP2, "enable_http2"));

DESCRIBE(SigV4Config, KEY_IF_SET(Region, "region"), KEY_IF_SET(AccessKey, "access_key"),
         KEY_IF_SET(SecretKey, "secret_key"), KEY_IF_SET(Profile, "profile"), KEY_IF_SET(RoleARN, "role_arn"));

Result<> SigV4Config::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  // The two sides differ exactly when one key is given without the other. With both or neither the
  // comparison is equal and the settings pass, so a config without keys of its own is fine.
  if (AccessKey.empty() != SecretKey.IsZero()) {
    return errors::New("access_key and secret_key must be given together in sigv4");
  }
  return {};
}

}  // namespace lumeris::alertmanager::config
