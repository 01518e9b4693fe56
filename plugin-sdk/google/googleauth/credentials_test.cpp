#include "plugin-sdk/google/googleauth/credentials.h"

#include "base/json/json.h"
#include "base/net/testkit/certificates.h"
#include "base/oauth2/testkit/token_service.h"
#include "base/os/error.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::googleauth {
namespace {

using oauth2::testkit::TokenRequest;
using oauth2::testkit::TokenService;
using testing::HasSubstr;

const std::string& PrivateKey() {
  static const std::string key = net::testkit::Authority().Issue({.RSA = true}).Key;
  return key;
}

/// The header and the claims of an assertion, as PyJWT gives them once it has checked the signature and the audience.
std::string Verified(std::string_view assertion, const std::string& audience) {
  constexpr const char* Script = R"(
import json, sys, jwt
from cryptography.hazmat.primitives.serialization import load_pem_private_key
key = load_pem_private_key(sys.stdin.buffer.read(), None).public_key()
claims = jwt.decode(sys.argv[1], key, ["RS256"], audience=sys.argv[2], options={"verify_exp": False})
print(json.dumps([jwt.get_unverified_header(sys.argv[1]), claims], sort_keys=True), end="")
)";
  return testkit::Run(
             {.Arguments = {"/usr/bin/python3", "-c", Script, std::string(assertion), audience}, .Input = PrivateKey()})
      .Output;
}

void AnswerAsMetadataServer(http::ResponseWriter& writer, const TokenRequest&, std::string_view token) {
  writer.Header().Set("Metadata-Flavor", "Google");
  writer.Write(token).Ignore();
}

class GoogleCredentials : public testing::Test {
 protected:
  Result<oauth2::Token> TokenOf(const Credentials& credentials) const {
    return FetchToken({}, credentials, scopes, clock);
  }

  const std::vector<std::string> scopes{"write", "read"};
  const testkit::ManualClock clock{Time::FromUnix(1'700'000'000)};
  const testkit::TempFolder home;
  const testkit::ScopedEnv homeVariable{"HOME", home.Path()};
  const testkit::ScopedEnv noFile{"GOOGLE_APPLICATION_CREDENTIALS", std::nullopt};
  const testkit::ScopedEnv noServer{"GCE_METADATA_HOST", text::Format("127.0.0.1:%d", testkit::FreePort())};
};

TEST_F(GoogleCredentials, AServiceAccountTradesASignedAssertion) {
  const TokenService service;
  const std::string uri = service.URL() + "/token";
  const json::Value file = json::Value::Object({{"type", "service_account"},
                                                {"client_email", "robot@example.org"},
                                                {"private_key", PrivateKey()},
                                                {"private_key_id", "key-7"},
                                                {"token_uri", uri}});

  const oauth2::Token token = MUST(TokenOf(MUST(ParseKeyFile(MUST(json::Marshal(file))))));
  EXPECT_EQ(token.AccessToken, "token-1");
  EXPECT_EQ(token.Expiry, clock.Now() + 1h);

  const TokenRequest request = service.Requests().at(0);
  EXPECT_EQ(request.Method + " " + request.Path, "POST /token");
  EXPECT_FALSE(request.Header.Has("Authorization"));
  EXPECT_EQ(request.Form.size(), 2);
  EXPECT_EQ(request.Form.Get("grant_type"), "urn:ietf:params:oauth:grant-type:jwt-bearer");
  EXPECT_EQ(Verified(request.Form.Get("assertion"), uri),
            R"([{"alg": "RS256", "kid": "key-7", "typ": "JWT"}, {"aud": ")" + uri +
                R"(", "exp": 1700003600, "iat": 1700000000, "iss": "robot@example.org", "scope": "write read"}])");
}

