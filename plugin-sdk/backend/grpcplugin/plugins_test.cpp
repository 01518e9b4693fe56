/*
 * Tries the four services between two processes, with a Python peer at the other end, over TCP and
 * over Unix sockets. OurHost calls a plug-in served by the peer; OurPlugIn serves TestPlugin to
 * the peer as host. Both plug-ins behave alike, so what TestPlugin does for the paths "flood",
 * "crowd", "wait" and "ended" also explains what the tests of OurHost expect. Counts and signals
 * in the plug-in, read back through further calls, show a test the state of the far side.
 */
#include "plugin-sdk/backend/grpcplugin/plugins.h"

#include <atomic>

#include "base/crypto/random.h"
#include "base/net/listener.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::backend::grpcplugin {
namespace {

using namespace pluginv2;
using net::Network;

/// More calls than an HTTP/2 peer commonly allows on one connection.
constexpr int Crowd = 300;
constexpr size_t PacketSize = 64 << 10;

/// Behaves like the plug-in of testdata/peer.py.
class TestPlugin final : public DataServer, public DiagnosticsServer, public ResourceServer, public StreamServer {
 public:
  Result<QueryDataResponse> QueryData(const Context& /*ctx*/, const QueryDataRequest& request) override {
    QueryDataResponse response;
    for (const DataQuery& query : request.queries()) {
      DataResponse& answer = (*response.mutable_responses())[query.refid()];
      // The query comes back as its own answer, with its JSON as the frame and its type as the
      // error.
      answer.add_frames(query.json());
      answer.set_error(query.querytype());
    }
    return response;
  }

  Result<CheckHealthResponse> CheckHealth(const Context& /*ctx*/, const CheckHealthRequest& request) override {
    CheckHealthResponse response;
    response.set_status(CheckHealthResponse::ERROR);
    response.set_message(request.plugincontext().user().login());
    response.set_jsondetails(request.headers().at("name"));
    return response;
  }

  Result<CollectMetricsResponse> CollectMetrics(const Context& /*ctx*/, const CollectMetricsRequest& request) override {
    CollectMetricsResponse response;
    response.mutable_metrics()->set_prometheus(text::Format("org %d", request.plugincontext().orgid()));
    return response;
  }

  Result<> CallResource(const CallResourceRequest& request, Resource_CallResourceServer& sender) override {
    CallResourceResponse response;
    response.set_code(201);
    *response.mutable_headers() = request.headers();
    // Code and headers go first and the body in a message of its own, so a caller has to read
    // twice before it gets to the status.
    TRY(sender.Send(response));
    response.Clear();
    response.set_body(request.body());
    TRY(sender.Send(response));
    // The status follows both messages. Its percent sign and umlaut must survive the encoding that
    // gRPC uses for status texts.
    return request.path() == "fail" ? grpc::Status(grpc::Code::NotFound, "100% für nichts") : Result<>();
  }

  Result<SubscribeStreamResponse> SubscribeStream(const Context& ctx, const SubscribeStreamRequest& request) override {
    // Waits until a RunStream call with "wait" has ended, so an answer proves that the plug-in
    // noticed the end.
    TRY(request.path() == "ended" ? Ended.Wait(ctx) : Result<>());
    SubscribeStreamResponse response;
    response.set_status(SubscribeStreamResponse::PERMISSION_DENIED);
    response.set_data(std::to_string(sent));
    return response;
  }

  Result<PublishStreamResponse> PublishStream(const Context& ctx, const PublishStreamRequest& request) override {
    if (request.path() == "crowd") {
      // No call gets its answer before all 300 have arrived, so a peer that held some back until
      // others were done would hang.
      ++arrived == Crowd ? allArrived.Set() : TRY(allArrived.Wait(ctx));
    }
    PublishStreamResponse response;
    response.set_status(PublishStreamResponse::NOT_FOUND);
    response.set_data(request.data());
    return response;
  }

  Result<> RunStream(const RunStreamRequest& request, Stream_RunStreamServer& sender) override {
    StreamPacket packet;
    packet.set_data(request.path() == "flood" ? std::string(PacketSize, '\0') : request.data());
    while (request.path() == "flood") {
      // Counted before the send, so a packet that is stuck in Send is included. The loop ends only
      // when Send fails.
      sent++;
      TRY(sender.Send(packet));
    }
    if (request.path() != "wait") {
      return sender.Send(packet);
    }
    // Rounds the time left to whole hours: of a limit of 100 h a little less remains on arrival,
    // and the added half hour makes that 100, where plain division would give 99.
    packet.set_data(std::to_string((sender.Ctx().Deadline() - tasks::Clock::System().Monotonic() + 30min) / 60min));
    TRY(sender.Send(packet));
    const Error end = tasks::WaitForEnd(sender.Ctx());
    Ended.Set();
    return end;
  }

  tasks::Signal Ended;

 private:
  std::atomic<int> sent = 0;
  std::atomic<int> arrived = 0;
  tasks::Signal allArrived;
};

class PeerTest : public testing::TestWithParam<Network> {
 protected:
  testkit::Command Python(const std::string& role) const {
    // The peer gets the network as part of the target, whereas our channel takes it separately.
    const std::string target = GetParam() == Network::Unix ? "unix:" + address : address;
    return {.Arguments = {"/usr/bin/python3", "plugin-sdk/backend/grpcplugin/testdata/peer.py", folder.Path(), target,
                          role}};
  }

