/*
 * Runs the client against a real registry, with a back end whose failures and answers the tests
 * set. The fixture registers one plug-in with a back end and one without, and its clock stands
 * still, so durations are 0. The tests cover how failures are translated, what is measured and
 * logged, how frames get their names, and when a query is repeated. Replacements are begun and
 * ended by hand, from hooks that run while the client waits or the back end is being asked.
 */
#include "pkg/plugins/manager/client/client.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/on_wait.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/config/config.h"
#include "pkg/plugins/testkit/back_end.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::plugins::client {
namespace {

using backendplugin::HealthCheckFailedError;
using backendplugin::MethodNotImplementedError;
using backendplugin::PluginNotRegisteredError;
using backendplugin::PluginUnavailableError;
using plugins::testkit::BackEnd;

// Is none of the failures that the client knows by name, so it takes the fallback in `QueryData`
// and `CheckHealth`.
constexpr errors::Named ErrTimeout{"timeout"};

class PluginClientTest : public testing::Test {
 protected:
  // `source` can be asked, `panel` is registered but has no back end, and any other id is unknown.
  PluginClientTest() {
    MUST(registry.Add(plugins::testkit::NewPlugin("source", TypeDataSource, backEnd)));
    MUST(registry.Add(plugins::testkit::NewPlugin("panel", TypePanel)));
  }

  static backend::PluginContext To(std::string id) { return {.PluginID = std::move(id)}; }

  Result<backend::QueryDataResponse> Query(std::string id) {
    return client.QueryData(ctx, {.PluginContext = To(std::move(id))});
  }

  /// "name{labels} value" of what was measured.
  std::vector<std::string> Measured() const {
    std::vector<std::string> lines;
    for (const prom::Family& family : metrics.Gather()) {
      for (const prom::Series& series : family.Series) {
        // The manual clock doesn't move, so a histogram's sum is 0 while a counter shows the
        // number of calls: one query gives "source queryData 0" and "source queryData 1". The
        // status isn't shown.
        lines.push_back(text::Format("%s %s %v", series.Labels.at("plugin_id"), series.Labels.at("endpoint"),
                                     family.Type == prom::Type::Histogram ? series.Sum : series.Value));
      }
    }
    return lines;
  }

