// A small back end, put together as the real ones are, against a server that trusts nobody.

#include "base/http/testkit/calls.h"
#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/net/testkit/certificates.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"
#include "plugin-sdk/backend/datasource/query_type_mux.h"
#include "plugin-sdk/backend/httpclient/provider.h"

namespace lumeris::backend::datasource {
namespace {

using testing::HasSubstr;

struct Connection {
  http::Client Client;
  std::string URL;
};

// Mux picks the handler by query type, instances keeps a Connection for each data source, and
// clients makes the HTTP client when one has to be made. The handler and the factory are both
// bound to this, so the object must stay where it was built.
class BackEnd {
 public:
  explicit BackEnd(httpclient::Provider clients) : clients(std::move(clients)) {
    Mux.HandleFunc("series", std::bind_front(&BackEnd::QuerySeries, this));
  }

  QueryTypeMux Mux;
  // Counts the calls of the factory, failed ones too, since Connect adds to it before anything can
  // fail.
  int Connections = 0;

 private:
  Result<std::shared_ptr<Connection>> Connect(const Context&, const DataSourceInstanceSettings& settings) {
    ++Connections;
    http::Client client = TRY(clients.New(TRY(settings.HTTPClientOptions())));
    return std::make_shared<Connection>(Connection{std::move(client), settings.URL});
  }

  Result<QueryDataResponse> QuerySeries(const Context& ctx, const QueryDataRequest& request) {
    // Without a connection the whole request fails, whereas a failure in Fetch is stored under its
    // own RefID and leaves the other queries their answers.
    const std::shared_ptr<Connection> connection = TRY(instances.Get(ctx, request.PluginContext));
    QueryDataResponse response;
    for (const DataQuery& query : request.Queries) {
      const Result<data::Frames> frames = Fetch(ctx, *connection, query);
      response.Responses[query.RefID] = frames ? DataResponse{.Frames = *frames} : DataResponse{.Error = frames.Err()};
    }
    return response;
  }

  static Result<data::Frames> Fetch(const Context& ctx, const Connection& connection, const DataQuery& query) {
    const std::string name = TRY(json::Parse(query.JSON))["name"].String();
    const std::string body = TRY(http::testkit::BodyOf(connection.Client.Get(ctx, connection.URL + "/" + name)));
    // A body that is not JSON becomes the error text itself, which is how the server's "refused"
    // reaches the response.
    const json::Value samples = TRY_OR(json::Parse(body), errors::New(body));
    const data::FieldPtr times = data::NewField<Time>("time");
    const data::FieldPtr values = data::NewField<data::Optional<double>>("value", data::Labels{{"host", "a"}});
    for (const json::Value& sample : samples.Items()) {
      // Len() is read before the push and so is the index of the sample: with an interval of 1500
      // ms, three samples get From, From + 1.5 s and From + 3 s.
      times->Push(query.TimeRange.From + times->Len() * query.Interval);
      // A null sample still takes a row, which keeps both columns equally long.
      sample.IsNull() ? values->PushNull() : values->Push(*sample.AsDouble());
    }
    return data::Frames{data::NewFrame(name, {times, values})};
  }

  const httpclient::Provider clients;
  instancemgmt::InstanceManager<Connection> instances =
      NewInstanceManager<Connection>(std::bind_front(&BackEnd::Connect, this));
};

class WholeQuery : public testing::Test {
 protected:
  http::ServerOptions DemandingTLS() const {
    const net::testkit::Credentials own = authority.Issue({.Names = {"metrics.test"}});
    net::TLSConfig tls{.Certificate = MUST(net::KeyPair::FromPEM(own.Certificate, own.Key))};
    // Client certificates are checked against the same authority that issues them in
    // StoredSettings.
    tls.ClientCAs.emplace().AppendCertsFromPEM(authority.Root());
    return {.TLS = std::move(tls)};
  }

  /// "/stuck" takes the whole time limit and "/slow" a second less.
  void Serve(http::ResponseWriter& writer, http::Request& request) {
    // The password holds a colon, the character that also parts user and password in basic
    // authentication, so only the first colon may separate them.
    if (request.BasicAuth() != http::Credentials{"reader", "pa:ss"} || request.Header.Get("X-Tenant") != "blue") {
      writer.Write("refused").Ignore();
      return;
    }
    if (request.URL.Path != "/quick") {
      // The client's timer must be set on the clock before time moves, or the advance would not
      // count towards its limit.
      clock.AwaitTimers(1);
      clock.Advance(request.URL.Path == "/stuck" ? 600s : 599s);
    }
    if (request.URL.Path == "/stuck") {
      // Holding the answer back until the client has given up keeps it from overtaking the
      // timeout, and shows that the client ends its request.
      EXPECT_EQ(tasks::WaitForEnd(request.Context), ErrCanceled);
    }
    writer.Write("[0.1,null,1e21]").Ignore();
  }

