/*
 * Exercises a channel against live servers on this machine. The fixture's tests run a Python gRPC
 * server as a child process, which they can end and start again on the same port, and `Call` wraps
 * a string for it and unwraps the answer. The last two tests use an HTTP server within the process
 * instead, to give answers that break the protocol. Tests with a call under way start it in a task
 * group and wait for the server to print "hanging" before they act.
 */
#include "base/grpc/channel.h"

#include <google/protobuf/wrappers.pb.h>

#include <set>

#include "base/crypto/random.h"
#include "base/http/testkit/test_server.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::grpc {
namespace {

using namespace std::string_literals;
using google::protobuf::BytesValue;
using testing::HasSubstr;

class ChannelTest : public testing::Test {
 protected:
  ChannelTest() { StartServer(); }

  // Runs at the start and again after `server.reset()`. The wait for "listening" keeps a test's
  // first call from being refused because the process is not up yet.
  void StartServer() {
    server.emplace(testkit::Command{.Arguments = {"/usr/bin/python3", "base/grpc/testdata/server.py", port}});
    server->AwaitOutput("listening");
  }

  Result<std::string> Call(const std::string& method, std::string_view request = "", const Context& ctx = {},
                           const CallOptions& options = {}) {
    BytesValue message;
    message.set_value(std::string(request));
    return TRY(channel.Unary<BytesValue>(ctx, "/test.Service/" + method, message, options)).value();
  }

