/*
 * Checks the way from stored JSON and secrets to client options through the public
 * HTTPClientOptions of app and data source settings. Most tests call OptionsOf, which goes through
 * an app's settings with the shared secrets. Summary flattens the optional groups and headers into
 * one string, so that a table row can state everything that should be present. The last test uses
 * a data source, whose own credentials compete with those in its JSON.
 */
#include "plugin-sdk/backend/http_settings.h"

#include "base/testkit/expect.h"
#include "base/time/duration_text.h"

namespace lumeris::backend {
namespace {

using httpclient::DefaultTimeoutOptions;
using Texts = std::map<std::string, std::string>;

// There is no httpHeaderValue1, so a header named under number 1 is passed over. The two passwords
// differ, which shows the key that was read.
const Texts Secure = {{"basicAuthPassword", "basic"},
                      {"password", "own"},
                      {"tlsCACert", "ca"},
                      {"tlsClientCert", "cert"},
                      {"tlsClientKey", "key"},
                      {"sigV4AccessKey", "access"},
                      {"sigV4SecretKey", "secret"},
                      {"httpHeaderValue2", "second"},
                      {"httpHeaderValue3", "third"}};

// An app adds no credentials or labels of its own, so the result shows what the JSON and the
// secrets give by themselves.
httpclient::Options OptionsOf(const std::string& json, const Texts& secure = Secure) {
  return MUST(AppInstanceSettings{.JSONData = json, .DecryptedSecureJSONData = secure}.HTTPClientOptions());
}

/// The groups that are present.
std::string Summary(const httpclient::Options& options) {
  // An absent group adds nothing, while a present one shows even with empty fields, as in
  // "tls(,,,,true)".
  std::string summary;
  if (const auto& basic = options.BasicAuth) {
    summary += text::Format("basic(%s:%s)", basic->User, basic->Password);
  }
  if (const auto& tls = options.TLS) {
    summary += text::Format("tls(%s,%s,%s,%s,%v)", tls->CACertificate, tls->ClientCertificate, tls->ClientKey,
                            tls->ServerName, tls->InsecureSkipVerify);
  }
  if (const auto& aws = options.SigV4) {
    // The settings have no value for Service, so the third place stays empty in the expected text.
    summary += text::Format("aws(%s,%s,%s,%s,%s,%s,%s,%s)", aws->AuthType, aws->Profile, aws->Service, aws->AccessKey,
                            aws->SecretKey, aws->AssumeRoleARN, aws->ExternalID, aws->Region);
  }
  for (const auto& [name, value] : options.Headers) {
    summary += text::Format("header(%s:%s)", name, value);
  }
  return summary;
}

TEST(HTTPSettings, EachGroupIsReadUnderItsSwitch) {
  // The first row has values without switches, the second has switches that are not JSON booleans;
  // neither may produce a group. Among the headers, a null name and a numeric one are skipped on
  // the way to number 3, whereas a missing number 2 ends the search before it.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"basicAuthUser":"me","serverName":"db","sigV4Region":"r"})", ""},
      {R"({"basicAuth":"true","tlsAuth":1,"sigV4Auth":null})", ""},
      {R"({"basicAuth":true,"basicAuthUser":"me"})", "basic(me:basic)"},
      {R"({"basicAuth":true,"basicAuthUser":7})", "basic(:basic)"},
      {R"({"tlsSkipVerify":true,"serverName":"db"})", "tls(,,,,true)"},
      {R"({"tlsAuth":true,"serverName":"db"})", "tls(ca,cert,key,db,false)"},
      {R"({"tlsAuthWithCACert":true})", "tls(ca,cert,key,,false)"},
      {R"({"sigV4Auth":true,"sigV4AuthType":"keys","sigV4Profile":"p","sigV4AssumeRoleArn":"arn",)"
       R"("sigV4ExternalId":"e","sigV4Region":"r"})",
       "aws(keys,p,,access,secret,arn,e,r)"},
      {R"({"httpHeaderName1":"X-A","httpHeaderName2":"x-b"})", "header(x-b:second)"},
      {R"({"httpHeaderName1":"X-A","httpHeaderName3":"X-C"})", ""},
      {R"({"httpHeaderName1":null,"httpHeaderName2":2,"httpHeaderName3":"X-C"})", "header(X-C:third)"},
      {R"({"httpHeaderName1":"X-A","httpHeaderName2":"X-A","httpHeaderName3":"X-A"})", "header(X-A:third)"},
  };
  for (const auto& [json, expected] : cases) {
    EXPECT_EQ(Summary(OptionsOf(json)), expected) << json;
  }
}

TEST(HTTPSettings, LimitsAreWholeNumbersThatSaturate) {
  // Each key has a different value, so two keys that were mixed up would show.
  EXPECT_EQ(OptionsOf(R"({"timeout":1,"dialTimeout":2,"httpKeepAlive":3,"httpTLSHandshakeTimeout":4,
                          "httpExpectContinueTimeout":5,"httpMaxConnsPerHost":6,"httpMaxIdleConns":7,
                          "httpMaxIdleConnsPerHost":8,"httpIdleConnTimeout":9})")
                .Timeouts,
            (httpclient::TimeoutOptions{1s, 2s, 3s, 4s, 5s, 6, 7, 8, 9s}));