  const Context ctx;
  const std::shared_ptr<BackEnd> backEnd = std::make_shared<BackEnd>();
  lumeris::testkit::ManualClock clock;
  prom::Registry metrics;
  config::Cfg cfg;
  registry::InMemory registry;
  // Comes last because it keeps references to the members above, which must be built before it and
  // destroyed after it.
  Service client{registry, cfg, metrics, clock};
};

TEST_F(PluginClientTest, FailuresOfQueriesAreForAPIClients) {
  struct Case {
    std::string PluginID;
    std::optional<Error> Failure;
    Error Kind;
    Error Cause;
    const char* Text;
  };
  // The first two cases fail before any back end is asked, so they need no `Failure`. The third
  // wraps the known error to show that it is recognized by its cause, and that the prefix "no: "
  // is lost.
  const Case cases[] = {
      {"absent", {}, ErrPluginNotRegistered, PluginNotRegisteredError, "[plugin.notRegistered] plugin not registered"},
      {"panel", {}, ErrPluginUnavailable, PluginUnavailableError, "[plugin.unavailable] plugin unavailable"},
      {"source", errors::Format("no: %w", MethodNotImplementedError), ErrMethodNotImplemented,
       MethodNotImplementedError, "[plugin.notImplemented] method not implemented"},
      {"source", ErrTimeout, ErrPluginDownstreamError, ErrTimeout,
       "[plugin.downstreamError] failed to query data: timeout"},
  };
  for (const Case& each : cases) {
    // Set anew in each round, also to nothing, so that no case inherits the failure of the one
    // before.
    backEnd->Failure = each.Failure;
    const auto answer = Query(each.PluginID);
    EXPECT_FAILS(answer, each.Kind);
    EXPECT_FAILS(answer, each.Cause);
    EXPECT_FAILS(answer, std::string(each.Text));
  }
}

TEST_F(PluginClientTest, HealthChecksHideTheBackEndsOwnFailure) {
  const auto check = [this](std::string id) { return client.CheckHealth(ctx, {.PluginContext = To(std::move(id))}); };
  EXPECT_EQ(MUST(check("source")).Status, backend::HealthStatus::Ok);
  EXPECT_FAILS(check("absent"), PluginNotRegisteredError);
  EXPECT_FAILS(check("panel"), PluginUnavailableError);
  backEnd->Failure = MethodNotImplementedError;
  EXPECT_FAILS(check("source"), MethodNotImplementedError);
  backEnd->Failure = ErrTimeout;
  EXPECT_FAILS(check("source"), HealthCheckFailedError);
  // The word "timeout" must not appear here, whereas `QueryData` passes it on.
  EXPECT_FAILS(check("source"), std::string("failed to check plugin health: health check failed"));
}

TEST_F(PluginClientTest, APluginThatGoesIsAbsent) {
  // One object takes both roles: resources are sent to it directly, stream packets through
  // `stream`.
  class Sender final : public backend::CallResourceResponseSender, public backend::StreamPacketSender {
    Result<> Send(const backend::CallResourceResponse&) override { return {}; }
    Result<> Send(const backend::StreamPacket&) override { return {}; }
  } sender;
  backend::StreamSender stream(sender);
  const backend::PluginContext source = To("source");
  // Calls each of the client's seven methods once, so that they can be compared before and after
  // the plug-in goes.
  const auto statuses = [&] {
    return std::vector<Result<>>{
        Query("source").Status(),
        client.CallResource(ctx, {.PluginContext = source}, sender),
        client.CheckHealth(ctx, {.PluginContext = source}).Status(),
        client.CollectMetrics(ctx, {.PluginContext = source}).Status(),
        client.PublishStream(ctx, {.PluginContext = source}).Status(),
        client.RunStream(ctx, {.PluginContext = source}, stream),
        client.SubscribeStream(ctx, {.PluginContext = source}).Status(),
    };
  };
  for (const Result<>& status : statuses()) {
    EXPECT_OK(status);
  }
  // Streams aren't measured.
  EXPECT_THAT(Measured(),
              testing::UnorderedElementsAre("source queryData 0", "source callResource 0", "source checkHealth 0",
                                            "source collectMetrics 0", "source queryData 1", "source callResource 1",
                                            "source checkHealth 1", "source collectMetrics 1"));
  // The plug-in stays in the registry, so it is the mark on the plug-in itself that makes it
  // absent.
  MUST(backEnd->Decommission());
  for (const Result<>& status : statuses()) {
    EXPECT_FAILS(status, PluginNotRegisteredError);
  }
  // Four histograms and four counters, as before. A failure that was counted would have added a
  // series with the status `error`.
  EXPECT_EQ(Measured().size(), 8);
}

TEST_F(PluginClientTest, QueriesAreAskedAgainAfterAnUpdate) {
  int waits = 0;
  const CancelScope call = ctx.WithCancel();
  std::function<void()> whenWaiting;
  // Runs when the client is about to wait, and does there what another thread would do in the
  // server.
  const lumeris::testkit::OnWait observer([&] {
    ++waits;
    whenWaiting();
  });
  const auto query = [&] { return client.QueryData(call, {.PluginContext = To("source")}); };

  // The next update breaks off the second attempt.
  backEnd->Failure = PluginUnavailableError;
  registry.BeginReplacement("source", Never);
  // The first wait ends one replacement and begins the next, so the second attempt fails and waits
  // again. The second wait ends that one and clears the failure, and the third attempt succeeds:
  // two waits in all.
  whenWaiting = [&] {
    registry.EndReplacement("source");
    if (waits == 1) {
      registry.BeginReplacement("source", Never);
    } else {
      backEnd->Failure.reset();
    }
  };
  EXPECT_OK(query());
  EXPECT_EQ(waits, 2);

  // The update has ended before the failure is known.
  registry.BeginReplacement("source", Never);
  backEnd->OnQuery = [&] {
    backEnd->Failure = PluginUnavailableError;
    backEnd->OnQuery = [&] { backEnd->Failure.reset(); };
    // The count that the client read before this call is now out of date, so it asks again at
    // once. That second query clears the failure, and `waits` stays at 2.
    registry.EndReplacement("source");
  };
  EXPECT_OK(query());
  EXPECT_EQ(waits, 2);

  // Nobody waits without need, or for too long.
  backEnd->OnQuery = [] {};
  backEnd->Failure = PluginUnavailableError;
  EXPECT_FAILS(query(), PluginUnavailableError);
  // The deadline has already passed, so the replacement is still open but not worth waiting for.
  registry.BeginReplacement("source", Instant());
  EXPECT_FAILS(query(), PluginUnavailableError);
  // A replacement concerns its own plug-in: one of `panel` doesn't hold up queries to `source`.
  registry.BeginReplacement("panel", Never);
  EXPECT_FAILS(query(), PluginUnavailableError);
  EXPECT_EQ(waits, 2);
  registry.BeginReplacement("source", Never);
  // Cancelling breaks off the wait, and the caller gets that error instead of the back end's.
  whenWaiting = [&] { call.Cancel(); };
  EXPECT_FAILS(query(), ErrCanceled);
}

TEST_F(PluginClientTest, FramesAreNamedAfterTheirQuery) {
  const auto named = std::make_shared<data::Frame>();
  named->RefID = "own";
  // `A` has a frame without a name and one with its own. `B` has no frames at all, which must be
  // skipped.
  backEnd->Response.Responses = {{"A", {.Frames = data::Frames{std::make_shared<data::Frame>(), named}}}, {"B", {}}};
  const backend::QueryDataResponse response = MUST(Query("source"));
  const data::Frames& frames = *response.Responses.at("A").Frames;
  EXPECT_EQ(frames[0]->RefID, "A");
  EXPECT_EQ(frames[1]->RefID, "own");
}

TEST_F(PluginClientTest, LogsRequestsWhenAsked) {
  const lumeris::testkit::LogCapture log;
  MUST(Query("source"));
  EXPECT_THAT(log.Lines(), testing::IsEmpty());

  cfg.LogDatasourceRequests = true;
  backEnd->Failure = ErrTimeout;
  // Has neither a user nor a data source at first, so the first line lacks the fields that the
  // second one ends with.
  backend::PluginContext caller = To("source");
  EXPECT_FALSE(client.QueryData(ctx, {.PluginContext = caller}));
  caller.User = backend::User{.Login = "edna"};
  caller.DataSourceInstanceSettings = backend::DataSourceInstanceSettings{.UID = "u", .Name = "Main"};
  EXPECT_FALSE(client.QueryData(ctx, {.PluginContext = caller}));
  const std::string record =
      "logger=plugin.instrumentation level=info msg=\"Plugin Request Completed\" status=error duration=0s "
      "pluginId=source endpoint=queryData eventName=zephrin-data-egress insight_logs=true "
      "since_zephrin_request_started=0s";
  // Both lines lack `traceID`, since the context carries no trace.
  EXPECT_THAT(log.Lines(), testing::ElementsAre(record, record + " uname=edna dsName=Main dsUID=u"));
}

}  // namespace
}  // namespace lumeris::plugins::client
