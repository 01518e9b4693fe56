/*
 * Runs real child processes, mostly small shell scripts, and checks how the plug-in object starts,
 * calls, loses, restarts and stops them. Some scripts are full peers that answer gRPC calls.
 * Others only claim to listen, at the address of a listener that the fixture opens, which suffices
 * where no call has to be answered. What a process does on its own is awaited with EXPECT_SOON,
 * since it shows with a delay.
 */
#include "pkg/plugins/backendplugin/grpcplugin/grpc_plugin.h"

#include <csignal>

#include "base/crypto/random.h"
#include "base/grpc/status.h"
#include "base/net/listener.h"
#include "base/tasks/group.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/backendplugin/pluginextensionv2/grpc_client.h"
#include "pkg/plugins/backendplugin/secretsmanagerplugin/grpc_client.h"
#include "pkg/plugins/testkit/process.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::grpcplugin {
namespace {

using backendplugin::MethodNotImplementedError;
using backendplugin::PluginUnavailableError;
using plugins::testkit::PeerScript;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

// Keeps what a call sends back, in order, for both kinds of stream.
struct Answers final : backend::CallResourceResponseSender, backend::StreamPacketSender {
  Result<> Send(const backend::CallResourceResponse& response) override {
    Responses.push_back(response);
    // The response is stored before the count is compared, so FailAt counts from 1 and the refused
    // response is kept too. With 0 nothing is refused, as the size is at least 1 here.
    return Responses.size() == FailAt ? Result<>(io::ErrTooLarge) : Result<>();
  }
  Result<> Send(const backend::StreamPacket& packet) override {
    Packets.push_back(packet.Data);
    return {};
  }

  std::vector<backend::CallResourceResponse> Responses;
  std::vector<std::string> Packets;
  size_t FailAt = 0;
};

class GRPCPluginTest : public testing::Test {
 protected:
  std::shared_ptr<backendplugin::Plugin> New(const std::string& script, std::vector<std::string> environment = {},
                                             std::function<void(const std::shared_ptr<grpc::Channel>&)> onStart = {}) {
    // Each script gets a file of its own, because one test may make several plug-ins in the same
    // folder.
    const std::string path =
        plugins::testkit::WriteExecutable(folder, text::Format("plugin-%d", ++executables), script);
    const auto factory = NewFactory({.ExecutablePath = path, .OnStart = std::move(onStart)}, tracer);
    return MUST(factory("x", log::New("plugin.x"), std::move(environment)));
  }

  std::shared_ptr<backendplugin::Plugin> Started(const std::string& services,
                                                 std::vector<std::string> environment = {}) {
    auto plugin = New(PeerScript(services), std::move(environment));
    MUST(plugin->Start(ctx));
    return plugin;
  }

  /// The script of a process that claims to listen, and then runs `rest`.
  std::string Listening(const std::string& rest = "exec sleep 1000") const {
    // The address belongs to the fixture's listener. A connection to it succeeds, although the
    // script opens no port itself.
    return text::Format("echo '1|2|tcp|%s|grpc'; ", listener->Addr().String()) + rest;
  }