TEST_F(GoogleCredentials, AUserTradesTheRefreshToken) {
  const TokenService service;
  const std::string file = R"({"type":"authorized_user","client_id":"id","client_secret":"s&cret",)"
                           R"("refresh_token":"1//r","token_uri":")" +
                           service.URL() + R"("})";
  EXPECT_EQ(MUST(TokenOf(MUST(ParseKeyFile(file)))).AccessToken, "token-1");
  EXPECT_EQ(service.Requests().at(0).Form.Encode(),
            "client_id=id&client_secret=s%26cret&grant_type=refresh_token&refresh_token=1%2F%2Fr");
}

TEST_F(GoogleCredentials, AMachineAsksItsMetadataServer) {
  const TokenService service;
  EXPECT_EQ(MUST(TokenOf(MachineAccount{service.Address()})).AccessToken, "token-1");
  const TokenRequest request = service.Requests().at(0);
  EXPECT_EQ(request.Method + " " + request.Path, "GET /computeMetadata/v1/instance/service-accounts/default/token");
  EXPECT_EQ(request.Query.Encode(), "scopes=write%2Cread");
  EXPECT_EQ(request.Header.Get("Metadata-Flavor"), "Google");
}

TEST_F(GoogleCredentials, FailuresShowNoSecret) {
  const TokenService elsewhere;
  const TokenService service([&](http::ResponseWriter& writer, const TokenRequest& request, std::string_view) {
    writer.Header().Set("Location", elsewhere.URL());
    writer.WriteHeader(request.Path == "/moved" ? 307 : 400);
    writer.Write(text::Format(R"({"error_description":"bad %s"})", request.Form.Get("assertion"))).Ignore();
  });
  EXPECT_FAILS(TokenOf(ServiceAccount{.PrivateKey = PrivateKey(), .TokenURI = service.URL()}),
               R"(oauth2: cannot fetch token: 400 Bad Request: "bad xxxxx")");
  EXPECT_FAILS(TokenOf(ServiceAccount{.PrivateKey = PrivateKey(), .TokenURI = service.URL() + "/moved"}),
               HasSubstr("307"));
  EXPECT_FAILS(TokenOf(ServiceAccount{.PrivateKey = "secret", .TokenURI = elsewhere.URL()}),
               "google: invalid private key: failed to parse pem-encoded file");
  EXPECT_TRUE(elsewhere.Requests().empty());

  EXPECT_FAILS(ParseKeyFile(R"({"private_key":secret})"), "google: the key file is not a JSON object");
  EXPECT_FAILS(ParseKeyFile(R"({"type":"other"})"), R"(google: the key file has the unknown type "other")");
}

TEST_F(GoogleCredentials, DefaultsAreTheNamedFileThenTheWellKnownOneThenTheMachine) {
  EXPECT_FAILS(FindDefaultCredentials({}), ErrNoDefaultCredentials);
  const CancelScope ended = Context().WithCancel();
  ended.Cancel();
  EXPECT_FAILS(FindDefaultCredentials(ended), ErrCanceled);

  const TokenService otherCloud;
  const testkit::ScopedEnv otherServer("GCE_METADATA_HOST", otherCloud.Address());
  EXPECT_FAILS(FindDefaultCredentials({}), ErrNoDefaultCredentials);

  const TokenService metadata(AnswerAsMetadataServer);
  const testkit::ScopedEnv server("GCE_METADATA_HOST", metadata.Address());
  EXPECT_EQ(std::get<MachineAccount>(MUST(FindDefaultCredentials({}))).MetadataHost, metadata.Address());

  home.Write(".config/gcloud/application_default_credentials.json", R"({"type":"authorized_user","client_id":"me"})");
  EXPECT_EQ(std::get<AuthorizedUser>(MUST(FindDefaultCredentials({}))).ClientID, "me");

  const testkit::ScopedEnv file("GOOGLE_APPLICATION_CREDENTIALS", home / "key.json");
  EXPECT_FAILS(FindDefaultCredentials({}), os::ErrNotExist);
  home.Write("key.json", R"({"type":"service_account","client_email":"robot"})");
  EXPECT_EQ(std::get<ServiceAccount>(MUST(FindDefaultCredentials({}))).Email, "robot");
}

}  // namespace
}  // namespace lumeris::googleauth
