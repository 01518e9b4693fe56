/*
 * Turns the stored JSON and decrypted secrets of an app or a data source into the options of an
 * HTTP client. ParseHTTPSettings reads both into one HTTPSettings, whose HTTPClientOptions copies
 * the groups that are switched on; WithCustomOptions then adds the raw JSON and secrets. A data
 * source lays its own credentials over the parsed ones before that conversion and adds its labels
 * after it. Flag, Text and Secret read from the settings themselves, so JSONData and
 * SecureJSONData must be filled in before they are called.
 */
#include "plugin-sdk/backend/http_settings.h"

#include <cmath>

#include "base/json/json.h"
#include "base/time/duration_text.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::backend {
namespace {

using Texts = std::map<std::string, std::string>;

// An empty text skips the parser and a JSON null leaves the optional unset, so both give null.
// Other JSON that is no object, such as [] or 1, is an error.
Result<json::Value> ParseObjectOrNull(std::string_view text) {
  std::optional<std::map<std::string, json::Value>> members;
  if (!text.empty()) {
    TRY(json::Unmarshal(text, members));
  }
  return members ? json::Value::ObjectOf(*members) : nullptr;
}

/// Cut toward zero, the nearest limit when out of range, and 0 for what is no number.
int64_t WholeNumber(const json::Value& value) {
  // Without this exit the fallback below would turn a string or null into the largest int64. The
  // quoted "30" is therefore 0, not 30.
  if (!value.IsNumber()) {
    return 0;
  }
  // A number for which AsDouble has no value is taken as too large for a double, and its sign
  // picks the infinity: -1e999 becomes -HUGE_VAL, which is clamped to INT64_MIN.
  const double beyondDoubles = value.NumberText().starts_with('-') ? -HUGE_VAL : HUGE_VAL;
  return data::TruncateClamped<int64_t>(value.AsDouble().value_or(beyondDoubles));
}

// Only a JSON true switches something on. The string "true", the number 1 and a missing key all
// count as false.
bool Flag(const HTTPSettings& settings, std::string_view key) {
  return settings.JSONData[key].AsBool().value_or(false);
}

std::string Text(const HTTPSettings& settings, std::string_view key) {
  return std::string(settings.JSONData[key].AsString().value_or(""));
}

// A missing secret is an empty string and no error, so callers cannot tell it from one stored
// empty.
std::string Secret(const HTTPSettings& settings, const std::string& key) {
  const auto entry = settings.SecureJSONData.find(key);
  return entry != settings.SecureJSONData.end() ? entry->second : "";
}

// Only a missing key falls back to the usual limit. A key that is present with null or a string
// gives 0.
httpclient::TimeoutOptions ReadLimits(const json::Value& object) {
  const auto count = [&](std::string_view key, int64_t usual) {
    const json::Value* value = object.Find(key);
    return value != nullptr ? WholeNumber(*value) : usual;
  };
  const auto span = [&](std::string_view key, Duration usual) {
    const json::Value* value = object.Find(key);
    // The fraction is cut before the number becomes seconds: 2.9 gives 2s.
    return value != nullptr ? SpanOf(WholeNumber(*value), 1s) : usual;
  };
  // Read anew on each call, so a change of the process-wide defaults reaches settings parsed
  // later, but not those parsed before.
  const httpclient::TimeoutOptions& usual = httpclient::DefaultTimeoutOptions;
  return {.Timeout = span("timeout", usual.Timeout),
          .DialTimeout = span("dialTimeout", usual.DialTimeout),
          .KeepAlive = span("httpKeepAlive", usual.KeepAlive),
          .TLSHandshakeTimeout = span("httpTLSHandshakeTimeout", usual.TLSHandshakeTimeout),
          .ExpectContinueTimeout = span("httpExpectContinueTimeout", usual.ExpectContinueTimeout),
          .MaxConnsPerHost = count("httpMaxConnsPerHost", usual.MaxConnsPerHost),
          .MaxIdleConns = count("httpMaxIdleConns", usual.MaxIdleConns),
          .MaxIdleConnsPerHost = count("httpMaxIdleConnsPerHost", usual.MaxIdleConnsPerHost),
          .IdleConnTimeout = span("httpIdleConnTimeout", usual.IdleConnTimeout)};
}

// Replaces user and password together. When passwordKey has no secret the password becomes empty,
// so the password of another user never stays behind.
void UseBasicAuth(HTTPSettings& settings, std::string user, const std::string& passwordKey) {
  settings.BasicAuthEnabled = true;
  settings.BasicAuthUser = std::move(user);
  settings.BasicAuthPassword = Secret(settings, passwordKey);
}

void ReadTLS(HTTPSettings& settings) {
  settings.TLSClientAuth = Flag(settings, "tlsAuth");
  settings.TLSAuthWithCACert = Flag(settings, "tlsAuthWithCACert");
  settings.TLSSkipVerify = Flag(settings, "tlsSkipVerify");
  // Either switch loads all four values. TLSSkipVerify alone loads none, so a serverName next to
  // it is ignored.
  if (settings.TLSClientAuth || settings.TLSAuthWithCACert) {
    settings.TLSServerName = Text(settings, "serverName");
    settings.TLSCACert = Secret(settings, "tlsCACert");
    settings.TLSClientCert = Secret(settings, "tlsClientCert");
    settings.TLSClientKey = Secret(settings, "tlsClientKey");
  }
}

void ReadSigV4(HTTPSettings& settings) {
  settings.SigV4Auth = Flag(settings, "sigV4Auth");
  if (settings.SigV4Auth) {
    settings.SigV4Region = Text(settings, "sigV4Region");
    settings.SigV4AssumeRoleARN = Text(settings, "sigV4AssumeRoleArn");
    settings.SigV4AuthType = Text(settings, "sigV4AuthType");
    settings.SigV4ExternalID = Text(settings, "sigV4ExternalId");
    settings.SigV4Profile = Text(settings, "sigV4Profile");
    settings.SigV4AccessKey = Secret(settings, "sigV4AccessKey");
    settings.SigV4SecretKey = Secret(settings, "sigV4SecretKey");
  }
}

/// The numbered pairs up to the first missing name. One without a value is passed over.
Texts ReadHeaders(const json::Value& object, const Texts& secure) {
  Texts headers;
  // Find also returns a pointer for a member that is null, so a null name does not end the count.
  // With names 1 and 3 but no 2, the loop stops after 1.
  for (int number = 1; const json::Value* name = object.Find(text::Format("httpHeaderName%d", number)); ++number) {
    const auto value = secure.find(text::Format("httpHeaderValue%d", number));
    if (name->IsString() && value != secure.end()) {
      // A name that comes again overwrites the earlier value, so the highest number wins.
      headers[std::string(*name->AsString())] = value->second;
    }
  }
  return headers;
}

Result<HTTPSettings> ParseHTTPSettings(std::string_view jsonData, const Texts& secure) {
  const json::Value object = TRY(ParseObjectOrNull(jsonData));
  // ReadLimits fills the TimeoutOptions base; the other fields keep their defaults until they are
  // read below.
  HTTPSettings settings{ReadLimits(object)};
  settings.JSONData = object;
  settings.SecureJSONData = secure;
  settings.Headers = ReadHeaders(object, secure);
  if (Flag(settings, "basicAuth")) {
    UseBasicAuth(settings, Text(settings, "basicAuthUser"), "basicAuthPassword");
  }
  ReadTLS(settings);
  ReadSigV4(settings);
  return settings;
}

httpclient::Options WithCustomOptions(const HTTPSettings& settings) {
  httpclient::Options options = settings.HTTPClientOptions();
  if (settings.JSONData.IsObject()) {
    options.CustomOptions[DataOptionKey] = settings.JSONData;
  }
  // An object without secrets still gets this option, with an empty map: "{}" yields both options,
  // while null without secrets yields neither.
  if (settings.JSONData.IsObject() || !settings.SecureJSONData.empty()) {
    options.CustomOptions[SecureDataOptionKey] = settings.SecureJSONData;
  }
  return options;
}

}  // namespace