  // The expected span comes from SpanOf as well, so the test does not depend on where a Duration
  // saturates.
  const Duration longest = SpanOf(INT64_MAX, 1s);
  const std::tuple<std::string, Duration, int64_t> cases[] = {
      {"2.9", 2s, 2},
      {"-1.5", -1s, -1},
      {"1e-999", 0s, 0},
      {R"("30")", 0s, 0},
      {"null", 0s, 0},
      {"1e30", longest, INT64_MAX},
      {"-1e999", -longest, INT64_MIN},
  };
  // Each number is used both as a span and as a count. Starting from the defaults also proves that
  // the other limits stay as they were.
  for (const auto& [number, span, count] : cases) {
    httpclient::TimeoutOptions expected = DefaultTimeoutOptions;
    expected.Timeout = span;
    expected.MaxIdleConns = count;
    EXPECT_EQ(OptionsOf(text::Format(R"({"timeout":%s,"httpMaxIdleConns":%s})", number, number)).Timeouts, expected)
        << number;
  }
}

TEST(HTTPSettings, MissingLimitsAreTheDefaultsOfTheMoment) {
  const httpclient::TimeoutOptions configured{9s, 8s, 7s, 6s, 5s, 4, 3, 2, 1s};
  // The defaults are shared by the whole process. Without the restoring line at the end, later
  // tests would see these limits.
  const httpclient::TimeoutOptions before = std::exchange(DefaultTimeoutOptions, configured);
  EXPECT_EQ(OptionsOf("").Timeouts, configured);
  DefaultTimeoutOptions = before;
}

TEST(HTTPSettings, MiddlewaresAreHandedWhatWasStored) {
  EXPECT_TRUE(OptionsOf("", {}).CustomOptions.empty());
  EXPECT_TRUE(OptionsOf("null", {}).CustomOptions.empty());
  // An empty object is still an object, so both options are there, the secure one with an empty
  // map.
  EXPECT_EQ(OptionsOf("{}", {}).CustomOptions.size(), 2);
  // The keys are spelled out instead of using the constants, so changing a constant's text fails
  // here. The cast also checks the stored type, since any_cast throws on any other.
  EXPECT_EQ(std::any_cast<Texts>(OptionsOf("").CustomOptions.at("zephrinSecureData")), Secure);
  EXPECT_EQ(std::any_cast<json::Value>(OptionsOf(R"({"own":"a=1"})").CustomOptions.at("zephrinData")).Get("own"),
            "a=1");

  // Broken JSON, valid JSON that is no object, and text after the object must all fail.
  for (const std::string bad : {"{", "[]", "1", "{} {}"}) {
    EXPECT_FALSE(DataSourceInstanceSettings{.JSONData = bad}.HTTPClientOptions().Ok()) << bad;
  }
}

TEST(HTTPSettings, ADataSourcesOwnCredentialsComeBeforeItsJSON) {
  // BasicAuthUser is set while the record's BasicAuthEnabled is still off, so the first summary
  // must show the user from the JSON.
  DataSourceInstanceSettings source{.UID = "u",
                                    .Type = "db",
                                    .Name = "My DB",
                                    .BasicAuthUser = "record",
                                    .JSONData = R"({"basicAuth":true,"basicAuthUser":"json"})",
                                    .DecryptedSecureJSONData = Secure};
  EXPECT_EQ(MUST(source.HTTPClientOptions()).Labels,
            (Texts{{"datasource_name", "My DB"}, {"datasource_type", "db"}, {"datasource_uid", "u"}}));
  EXPECT_EQ(Summary(MUST(source.HTTPClientOptions())), "basic(json:basic)");
  source.User = "login";
  EXPECT_EQ(Summary(MUST(source.HTTPClientOptions())), "basic(login:own)");
  // User is still "login" here; the record's switch beats it and brings back the other password.
  source.BasicAuthEnabled = true;
  EXPECT_EQ(Summary(MUST(source.HTTPClientOptions())), "basic(record:basic)");
  // Without secrets the group remains, with an empty password.
  source.DecryptedSecureJSONData.clear();
  EXPECT_EQ(Summary(MUST(source.HTTPClientOptions())), "basic(record:)");
}

}  // namespace
}  // namespace lumeris::backend
