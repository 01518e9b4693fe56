/*
 * Checks live messaging across servers and over the life of a data source, with whole consoles
 * running in real time. In the first test two consoles share one Redis server: one side publishes
 * or pushes, the other subscribes or asks, so each answer has to cross between them. The second
 * test follows a stream of the test data source while that source is renamed and then deleted, and
 * reads the log to see when the stream is run anew and when it ends.
 */
#include "base/redis/testkit/server.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/live.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/live/managedstream/managedstream.h"
#include "plugin-sdk/data/field.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::api {
namespace {

using hub::testkit::LiveClient;
using testing::HasSubstr;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

// The cookies of the caller go into the handshake, which makes the connection that user's own.
LiveClient Connect(Console& console, const Caller& caller) {
  http::Header header;
  for (const auto& [name, value] : caller.Cookies) {
    header.Add("Cookie", text::Concat(name, "=", value));
  }
  return LiveClient(text::Concat("ws://", console.Address(), "/api/live/ws"), header);
}

std::string Subscribe(std::string_view channel) {
  return text::Format(R"({"id":1,"do":"subscribe","channel":"%s"})", channel);
}

TEST(LiveServers, AreOneToTheirUsers) {
  redis::testkit::Server redis;
  const std::string settings = text::Concat("[live]\nha_engine = redis\nha_engine_address = ", redis.Address());
  Console first(Console::Options{.Settings = settings, .RealTime = true});
  // Both consoles get the same settings and thus the same Redis; `Beside` sets the second one up
  // next to the first.
  Console second({.Settings = settings, .Beside = &first, .RealTime = true});
  Caller here = first.As(first.Admin());
  Caller there = second.As(second.Admin());

  // The subscriber sits on the second server and the publisher on the first, so the message read
  // below must have passed through Redis.
  LiveClient client = Connect(second, there);
  EXPECT_EQ(client.Ask(Subscribe("1/zephrin/broadcast/news")), R"({"id":1})");
  EXPECT_THAT(here.Post("/api/live/publish", R"({"channel":"zephrin/broadcast/news","data":{"a":1}})"),
              Answered(200, "{}"));
  EXPECT_EQ(client.Read(), R"({"event":"message","channel":"1/zephrin/broadcast/news","data":{"a":1}})");

  EXPECT_EQ(client.Ask(Subscribe("1/zephrin/dashboard/gitops")), R"({"id":1})");
  // The only subscriber is connected to the other server, yet this one reports the channel as
  // active.
  EXPECT_THAT(here.Get("/api/live/info/zephrin/dashboards/gitops"), Answered(200, R"({"active":true})"));

  // The frame is pushed before anyone subscribes. The subscriber on the other server still gets
  // it, in the answer to its subscription, so the latest frame has to be shared as well.
  const auto stream = first.Services().Live->ManagedStreams->GetOrCreateStream(1, "stream", "s");
  MUST(stream->Push({}, "cpu", *data::NewFrame("cpu", {data::NewField<double>("load", {}, {0.5})})));
  EXPECT_THAT(client.Ask(Subscribe("1/stream/s/cpu")), HasSubstr("[[0.5]]"));
  // A rate of 1 stands for the single push, which was made on the first server and is counted on
  // the second.
  EXPECT_THAT(there.Get("/api/live/list").Body, HasSubstr(R"({"channel":"stream/s/cpu","minute_rate":1,)"));

  // Without Redis, requests fail openly instead of answering from what one server knows by itself.
  redis.Stop();
  EXPECT_THAT(here.Get("/api/live/list"), testkit::Says(500, "Internal Server Error"));
  EXPECT_THAT(here.Post("/api/live/publish", R"({"channel":"zephrin/broadcast/news","data":1})"),
              testkit::Says(500, "Internal Server Error"));
  // A console that cannot reach its Redis does not start at all: the constructor throws.
  EXPECT_THROW(Console(Console::Options{.Settings = settings, .Beside = &first}), errors::HardFailure);
}

TEST(LiveStreams, FollowTheirDataSource) {
  // Declared before the console, so it is still there while the console shuts down.
  const testkit::LogCapture log;
  Console console(Console::Options{.RealTime = true});
  Caller admin = console.As(console.Admin());
  // Only the name varies. The uid stays "t", and with it the channel that the client subscribes
  // to.
  const std::string source = R"({"name":"%s","uid":"t","type":"testdata","access":"proxy"})";
  EXPECT_THAT(admin.Post("/api/datasources", text::Format(source, "old")), Answered(200));
  LiveClient client = Connect(console, admin);
  EXPECT_THAT(client.Ask(Subscribe("1/ds/t/random-20Hz-stream")), HasSubstr(R"({"id":1,"data":{"schema":)"));
  EXPECT_THAT(client.Read(), HasSubstr(R"({"event":"message","channel":"1/ds/t/random-20Hz-stream","data":)"));

  EXPECT_THAT(admin.Put("/api/datasources/uid/t", text::Format(source, "new")), Answered(200));
  // The change of the source makes the stream run a second time. The client keeps its subscription
  // and goes on reading, and no clean end is logged.
  EXPECT_SOON(log.Find("New stream call"), testing::SizeIs(testing::Ge(2)));
  EXPECT_THAT(client.Read(), HasSubstr(R"("event":"message")"));
  EXPECT_TRUE(log.Find("Stream cleanly finished").empty());

  EXPECT_THAT(admin.Delete("/api/datasources/uid/t"), Answered(200));
  // Only the deletion lets the stream finish, and it does so once.
  EXPECT_SOON(log.Find("Stream cleanly finished"), testing::SizeIs(1));
}

}  // namespace
}  // namespace lumeris::api