httpclient::Options HTTPSettings::HTTPClientOptions() const {
  // The cast copies just the limits out of the settings, which derive from them.
  httpclient::Options options{.Timeouts = static_cast<const TimeoutOptions&>(*this), .Headers = Headers};
  if (BasicAuthEnabled) {
    options.BasicAuth = {.User = BasicAuthUser, .Password = BasicAuthPassword};
  }
  if (TLSClientAuth || TLSAuthWithCACert || TLSSkipVerify) {
    options.TLS = {.CACertificate = TLSCACert,
                   .ClientCertificate = TLSClientCert,
                   .ClientKey = TLSClientKey,
                   .InsecureSkipVerify = TLSSkipVerify,
                   .ServerName = TLSServerName};
  }
  if (SigV4Auth) {
    options.SigV4 = {.AuthType = SigV4AuthType,
                     .Profile = SigV4Profile,
                     .AccessKey = SigV4AccessKey,
                     .SecretKey = SigV4SecretKey,
                     .AssumeRoleARN = SigV4AssumeRoleARN,
                     .ExternalID = SigV4ExternalID,
                     .Region = SigV4Region};
  }
  return options;
}

Result<httpclient::Options> AppInstanceSettings::HTTPClientOptions() const {
  return WithCustomOptions(TRY(ParseHTTPSettings(JSONData, DecryptedSecureJSONData)));
}

Result<httpclient::Options> DataSourceInstanceSettings::HTTPClientOptions() const {
  HTTPSettings settings = TRY(ParseHTTPSettings(JSONData, DecryptedSecureJSONData));
  // The record's own switch comes first, then its User, then what the JSON said. User goes with
  // the secret "password", the other two with "basicAuthPassword".
  if (BasicAuthEnabled) {
    UseBasicAuth(settings, BasicAuthUser, "basicAuthPassword");
  } else if (!User.empty()) {
    UseBasicAuth(settings, User, "password");
  }
  // Has to follow the choice of credentials, because it copies them into the options.
  httpclient::Options options = WithCustomOptions(settings);
  options.Labels = {{"datasource_name", Name}, {"datasource_uid", UID}, {"datasource_type", Type}};
  return options;
}

}  // namespace lumeris::backend