  // Bounds the calls, so that a hang becomes a failure.
  const CancelScope ctx = Context().WithTimeout(5min);
  const testkit::TempFolder folder;
  const std::string address =
      GetParam() == Network::Unix ? folder / "socket" : text::Format("127.0.0.1:%d", testkit::FreePort());
};

class OurHost : public PeerTest {
 protected:
  // The members have started the process by now; without the wait, a first call could come before
  // the peer listens.
  OurHost() { plugin->AwaitOutput("listening"); }

  void ExpectEcho(size_t size) const {
    QueryDataRequest request;
    DataQuery& query = *request.add_queries();
    query.set_refid("A");
    query.set_querytype("bad");
    query.set_json(crypto::RandomBytes(size));
    const QueryDataResponse response = MUST(data.QueryData(ctx, request));
    // Compared within EXPECT_TRUE, because EXPECT_EQ would print both values on failure, and they
    // can be 64 MiB each.
    EXPECT_TRUE(response.responses().at("A").frames(0) == query.json());
    EXPECT_EQ(response.responses().at("A").error(), "bad");
  }

  template <class Request>
  static Request At(const std::string& path, const std::string& payload = "") {
    Request request;
    request.set_path(path);
    request.set_data(payload);
    return request;
  }

  // Optional, so that a test can end the process early with reset().
  std::optional<testkit::Process> plugin{Python("serve")};
  grpc::Channel channel{GetParam(), address};
  const DataClient data = DataGRPCPlugin::GRPCClient(channel);
  const DiagnosticsClient diagnostics = DiagnosticsGRPCPlugin::GRPCClient(channel);
  const ResourceClient resources = ResourceGRPCPlugin::GRPCClient(channel);
  const StreamClient streams = StreamGRPCPlugin::GRPCClient(channel);
};

TEST_P(OurHost, CallsAllMethods) {
  ExpectEcho(10);

  CheckHealthRequest health;
  health.mutable_plugincontext()->mutable_user()->set_login("ann");
  (*health.mutable_headers())["name"] = "{}";
  EXPECT_EQ(MUST(diagnostics.CheckHealth(ctx, health)).ShortDebugString(),
            R"(status: ERROR message: "ann" jsonDetails: "{}")");
  CollectMetricsRequest metrics;
  metrics.mutable_plugincontext()->set_orgid(7);
  EXPECT_EQ(MUST(diagnostics.CollectMetrics(ctx, metrics)).metrics().prometheus(), "org 7");

  CallResourceRequest resource;
  (*resource.mutable_headers())["name"].add_values("z");
  resource.set_body("body");
  Resource_CallResourceClient answer = MUST(resources.CallResource(ctx, resource));
  EXPECT_EQ(MUST(answer.Recv()).ShortDebugString(), R"(code: 201 headers { key: "name" value { values: "z" } })");
  EXPECT_EQ(MUST(answer.Recv()).body(), "body");
  // End of file stands for a status of OK after the last message.
  EXPECT_FAILS(answer.Recv(), io::ErrEOF);

  EXPECT_EQ(MUST(streams.SubscribeStream(ctx, {})).status(), SubscribeStreamResponse::PERMISSION_DENIED);
  EXPECT_EQ(MUST(streams.PublishStream(ctx, At<PublishStreamRequest>("", "1"))).ShortDebugString(),
            R"(status: NOT_FOUND data: "1")");
  Stream_RunStreamClient packets = MUST(streams.RunStream(ctx, At<RunStreamRequest>("", "2")));
  EXPECT_EQ(MUST(packets.Recv()).data(), "2");
  EXPECT_FAILS(packets.Recv(), io::ErrEOF);
}

TEST_P(OurHost, MakesManyCallsAtOnce) {
  tasks::Group callers(ctx);
  for (int i = 0; i < Crowd; i++) {
    // The number is copied into each task, because i moves on while they run.
    callers.Start([this, number = std::to_string(i)](const Context& running) -> Result<> {
      const auto response = TRY(streams.PublishStream(running, At<PublishStreamRequest>("crowd", number)));
      EXPECT_EQ(response.data(), number);
      return {};
    });
  }
  EXPECT_OK(callers.Wait());
}

TEST_P(OurHost, MovesAHugeMessageBesideAStalledStream) {
  Stream_RunStreamClient flood = MUST(streams.RunStream(ctx, At<RunStreamRequest>("flood")));
  // One packet is read, and then the stream is left alone while the echo uses the same channel.
  ASSERT_OK(flood.Recv());
  ExpectEcho(64 << 20);
  const size_t sent = std::stoul(MUST(streams.SubscribeStream(ctx, {})).data());
  // 5 MiB are 80 packets of 64 KiB, so fewer than 80 may have been sent: the sender must be held
  // up while nobody reads.
  EXPECT_LT(sent * PacketSize, 5U << 20);
  // Together with the first packet this reads 101 more than were counted, so the stream must start
  // moving again.
  for (size_t i = 0; i < sent + 100; i++) {
    ASSERT_EQ(MUST(flood.Recv()).data().size(), PacketSize);
  }
}

TEST_P(OurHost, TellsItsDeadlineAndCancelsWithoutBeingAskedToRead) {
  const CancelScope limited = Context().WithTimeout(100 * 60min);
  Stream_RunStreamClient stream = MUST(streams.RunStream(limited, At<RunStreamRequest>("wait")));
  EXPECT_EQ(MUST(stream.Recv()).data(), "100");
  // The stream is still running, so "ended" cannot be answered yet and the 20 ms run out.
  const Result<> late = streams.SubscribeStream(ctx.WithTimeout(20ms), At<SubscribeStreamRequest>("ended")).Status();
  ASSERT_FAILS(late, ErrDeadlineExceeded);
  EXPECT_EQ(grpc::CodeOf(late.Err()), grpc::Code::DeadlineExceeded);

  limited.Cancel();
  // Returns only once the plug-in has seen the cancellation, with no Recv in between to help.
  EXPECT_OK(streams.SubscribeStream(ctx, At<SubscribeStreamRequest>("ended")));
  EXPECT_FAILS(stream.Recv(), ErrCanceled);
  EXPECT_FAILS(stream.Recv(), "gRPC status 1 (CANCELLED): context canceled");
}

TEST_P(OurHost, CancelsAStreamThatIsDropped) {
  // The stream client is a temporary and is destroyed at the end of this statement. Its Recv makes
  // sure that the handler was running by then.
  EXPECT_OK(MUST(streams.RunStream(ctx, At<RunStreamRequest>("wait"))).Recv());
  EXPECT_OK(streams.SubscribeStream(ctx, At<SubscribeStreamRequest>("ended")));
}

TEST_P(OurHost, GetsTheMessagesBeforeAnErrorStatus) {
  CallResourceRequest request;
  request.set_path("fail");
  Resource_CallResourceClient answer = MUST(resources.CallResource(ctx, request));
  EXPECT_OK(answer.Recv());
  EXPECT_OK(answer.Recv());
  EXPECT_FAILS(answer.Recv(), "gRPC status 5 (NOT_FOUND): 100% für nichts");
}

TEST_P(OurHost, FindsAKilledPlugInUnavailable) {
  Stream_RunStreamClient stream = MUST(streams.RunStream(ctx, At<RunStreamRequest>("wait")));
  EXPECT_OK(stream.Recv());
  plugin.reset();
  EXPECT_EQ(grpc::CodeOf(stream.Recv().Err()), grpc::Code::Unavailable);
  EXPECT_EQ(grpc::CodeOf(data.QueryData(ctx, {}).Err()), grpc::Code::Unavailable);
}

class OurPlugIn : public PeerTest {
 protected:
  OurPlugIn() {
    DataGRPCPlugin{&plugin}.GRPCServer(*server);
    DiagnosticsGRPCPlugin{&plugin}.GRPCServer(*server);
    ResourceGRPCPlugin{&plugin}.GRPCServer(*server);
    StreamGRPCPlugin{&plugin}.GRPCServer(*server);
    // Serving starts after all four services are registered, and the listener already exists, so
    // the peer can connect from here on.
    serving.Start([this](const Context&) { return server->Serve(*listener); });
  }
  // Makes Serve return before the members are destroyed, since the task in serving uses the server
  // and the listener.
  ~OurPlugIn() override { server->Close(); }

