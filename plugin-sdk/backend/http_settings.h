#pragma once

#include <map>
#include <string>

#include "base/json/value.h"
#include "plugin-sdk/backend/httpclient/options.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::backend {

/// The `CustomOptions` in which instance settings hand middlewares their JSON, as a `json::Value` that is an object,
/// and their secure values, as a `std::map<std::string, std::string>`. The JSON's option is missing when the JSON is
/// empty or null; the other one when, besides, there are no secure values.
inline constexpr const char* DataOptionKey = "zephrinData";
inline constexpr const char* SecureDataOptionKey = "zephrinSecureData";

/// What the well-known keys of instance settings say about talking HTTP. Each group of values is read only when its
/// switch is on. A missing limit is that of `DefaultTimeoutOptions`; a value of the wrong type is zero, false or empty.
struct HTTPSettings : httpclient::TimeoutOptions {
  bool BasicAuthEnabled = false;
  std::string BasicAuthUser;
  std::string BasicAuthPassword;
  std::map<std::string, std::string> Headers;

  bool TLSClientAuth = false;
  bool TLSAuthWithCACert = false;
  bool TLSSkipVerify = false;
  std::string TLSServerName;
  std::string TLSCACert;
  std::string TLSClientCert;
  std::string TLSClientKey;

  bool SigV4Auth = false;
  std::string SigV4Region;
  std::string SigV4AssumeRoleARN;
  std::string SigV4AuthType;
  std::string SigV4ExternalID;
  std::string SigV4Profile;
  std::string SigV4AccessKey;
  std::string SigV4SecretKey;

  /// What the settings were read from: an object or null, and the secure values.
  json::Value JSONData;
  std::map<std::string, std::string> SecureJSONData;

  /// Without labels and custom options.
  httpclient::Options HTTPClientOptions() const;
};

}  // namespace lumeris::backend
