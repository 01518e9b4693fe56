/*
 * Tests the server through a real channel on a loopback socket and, for input that the channel
 * would not produce, through the `nghttp` command. The `Service` behind it obeys the text of the
 * request: it throws, fails, waits for the end of the context, answers at length or echoes. A
 * stream sends its header and then stops until the test sets `Released`, so a test can act while
 * the call is still running. Each test calls `Start` first, which the fixture's destructor relies
 * on.
 */
#include "base/grpc/server.h"

#include <google/protobuf/wrappers.pb.h>

#include "base/grpc/channel.h"
#include "base/net/listener.h"
#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::grpc {
namespace {

using namespace std::string_literals;
using google::protobuf::StringValue;
using testing::ElementsAre;
using testing::HasSubstr;

// Set by an interceptor and read in `Service::Do`, so an answer with the note proves that the
// context given to `proceed` reaches the method.
constexpr ContextKey<std::string> NoteKey;

StringValue Text(const std::string& text) {
  StringValue message;
  message.set_value(text);
  return message;
}

/// Does what the request says.
struct Service {
  Result<StringValue> Do(const Context& ctx, const StringValue& request) {
    const std::string& order = request.value();
    // Set before anything can fail, so that failed calls carry the trailer too.
    ServerCall::Of(ctx)->SetTrailer({{"x-order", order.substr(0, 10)}});
    if (order == "throw") {
      errors::Fail("a secret");
    }
    if (order == "fail") {
      // Far over the 16 KiB that a status message may have, and each sign takes three bytes when
      // escaped: the 16,384 that are kept travel as 49,152.
      return errors::New(std::string(100'000, '%'));
    }
    if (order == "wait") {
      return tasks::WaitForEnd(ctx);
    }
    const std::string* note = ctx.Value(NoteKey);
    return Text(order == "large" ? std::string(2000, 'x') : note != nullptr ? *note : order);
  }

  Result<> Stream(const StringValue& request, Sender<StringValue>& sender) {
    TRY(sender.Call().SetHeader({{"x-first", "1"}}));
    // Sends both fields at once. The byte 0xff is not printable, so it arrives intact only if
    // "-bin" values are encoded and decoded.
    TRY(sender.Call().SendHeader({{"x-second-bin", "\xff"}}));
    EXPECT_FAILS(sender.Call().SetHeader({{"x-late", "3"}}), HasSubstr("sent already"));
    // Waits under the call's context, so that a cancelled stream ends though nobody sets the
    // signal.
    TRY(Released.Wait(sender.Ctx()));
    return sender.Send(TRY(Do(sender.Ctx(), request)));
  }

  tasks::Signal Released;
};

class ServerTest : public testing::Test {
 protected:
  // Runs before any member is destroyed, while the task in `serving` may still use the server, the
  // listener and the service.
  ~ServerTest() override { server->Close(); }

  void Start(ServerOptions options = {}, ChannelOptions channelOptions = {}) {
    options.Log = &log;
    server = MUST(Server::New(std::move(options)));
    server->Register("test.Service",
                     {Unary("Do", service, &Service::Do), Streaming("Stream", service, &Service::Stream)});
    serving.Start([this](const Context&) { return server->Serve(*listener); });
    channel.emplace(net::Network::TCP, listener->Addr().String(), std::move(channelOptions));
  }

  Result<std::string> Do(const std::string& order, const CallOptions& options = {}) {
    return TRY(channel->Unary<StringValue>(ctx, "/test.Service/Do", Text(order), options)).value();
  }

  Receiver<StringValue> Stream(const std::string& order) {
    return MUST(channel->Streaming<StringValue>(ctx, "/test.Service/Stream", Text(order)));
  }

  const CancelScope ctx = Context().WithTimeout(5min);
  testkit::CapturedLog log;
  // The order of the members matters, as the last is destroyed first: the log and the service must
  // outlive the server that refers to them.
  Service service;
  // With port 0 the system picks a free one, and `Start` asks the listener for the real address.
  const std::unique_ptr<net::Listener> listener = MUST(net::Listen(ctx, net::Network::TCP, "127.0.0.1:0"));
  std::unique_ptr<Server> server;
  tasks::Group serving;
  std::optional<Channel> channel;
};

TEST_F(ServerTest, TurnsEveryFailureIntoAStatus) {
  // The client may send far more than the server takes, so that the first oversized request below
  // is refused by the server and the second by the client.
  Start({.MaxReceiveSize = 500, .MaxSendSize = 1000}, {.MaxSendSize = 10'000'000});
  EXPECT_FAILS(channel->Unary<StringValue>(ctx, "/test.Other/Do", Text("")),
               "gRPC status 12 (UNIMPLEMENTED): unknown method /test.Other/Do");
  // The text of 9,000,000 bytes is preceded by one byte of tag and four of length, hence 9000005.
  EXPECT_FAILS(Do(std::string(9'000'000, 'x')),
               HasSubstr("(RESOURCE_EXHAUSTED): a message of 9000005 bytes is over the limit of 500"));
  EXPECT_FAILS(Do(std::string(10'000'000, 'x')), HasSubstr("over the limit of 10000000"));
  // The request is small enough, but the answer of 2000 characters is over the server's limit for
  // sending.
  EXPECT_FAILS(Do("large"), HasSubstr("over the limit of 1000"));

  Metadata trailer;
  EXPECT_FAILS(Do("fail", {.Trailer = &trailer}), HasSubstr("(UNKNOWN): %%%"));
  EXPECT_EQ(trailer, (Metadata{{"x-order", "fail"}}));

  EXPECT_FAILS(Do("throw"), "gRPC status 13 (INTERNAL): the method failed unexpectedly");
  // Exactly one line: errors that a method returns are not logged, only what it throws. The caller
  // has not seen the text "a secret".
  EXPECT_THAT(log.Lines(), ElementsAre(HasSubstr("Call failed method=/test.Service/Do error=a secret")));
  EXPECT_EQ(MUST(Do("still here")), "still here");
}

TEST_F(ServerTest, JudgesWhatNoLibraryWouldSend) {
  Start();
  // One framed message: a zero byte, the length 6 in four bytes, and a `StringValue` of "wait".
  // The suffix `s` keeps the zero bytes, at which a plain literal would end.
  const std::string wait = "\0\0\0\0\6\x0a\4wait"s;
  // With "1m", a millisecond, the waiting method runs into its deadline. The "soon" ends in a
  // valid unit, n, but "soo" is no number. Eight bytes of `wait` are the prefix and three of the
  // six that it announces. The body of two bytes is framed well, but its string promises nine
  // bytes that never come. The field "a: b" only fills the place where a case needs none.
  const struct {
    std::string Body;
    std::string Field;
    std::string Answer;
  } cases[] = {
      {wait, "grpc-timeout: 1m", "grpc-status: 4\n"},
      {wait, "grpc-timeout: soon", "malformed grpc-timeout"},
      {wait, "grpc-encoding: gzip", "grpc-status: 12\n"},
      {wait + wait, "a: b", "exactly one message"},
      {"", "a: b", "exactly one message"},
      {wait.substr(0, 8), "a: b", "ended within a message"},
      {"\0\0\0\0\2\x0a\x09"s, "a: b", "no valid google.protobuf.StringValue"},
      {wait, ":method: PUT", ":status: 415"},
  };
  const testkit::TempFolder folder;
  for (const auto& [body, field, answer] : cases) {
    const std::string url = "http://" + listener->Addr().String() + "/test.Service/Do";
    EXPECT_THAT(testkit::Run({.Arguments = {"nghttp", "-nv", "-H", "content-type: application/grpc", "-H", field, "-d",
                                            folder.Write("body", body), url}})
                    .Output,
                HasSubstr(answer));
  }
}

TEST_F(ServerTest, SendsTheHeaderAheadAndTheTrailerBehind) {
  Start();
  Receiver<StringValue> stream = Stream("a");
  // The method still waits for `Released` here, so the header must have come ahead of any message.
  EXPECT_EQ(MUST(stream.Header()), (Metadata{{"x-first", "1"}, {"x-second-bin", "\xff"}}));
  service.Released.Set();
  EXPECT_EQ(MUST(stream.Recv()).value(), "a");
  // The trailer may be read only once the call is over, which this end of the stream shows.
  EXPECT_FAILS(stream.Recv(), io::ErrEOF);
  EXPECT_EQ(stream.Trailer(), (Metadata{{"x-order", "a"}}));
}

TEST_F(ServerTest, InterceptorsOfBothSidesSeeEveryCallInOrder) {
  std::vector<std::string> ends;
  const auto onClient = [&ends](const std::string& name) -> ClientInterceptor {
    return [&ends, name](OutgoingCall& call) -> Result<> {
      call.Metadata.Set("x-note", std::string(call.Metadata.Get("x-note")) + name);
      // These run in reverse, the last interceptor's first, which is why b stands before a in
      // `ends`.
      call.OnEnd.emplace_back([&ends, name](const Result<>& outcome) {
        ends.push_back(text::Format("%s%d", name, outcome ? 0 : std::to_underlying(CodeOf(outcome.Err()))));
      });
      return {};
    };
  };
  const ServerInterceptor noting = [](ServerCall& call, const protobuf::Message&, const auto& proceed) {
    return proceed(call.Ctx().With(NoteKey, text::Format("%s %s", call.FullMethod(), call.Metadata().Get("x-note"))));
  };
  const ServerInterceptor vetoing = [](ServerCall& call, const protobuf::Message& request,
                                       const auto& proceed) -> Result<> {
    // `vetoing` is the inner one and so must find the note that `noting` has put into the context.
    EXPECT_NE(call.Ctx().Value(NoteKey), nullptr);
    // The method has already answered when the veto falls, so this also tests that the kept answer
    // is dropped.
    TRY(proceed(call.Ctx()));
    return dynamic_cast<const StringValue&>(request).value() == "veto" ? Status(Code::PermissionDenied, "no")
                                                                       : Result<>();
  };
  Start({.Interceptors = {noting, vetoing}}, {.Interceptors = {onClient("a"), onClient("b")}});

  // The client's interceptors append to the caller's own value in turn: "caller ", then "a", then
  // "b".
  EXPECT_EQ(MUST(Do("", {{{"x-note", "caller "}}})), "/test.Service/Do caller ab");
  EXPECT_FAILS(Do("veto"), "gRPC status 7 (PERMISSION_DENIED): no");
  // The receiver is dropped at the end of this statement, which cancels the call: code 1 in
  // `ends`.
  Stream("given up");
  service.Released.Set();
  Receiver<StringValue> stream = Stream("");
  EXPECT_EQ(MUST(stream.Recv()).value(), "/test.Service/Stream ab");
  EXPECT_FAILS(stream.Recv(), io::ErrEOF);
  EXPECT_THAT(ends, ElementsAre("b0", "a0", "b7", "a7", "b1", "a1", "b0", "a0"));
}

TEST_F(ServerTest, KeepsTheConnectionOfAClientThatCancelsAnyNumberOfCalls) {
  Start();
  // Makes the channel connect, which must happen before the listener closes.
  ASSERT_OK(Do("connect"));
  listener->Close();  // So that no second connection can hide the end of the first.
  for (int i = 0; i < 2000; i++) {
    // Waiting for the header makes sure that the method runs before its receiver is dropped. Since
    // `Released` is never set, only the cancellation ends it.
    ASSERT_OK(Stream("dropped").Header()) << i;
  }
  EXPECT_OK(Do("still here"));
}

TEST_F(ServerTest, AShutdownLetsRunningCallsFinishAndTakesNoMore) {
  Start();
  Receiver<StringValue> stream = Stream("last");
  ASSERT_OK(stream.Header());
  // The open stream outlasts the millisecond, but the shutdown has begun all the same.
  EXPECT_FAILS(server->Shutdown(ctx.WithTimeout(1ms)), ErrDeadlineExceeded);
  // Calls may still succeed until the channel learns of the shutdown, so the first failure ends
  // the loop.
  while (Do("until the news has come")) {
  }
  EXPECT_EQ(CodeOf(Do("").Err()), Code::Unavailable);

  service.Released.Set();
  EXPECT_EQ(MUST(stream.Recv()).value(), "last");
  EXPECT_FAILS(stream.Recv(), io::ErrEOF);
  // With the stream finished nothing is left to wait for, so the second attempt succeeds.
  EXPECT_OK(server->Shutdown(ctx));
}

}  // namespace
}  // namespace lumeris::grpc