  const CancelScope ctx = Context().WithTimeout(5min);
  const lumeris::testkit::TempFolder folder;
  // Plug-ins hold a reference to the tracer. They are locals of the tests and so are gone before
  // the fixture's members are.
  tracing::testkit::RecordingTracer tracer;
  // With port 0 the system picks a free port, so tests that run at the same time don't collide.
  const std::unique_ptr<net::Listener> listener = MUST(net::Listen({}, net::Network::TCP, "127.0.0.1:0"));
  int executables = 0;
};

TEST_F(GRPCPluginTest, CarriesAllCalls) {
  // The first round passes a variable that has nothing to do with sockets, the second names a
  // socket path in the folder. The same calls must work both ways.
  for (const std::string socket : {"", "ZQ_PLUGIN_SOCKET="}) {
    const testkit::LogCapture capture;
    const auto plugin = Started("Data Diagnostics Resource Stream", {socket.empty() ? "A=1" : socket + (folder / "s")});

    const std::string values = R"({"values": [1.5, null]})";
    // One query succeeds and the other fails. The error belongs to B's response and must not make
    // the whole call fail.
    const auto data = MUST(plugin->QueryData(
        ctx, {.Queries = {{.RefID = "A", .JSON = values}, {.RefID = "B", .JSON = R"({"error": "no"})"}}}));
    EXPECT_THAT(
        data::testkit::FrameText(*data.Responses.at("A").Frames->at(0)),
        AllOf(HasSubstr("\"numbers\""), HasSubstr(R"("value" []*float64 {"made":"elsewhere"} null: 1.5 null)")));
    EXPECT_EQ(data.Responses.at("B").Error->Text(), "no");

    const auto health = MUST(
        plugin->CheckHealth(ctx, {.PluginContext = {.User = backend::User{.Login = "ann"}}, .Headers = {{"X", "y"}}}));
    EXPECT_EQ(health.Status, backend::HealthStatus::Ok);
    // The message is the value of the header sent above, which shows that headers reach the
    // process.
    EXPECT_EQ(health.Message, "y");
    EXPECT_EQ(MUST(plugin->CollectMetrics(ctx, {})).PrometheusMetrics, "up 1\n");

    Answers answers;
    // 5 << 20 bytes are 5 MiB, more than the 4 MiB that gRPC accepts in a message by default.
    const std::string body = crypto::RandomBytes(5 << 20);
    const tracing::ScopedSpan span = tracer.Start(ctx, "test");
    MUST(plugin->CallResource(span.Context(), {.Method = "PUT", .URL = "a?b", .Body = body}, answers));
    ASSERT_EQ(answers.Responses.size(), 3U);
    EXPECT_EQ(answers.Responses[0].Status, 201);
    // The third value is the trace of the span opened above. It gets to the process through the
    // metadata that the interceptor adds to each call.
    EXPECT_THAT(answers.Responses[0].Headers["X"],
                ElementsAre("PUT", "a?b", tracing::TraceIDFromContext(span.Context(), false)));
    // Compared as a truth value, so that a mismatch doesn't print 5 MiB.
    EXPECT_TRUE(answers.Responses[2].Body == body);

    EXPECT_EQ(MUST(plugin->SubscribeStream(ctx, {.Data = "2"})).InitialData->Data(), "2");
    EXPECT_EQ(MUST(plugin->PublishStream(ctx, {.Data = "3"})).Status, backend::PublishStreamStatus::NotFound);
    backend::StreamSender sender(answers);
    EXPECT_OK(plugin->RunStream(ctx, {.Data = "4"}, sender));
    EXPECT_FAILS(plugin->RunStream(ctx, {.Data = "{"}, sender), backend::ErrInvalidJSON);
    // The first run sent "1" and "4". The second sent "1" and then "{", which the sender refused
    // as invalid JSON before it got to `answers`.
    EXPECT_THAT(answers.Packets, ElementsAre("1", "4", "1"));

    MUST(plugin->Stop(ctx));
    EXPECT_THAT(capture.Lines(), Contains("logger=plugin.x level=debug msg=\"Health was asked for\" user=ann"));
  }
}

TEST_F(GRPCPluginTest, PluginsMayLeaveOutServices) {
  // The peer offers resources alone, so the other calls show how each treats a missing service:
  // health and metrics give plain results, QueryData and RunStream the common error, and
  // SubscribeStream the bare gRPC status.
  const auto plugin = Started("Resource");
  EXPECT_EQ(MUST(plugin->CheckHealth(ctx, {})).Message, "Health check not implemented");
  EXPECT_EQ(MUST(plugin->CollectMetrics(ctx, {})).PrometheusMetrics, "");
  EXPECT_FAILS(plugin->QueryData(ctx, {}), MethodNotImplementedError);
  Answers answers;
  backend::StreamSender sender(answers);
  EXPECT_FAILS(plugin->RunStream(ctx, {}, sender), MethodNotImplementedError);
  EXPECT_EQ(grpc::CodeOf(plugin->SubscribeStream(ctx, {}).Err()), grpc::Code::Unimplemented);

  // The second response is refused, so the call must return the sender's error and ask for no
  // third one.
  answers.FailAt = 2;
  EXPECT_FAILS(plugin->CallResource(ctx, {}, answers), io::ErrTooLarge);
  EXPECT_EQ(answers.Responses.size(), 2U);
}

TEST_F(GRPCPluginTest, TheProcessGetsItsEnvironment) {
  const lumeris::testkit::ScopedEnv ours("SHARED", "server");
  const std::string file = folder / "environment";
  // In /proc the entries are separated by null bytes, which tr turns into line ends. The file is
  // written before the handshake, so it is complete when Start returns.
  const auto plugin = New("tr '\\0' '\\n' < /proc/$$/environ > " + file + "; " + Listening(),
                          {"FIRST=1", "SHARED=plugin", "PLUGIN_MIN_PORT=1"});
  MUST(plugin->Start(ctx));
  const std::string environment = MUST(os::ReadFile(file));
  // The given entries come first and the fixed ones last. SHARED was given and is also set in the
  // server, whose value wins, and the given PLUGIN_MIN_PORT=1 has made way for 10000.
  EXPECT_THAT(environment, testing::StartsWith("FIRST=1\n"));
  EXPECT_THAT(environment, HasSubstr("\nSHARED=server\n"));
  EXPECT_EQ(text::Count(environment, "SHARED="), 1U);
  EXPECT_THAT(environment, testing::EndsWith("\nzephrin_plugin_type=datasource\nPLUGIN_MIN_PORT=10000\n"
                                             "PLUGIN_MAX_PORT=25000\nPLUGIN_PROTOCOL_VERSIONS=2\n"));
}

TEST_F(GRPCPluginTest, RenderersAndSecretsManagersAnswerToo) {
  std::shared_ptr<grpc::Channel> channel;
  // OnStart is the way to the channel for clients that don't go through the plug-in object.
  // `channel` is declared first because the callback refers to it.
  const auto plugin = New(PeerScript("Renderer SecretsManager"), {}, [&](const auto& started) { channel = started; });
  MUST(plugin->Start(ctx));

  pluginextensionv2::RendererGRPCClient renderer(channel);
  EXPECT_EQ(MUST(renderer.Render(ctx, {.Url = "u",
                                       .Width = 3,
                                       .Height = 4,
                                       .DeviceScaleFactor = 1.5,
                                       .FilePath = folder / "image",
                                       .Headers = {{"H", {"1", "2"}}}}))
                .Error,
            "");
  EXPECT_EQ(MUST(os::ReadFile(folder / "image")), "u 3x4*1.5 H=1,H=2");
  const auto csv = MUST(renderer.RenderCSV(ctx, {.Domain = "d", .Timeout = 7}));
  // The error here is part of the answer. The call itself succeeds, so MUST lets it through.
  EXPECT_EQ(csv.Error + " " + csv.FileName, "7s are too short d.csv");
  EXPECT_EQ(grpc::CodeOf(renderer.Sanitize(ctx, {}).Err()), grpc::Code::Unimplemented);

  secretsmanagerplugin::SecretsManagerGRPCClient secrets(channel);
  const secretsmanagerplugin::Key key{1, "a", "t"};
  const secretsmanagerplugin::Key renamed{1, "b", "t"};
  EXPECT_FALSE(MUST(secrets.GetSecret(ctx, {key})).Exists);
  // A refusal also arrives as text within a successful answer. The secret is not stored by it, and
  // the next line sets it anew.
  EXPECT_EQ(MUST(secrets.SetSecret(ctx, {key, "refused"})).UserFriendlyError, "The vault is sealed");
  MUST(secrets.SetSecret(ctx, {key, "s"}));
  MUST(secrets.SetSecret(ctx, {{2, "b", "t"}, "other"}));
  EXPECT_EQ(MUST(secrets.GetSecret(ctx, {key})).DecryptedValue, "s");
  MUST(secrets.RenameSecret(ctx, {key, "b"}));
  EXPECT_THAT(MUST(secrets.ListSecrets(ctx, {renamed})).Keys, ElementsAre(renamed));
  // With `true` the list goes beyond the given key and holds both secrets. After one is deleted,
  // the other is left.
  EXPECT_EQ(MUST(secrets.ListSecrets(ctx, {renamed, true})).Keys.size(), 2U);
  MUST(secrets.DeleteSecret(ctx, {renamed}));
  const auto items = MUST(secrets.GetAllSecrets(ctx)).Items;
  ASSERT_EQ(items.size(), 1U);
  EXPECT_EQ(items[0].Value, "other");
}

TEST_F(GRPCPluginTest, ABadStartSaysWhy) {
  // Each script fails at another step: a line that is no handshake, output without a line's end,
  // an old protocol, an address where nobody listens, and an exit before the handshake.
  const std::pair<std::string, std::string> cases[] = {
      {"echo hello; exec sleep 1000", "unrecognized plugin handshake: \"hello\""},
      {"exec yes | tr -d '\\n'", "unrecognized plugin handshake"},
      {"echo '1|1|tcp|127.0.0.1:1|grpc'; exec sleep 1000", "plugin protocol version not supported"},
      {"echo '1|2|unix|/nowhere|grpc'; exec sleep 1000", "failed to connect to plugin"},
      {"echo broken >&2; exit 1", "plugin exited before we could connect"},
  };
  for (const auto& [script, error] : cases) {
    const auto plugin = New(script);
    EXPECT_FAILS(plugin->Start(ctx), HasSubstr(error));
    // The process could be created, so a failure after that counts as exited, unlike the missing
    // executable below.
    EXPECT_TRUE(plugin->Exited()) << script;
    EXPECT_FAILS(plugin->QueryData(ctx, {}), PluginUnavailableError);
  }
  // This script never writes a handshake, so the wait ends with the deadline of the context.
  EXPECT_FAILS(New("exec sleep 1000")->Start(ctx.WithTimeout(1ms)),
               std::string("timeout while waiting for plugin to start"));
  // Trying this one again would not help.
  const auto missing = MUST(NewFactory({.ExecutablePath = folder / "missing"}, tracer)("x", {}, {}));
  EXPECT_FAILS(missing->Start(ctx), os::ErrNotExist);
  EXPECT_FALSE(missing->Exited());
}

TEST_F(GRPCPluginTest, AProcessThatEndsIsMissedAtOnceAndCanBeStartedAgain) {
  const auto plugin = Started("Diagnostics");
  // The peer reports its process number in the details of its health answer.
  const auto pid = [&] { return std::stoi(MUST(plugin->CheckHealth(ctx, {})).JSONDetails); };
  const pid_t first = pid();
  kill(first, SIGKILL);
  EXPECT_SOON(plugin->Exited(), true);
  EXPECT_FAILS(plugin->CheckHealth(ctx, {}), PluginUnavailableError);
  // No Stop is needed first, since a start drops the process that has ended.
  MUST(plugin->Start(ctx));
  EXPECT_NE(pid(), first);
}

TEST_F(GRPCPluginTest, OnlyAProcessThatHasEndedByItselfIsRestarted) {
  const std::string process = folder / "process";
  // The script notes its process number, then fails as long as the file "broken" exists. `exec`
  // keeps the number, so the one noted is that of the sleeping process.
  const auto plugin = New("echo $$ >" + process + "; [ ! -e " + (folder / "broken") + " ] || exit 1; " + Listening());
  EXPECT_FALSE(MUST(plugin->Restart(ctx))) << "it was never started";
  const auto kill = [&] {
    ::kill(std::stoi(MUST(os::ReadFile(process))), SIGKILL);
    // Restart does nothing until the end has been noticed, so the next step has to wait for that.
    EXPECT_SOON(plugin->Exited(), true);
  };
  MUST(plugin->Start(ctx));
  EXPECT_FALSE(MUST(plugin->Restart(ctx)));
  kill();
  folder.Write("broken", "");
  // The restart fails, but the plug-in stays wanted. That is why the next Restart, with the file
  // gone, succeeds without a Start.
  EXPECT_FALSE(plugin->Restart(ctx).Ok());
  MUST(os::Remove(folder / "broken"));
  EXPECT_TRUE(MUST(plugin->Restart(ctx)));
  EXPECT_FALSE(plugin->Exited());

  kill();
  MUST(plugin->Stop(ctx));
  // The process was killed before the stop, but the stop is what counts: it says that nobody wants
  // the plug-in any more.
  EXPECT_FALSE(MUST(plugin->Restart(ctx))) << "it was stopped";
  MUST(plugin->Start(ctx));
  kill();
  EXPECT_TRUE(MUST(plugin->Restart(ctx)));
}

TEST_F(GRPCPluginTest, StopsThoseThatDontListen) {
  const testkit::LogCapture capture;
  // The shell ignores SIGTERM, and its child inherits that, so asking it to end has no effect.
  // Stop must still succeed, and the log must say that the exit was not graceful.
  const auto plugin = New("trap '' TERM; " + Listening("sleep 1000 & wait"));
  MUST(plugin->Start(ctx));
  EXPECT_FALSE(plugin->Exited());
  MUST(plugin->Stop(ctx));
  EXPECT_TRUE(plugin->Exited());
  EXPECT_THAT(capture.Lines(), Contains("logger=plugin.x level=warn msg=\"plugin failed to exit gracefully\""));
}

TEST_F(GRPCPluginTest, CallsDontWaitForAStartAndRemovalCallsItOff) {
  // The script never writes a handshake, so Start stays in its wait and holds `changing`. The file
  // shows that the process runs, and thus that Start has got that far.
  const auto plugin = New("echo waiting > " + folder.Path() + "/state; exec sleep 1000");
  tasks::Group starting;
  starting.Start([&](const Context& running) { return plugin->Start(running); });
  EXPECT_SOON(os::ReadFile(folder / "state").Ok(), true);
  // Must fail at once. If calls waited for `changing`, this one would hang until the start gave
  // up.
  EXPECT_FAILS(plugin->QueryData(ctx, {}), PluginUnavailableError);
  MUST(plugin->Decommission());
  // Nobody canceled the context given to Start, so the error shows that the removal reached the
  // wait.
  EXPECT_FAILS(starting.Wait(), ErrCanceled);
  EXPECT_TRUE(plugin->IsDecommissioned());
  EXPECT_FAILS(plugin->Start(ctx), std::string("plugin is being removed"));
}

}  // namespace
}  // namespace lumeris::grpcplugin