  const std::string port = std::to_string(testkit::FreePort());
  std::optional<testkit::Process> server;
  Channel channel{net::Network::TCP, "127.0.0.1:" + port, {.MaxReceiveSize = 4 << 20}};
};

TEST_F(ChannelTest, CarriesMessagesOfAnySizeOverOneConnection) {
  const std::string client = MUST(Call("Peer"));
  // 70,000 bytes are more than HTTP/2's initial window of 65,535, and 3,000,000 still fit the
  // fixture's limit of 4 << 20 = 4,194,304.
  for (const size_t size : {0, 1, 70'000, 3'000'000}) {
    const std::string message = crypto::RandomBytes(size);
    EXPECT_TRUE(MUST(Call("Echo", message)) == message) << size;
  }
  EXPECT_EQ(MUST(Call("Minutes", "", Context().WithTimeout(60min))), "60");
  EXPECT_EQ(MUST(Call("Peer")), client);
}

TEST_F(ChannelTest, ReportsFailedCallsAndGoesOn) {
  const Result<std::string> refused = Call("Refuse");
  // The percent sign is the escape character of gRPC's status messages, so this text comes out
  // right only if it is decoded.
  ASSERT_FAILS(refused, "gRPC status 14 (UNAVAILABLE): 100% busy");
  EXPECT_EQ(refused.Err().As<StatusError>()->Code, Code::Unavailable);
  // Answered before the request is out.
  EXPECT_FAILS(Call("Missing", std::string(3'000'000, 'x')), HasSubstr("UNIMPLEMENTED"));
  EXPECT_FAILS(Call("Echo", std::string(5'000'000, 'x')), HasSubstr("RESOURCE_EXHAUSTED"));
  EXPECT_FAILS(Call("Huge"), HasSubstr("RESOURCE_EXHAUSTED"));
  EXPECT_EQ(MUST(Call("Echo", "still here")), "still here");
}

TEST_F(ChannelTest, CarriesMetadataBothWays) {
  // The `s` suffix keeps the bytes after the leading NUL. Such bytes may travel only under a key
  // that ends in `-bin`.
  const std::string bytes = "\0\xff\r\n"s;
  Metadata header;
  Metadata trailer;
  // `grpc-timeout` belongs to the protocol. Were the caller's value sent on, it would give the
  // call one nanosecond, so it is absent from both expectations below.
  const Metadata sent{{"x-text", "a"}, {"x-text", "b"}, {"x-key-bin", bytes}, {"grpc-timeout", "1n"}};
  EXPECT_OK(Call("Mirror", "", {}, {sent, &header, &trailer}));
  EXPECT_EQ(header, (Metadata{{"x-text", "a"}, {"x-text", "b"}, {"x-key-bin", bytes}}));
  EXPECT_EQ(trailer, (Metadata{{"x-key-bin", bytes}, {"x-text", "b"}, {"x-text", "a"}}));
}

TEST_F(ChannelTest, ClosingFailsCallsUnderWayAndLaterOnes) {
  tasks::Group caller;
  caller.Start([this](const Context&) { return Call("Hang").Status(); });
  // Without this wait the channel could close before the call has reached the server, and only the
  // case of a later call would be tested.
  server->AwaitOutput("hanging");
  channel.Close();
  EXPECT_FAILS(caller.Wait(), "gRPC status 1 (CANCELLED): the channel is closed");
  EXPECT_FAILS(Call("Echo"), "gRPC status 1 (CANCELLED): the channel is closed");
}

TEST_F(ChannelTest, EndsWithItsContext) {
  tasks::Group caller;
  // Takes the group's context, unlike the test above, so that `Cancel` on the group ends the call
  // itself.
  caller.Start([this](const Context& ctx) { return Call("Hang", "", ctx).Status(); });
  server->AwaitOutput("hanging");
  caller.Cancel();
  EXPECT_FAILS(caller.Wait(), ErrCanceled);
  EXPECT_OK(Call("Echo"));
}

TEST_F(ChannelTest, FailsACallWhoseServerIsKilledAndDoesNotRepeatIt) {
  tasks::Group caller;
  caller.Start([this](const Context& ctx) { return Call("Hang", "", ctx).Status(); });
  server->AwaitOutput("hanging");
  server.reset();
  // A second try would have been refused.
  EXPECT_FAILS(caller.Wait(), HasSubstr("(UNAVAILABLE): the connection was lost"));
}

TEST_F(ChannelTest, ConnectsAgainAfterARestartOfTheServer) {
  EXPECT_OK(Call("Echo"));
  server.reset();
  StartServer();
  EXPECT_OK(Call("Echo"));
  server.reset();
  // The first call may still meet the old connection.
  EXPECT_FAILS(Call("Echo"), HasSubstr("UNAVAILABLE"));
  // By now the old connection is known to be lost, so the call has to dial and reports why that
  // failed.
  EXPECT_FAILS(Call("Echo"), AllOf(HasSubstr("UNAVAILABLE"), HasSubstr("connection refused")));
}

TEST(Channel, FailsOnAServerOfAnotherProtocol) {
  const http::testkit::TestServer server([](http::ResponseWriter& writer, http::Request&) { writer.WriteHeader(200); });
  EXPECT_FAILS(Channel(net::Network::TCP, server.Address()).Unary<BytesValue>({}, "/test.Service/Echo", BytesValue()),
               HasSubstr("UNAVAILABLE"));
}

TEST(Channel, FailsOnlyTheCallWhoseAnswerBreaksTheRules) {
  // One whole gRPC message: a zero flag byte, the length 3 in four bytes, then the protobuf bytes
  // 0x0a, 0x01 and 'a', which are field 1 with a one-byte value.
  const std::string message = "\0\0\0\0\3\x0a\1a"s;
  const struct {
    std::string Body;
    std::string Status;
    std::string Failure;
    int HTTPStatus = 200;
    std::string Type = "application/grpc+proto";
    bool Aborts = false;
  } cases[] = {
      {message, "", "(INTERNAL): the answer ended without a status"},
      {"", "", "(INTERNAL): the answer ended without a status"},
      {message, "fine", "(INTERNAL): malformed grpc-status"},
      {message, "99", "gRPC status 99 (UNKNOWN)"},
      {"", "0", "(INTERNAL): the answer has no message"},
      {message + message, "0", "(INTERNAL): the answer has more than one message"},
      {"\0\0\0"s, "0", "(INTERNAL): the stream ended within a message"},
      {"\0\x7f\xff\xff\xff too little"s, "0", "(INTERNAL): the stream ended within a message"},
      {"\0\x80\0\0\0"s, "0", "(RESOURCE_EXHAUSTED)"},
      {"\1\0\0\0\0"s, "0", "(INTERNAL): a message is compressed"},
      {"\0\0\0\0\2\x0a\x09"s, "0", "(INTERNAL): protobuf: the bytes are no valid google.protobuf.BytesValue"},
      {"busy", "", "(UNAVAILABLE): the answer is not gRPC: HTTP status 503", 503},
      {"", "", "(UNIMPLEMENTED): the answer is not gRPC", 404},
      {message, "0", "(UNKNOWN): the answer is not gRPC", 200, "application/grpc-web"},
      {.Body = message, .Failure = "(INTERNAL): the stream was reset", .Aborts = true},
      {message, "0", "(no error)"},
  };
  std::mutex mutex;
  std::set<std::string> clients;
  const http::testkit::TestServer server(
      [&](http::ResponseWriter& writer, http::Request& request) {
        // The method's name is the index of the case: "/3" picks `cases[3]`, whose status is "99".
        const auto& each = cases[std::stoul(request.URL.Path.substr(1))];
        const std::lock_guard lock(mutex);
        clients.insert(request.RemoteAddr);
        writer.Header().Set("Content-Type", each.Type);
        writer.WriteHeader(each.HTTPStatus);
        MUST(writer.Write(each.Body));
        if (each.Aborts) {
          http::Abort();
        }
        if (!each.Status.empty()) {
          http::TrailerOf(writer).Set("Grpc-Status", each.Status);
        }
      },
      {.PlainHTTP2 = true});
  Channel channel(net::Network::TCP, server.Address());
  for (size_t i = 0; i < std::size(cases); i++) {
    EXPECT_THAT(testkit::ErrorText(channel.Unary<BytesValue>({}, text::Format("/%d", i), BytesValue())),
                HasSubstr(cases[i].Failure));
  }
  const std::lock_guard lock(mutex);
  // One client address for all the cases shows that none of the broken answers cost the channel
  // its connection.
  EXPECT_EQ(clients.size(), 1U);
}

}  // namespace
}  // namespace lumeris::grpc