  DataSourceInstanceSettings StoredSettings() const {
    const net::testkit::Credentials client = authority.Issue();
    // The header's name stands in the open JSON and its value among the secrets, joined by the 1
    // at the end of both keys. The timeout of 600 matches the seconds in Serve.
    return {.ID = 1,
            .URL = server.URL(),
            .BasicAuthEnabled = true,
            .BasicAuthUser = "reader",
            .JSONData = R"({"timeout":600,"tlsAuth":true,"tlsAuthWithCACert":true,"serverName":"metrics.test",)"
                        R"("httpHeaderName1":"x-tenant"})",
            .DecryptedSecureJSONData = {{"basicAuthPassword", "pa:ss"},
                                        {"httpHeaderValue1", "blue"},
                                        {"tlsCACert", authority.Root()},
                                        {"tlsClientCert", client.Certificate},
                                        {"tlsClientKey", client.Key}}};
  }

  static DataQuery Query(std::string refID, std::string_view name, std::string type = "series") {
    return {.RefID = std::move(refID),
            .QueryType = std::move(type),
            .Interval = 1500ms,
            .TimeRange = {.From = Time::FromUnix(1'700'000'000)},
            .JSON = text::Format(R"({"name":%q})", name)};
  }

  Result<std::string> Ask(const DataSourceInstanceSettings& settings, std::vector<DataQuery> queries) {
    const QueryDataRequest request{.PluginContext = {.DataSourceInstanceSettings = settings},
                                   .Queries = std::move(queries)};
    return TRY(backEnd.Mux.QueryData({}, request)).MarshalJSON();
  }

  // The clock and the authority come first because the server and the back end use them: members
  // are built in this order and destroyed in reverse.
  testkit::ManualClock clock;
  const net::testkit::Authority authority;
  const http::testkit::TestServer server{std::bind_front(&WholeQuery::Serve, this), DemandingTLS()};
  BackEnd backEnd{httpclient::NewProvider(
      {.ConfigureTransport = [this](const httpclient::Options&, http::TransportOptions& transport) {
        transport.Clock = &clock;
      }})};
};

TEST_F(WholeQuery, ComesBackAsResponseJSON) {
  // Asked for as C, B, A, the results come back sorted by RefID. The angle brackets of the unknown
  // type are not escaped.
  EXPECT_EQ(
      MUST(Ask(StoredSettings(), {Query("C", "stuck"), Query("B", "", "<logs>"), Query("A", "slow")})),
      R"({"results":{"A":{"frames":[{"schema":{"name":"slow","fields":[)"
      R"({"name":"time","type":"time","typeInfo":{"frame":"time.Time"}},)"
      R"({"name":"value","type":"number","typeInfo":{"frame":"float64","nullable":true},"labels":{"host":"a"}}]},)"
      R"("data":{"values":[[1700000000000,1700000001500,1700000003000],[0.1,null,1e+21]]}}]},)"
      R"("B":{"error":"no handler found for query type '<logs>'"},)"
      R"("C":{"error":"GET \")" +
          server.URL() + R"(/stuck\": http: timeout awaiting response headers"}}})");
}

TEST_F(WholeQuery, NeedsEachSecureSettingAsItWasLastSaved) {
  DataSourceInstanceSettings settings = StoredSettings();
  const std::map<std::string, std::string> secure = settings.DecryptedSecureJSONData;
  EXPECT_THAT(MUST(Ask(settings, {Query("A", "quick")})), HasSubstr("1e+21"));
  // With Updated unchanged the cached connection answers, so the missing secrets go unnoticed and
  // the count stays at 1.
  settings.DecryptedSecureJSONData.clear();
  EXPECT_THAT(MUST(Ask(settings, {Query("A", "quick")})), HasSubstr("1e+21"));
  EXPECT_EQ(backEnd.Connections, 1);

  for (const auto& [key, value] : secure) {
    settings.DecryptedSecureJSONData = secure;
    settings.DecryptedSecureJSONData.erase(key);
    settings.Updated += 1s;
    // A missing TLS secret breaks the request itself, giving an error that begins with GET;
    // without the password or the header value the request gets through to Serve, which refuses
    // it.
    EXPECT_THAT(MUST(Ask(settings, {Query("A", "quick")})),
                HasSubstr(key.starts_with("tls") ? R"({"error":"GET )" : R"({"error":"refused"})"))
        << key;
  }
  // A CA that cannot be parsed already fails in Connect, so the whole request fails instead of a
  // single query.
  settings.DecryptedSecureJSONData["tlsCACert"] = "damaged";
  settings.Updated += 1s;
  EXPECT_FAILS(Ask(settings, {Query("A", "quick")}), "failed to parse TLS CA PEM certificate");
}

}  // namespace
}  // namespace lumeris::backend::datasource