  TestPlugin plugin;
  const std::unique_ptr<net::Listener> listener = MUST(net::Listen(ctx, GetParam(), address));
  const std::unique_ptr<grpc::Server> server = MUST(grpc::Server::New());
  tasks::Group serving;
};

TEST_P(OurPlugIn, SatisfiesAnotherLibrarysHost) {
  for (const char* scenario : {"all_methods", "many_calls", "huge_message_beside_stalled_stream",
                               "cancellation_and_deadline", "status_within_stream"}) {
    // One plugin serves all scenarios, and its counts are not reset between them.
    const testkit::Outcome outcome = testkit::Run(Python(scenario));
    EXPECT_EQ(outcome.Status, 0) << scenario << "\n" << outcome.Output;
  }
  EXPECT_OK(server->Shutdown(ctx));
}

TEST_P(OurPlugIn, NoticesAKilledHost) {
  // The process is a temporary, so the host is gone after this statement, and only the end of its
  // stream can set Ended.
  testkit::Process(Python("wait_to_be_killed")).AwaitOutput("waiting");
  EXPECT_OK(plugin.Ended.Wait(ctx));
}

const auto Networks = testing::Values(Network::TCP, Network::Unix);
const auto NameOf = [](const auto& info) { return std::string(net::NetworkName(info.param)); };
// Each test of both classes runs once per network, with the network's name added to its own.
INSTANTIATE_TEST_SUITE_P(On, OurHost, Networks, NameOf);
INSTANTIATE_TEST_SUITE_P(On, OurPlugIn, Networks, NameOf);

}  // namespace
}  // namespace lumeris::backend::grpcplugin
