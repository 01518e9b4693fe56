/*
 * Runs the service against a plug-in client that records the request and gives a fixed answer, so
 * both directions of the translation can be checked. The fixture keeps the last request in
 * `request`, which the tests read after each call. Secrets come from a stub, while the OAuth
 * tokens come from the test console's real services.
 */
#include "pkg/tsdb/legacydata/service/service.h"

#include "pkg/models/user_auth.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/datasources/testkit/idle.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::legacydata::service {
namespace {

using testing::Pair;
using testing::UnorderedElementsAre;

// Stands in for the data source service; only the decryption of secrets is overridden.
class DataSources final : public datasources::testkit::IdleDataSources {
 public:
  Result<std::map<std::string, std::string>> DecryptedValues(const Context&, const datasources::DataSource&) override {
    return Secrets;
  }

  // A test may put an error here to make decryption fail.
  Result<std::map<std::string, std::string>> Secrets = std::map<std::string, std::string>{{"token", "s3cret"}};
};

class LegacyRequestTest : public testing::Test {
 protected:
  const Context ctx;
  // The generic OAuth provider is enabled because the token test stores a login of that module.
  testkit::Console console{"[auth.generic_oauth]\nenabled = true"};
  /// Answers with two frames for A and an error for B.
  backend::QueryDataHandlerFunc plugins{[this](const Context&, const backend::QueryDataRequest& asked) {
    request = asked;
    backend::QueryDataResponse answer;
    answer.Responses["A"].Frames = {data::NewFrame("cpu"), data::NewFrame("named")};
    // Has an id of its own, which the service must not replace with A.
    answer.Responses["A"].Frames->at(1)->RefID = "other";
    answer.Responses["B"].Error = errors::New("no such metric");
    return answer;
  }};
  backend::QueryDataRequest request;
  DataSources dataSources;
  // The service keeps references to the plug-in client and the data sources, so they are declared
  // before it and outlive it.
  Service service{{plugins, *console.Services().OAuthTokens, dataSources}};
  datasources::DataSource prom{.Id = 3, .OrgId = 2, .Name = "Prom", .Type = "prometheus", .Uid = "prom"};
};

TEST_F(LegacyRequestTest, AsksThePluginOnceForAllSubQueries) {
  const Time now = MUST(Time::Parse(layouts::RFC3339, "2024-05-15T10:00:00Z"));
  user::SignedInUser ann{.UserID = 7, .OrgRole = roletype::RoleEditor, .Login = "ann"};
  // "soon" can't be read as a time, so the range starts at 1970, while "now-1h" gives 09:00.
  const DataQuery query{.TimeRange = {"soon", "now-1h", now},
                        .Queries = {{.RefID = "A",
                                     .Model = MUST(simplejson::NewJson(R"({"expr":"up"})")),
                                     .MaxDataPoints = 100,
                                     .IntervalMS = 15000,
                                     .QueryType = "range"},
                                    {.RefID = "B"}},
                        .Headers = {{"FromAlert", "true"}},
                        .User = &ann};
  const DataResponse response = MUST(service.HandleRequest(ctx, prom, query));

  EXPECT_EQ(request.PluginContext.OrgID, 2);
  EXPECT_EQ(request.PluginContext.PluginID, "prometheus");
  // Ann has no name or email here, hence the two empty texts; the role is passed as its name.
  EXPECT_EQ(request.PluginContext.User, (backend::User{"ann", "", "", "Editor"}));
  const backend::DataSourceInstanceSettings& settings = *request.PluginContext.DataSourceInstanceSettings;
  // The settings' own `Type` stays empty, as the type travels as the plug-in id. Without a JSON
  // document the text is empty too.
  EXPECT_EQ(std::tie(settings.ID, settings.UID, settings.Type, settings.JSONData), std::tuple(3, "prom", "", ""));
  EXPECT_THAT(settings.DecryptedSecureJSONData, UnorderedElementsAre(Pair("token", "s3cret")));
  EXPECT_THAT(request.Headers, UnorderedElementsAre(Pair("FromAlert", "true")));

  ASSERT_EQ(request.Queries.size(), 2U);
  const backend::DataQuery& first = request.Queries[0];
  EXPECT_EQ(std::tie(first.RefID, first.QueryType, first.MaxDataPoints, first.Interval, first.JSON),
            std::tuple("A", "range", 100, 15s, R"({"expr":"up"})"));
  EXPECT_EQ(first.TimeRange.From, Time::FromUnix(0));
  EXPECT_EQ(first.TimeRange.To, now - 1h);
  EXPECT_EQ(request.Queries[1].RefID, "B");

  const data::Frames& frames = response.Results.at("A").Dataframes->Decoded();
  EXPECT_EQ(std::tie(frames.at(0)->RefID, frames.at(1)->RefID), std::tuple("A", "other"));
  EXPECT_FALSE(response.Results.at("A").Error);
  EXPECT_EQ(response.Results.at("B").Error->Text(), "no such metric");

  // The same query now fails as a whole, with the error of the decryption.
  dataSources.Secrets = errors::New("wrong key");
  EXPECT_FAILS(service.HandleRequest(ctx, prom, query), "wrong key");
}

// The header needs both the data source's option and a user with a stored token; the three calls
// leave out the option, then the user, then neither.
TEST_F(LegacyRequestTest, PassesTheUsersTokenOnWhereTheDataSourceAsksForIt) {
  const oauth2::Token token{.AccessToken = "t0ken", .TokenType = "bearer"};
  user::SignedInUser ann{.UserID = console.NewUser("ann").ID};
  MUST(console.Services().AuthInfo->SetAuthInfo(
      ctx, {.AuthModule = "oauth_generic_oauth", .AuthId = "ann", .UserId = ann.UserID, .OAuthToken = token}));
  MUST(service.HandleRequest(ctx, prom, {.User = &ann}));
  EXPECT_FALSE(request.Headers.contains("Authorization"));

  prom.JsonData = MUST(simplejson::NewJson(R"({"oauthPassThru":true})"));
  // The option is on, but the query has no user whose token could be sent.
  MUST(service.HandleRequest(ctx, prom, {}));
  EXPECT_FALSE(request.Headers.contains("Authorization"));
  MUST(service.HandleRequest(ctx, prom, {.User = &ann}));
  // The stored type "bearer" is written with a capital in the header.
  EXPECT_EQ(request.Headers["Authorization"], "Bearer t0ken");
}

}  // namespace
}  // namespace lumeris::legacydata::service
