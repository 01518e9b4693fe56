#include "base/grpc/channel.h"

#include "base/crypto/random.h"
#include "base/http/testkit/test_server.h"
#include "base/io/io.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::grpc {
namespace {

using testing::HasSubstr;

class ChannelTest : public testing::Test {
 protected:
  ChannelTest() { StartServer(); }

  void StartServer() {
    server.emplace(testkit::Command{.Arguments = {"/usr/bin/python3", "base/grpc/testdata/server.py", port}});
    server->AwaitOutput("listening");
  }

  Result<std::string> Call(const std::string& method, std::string_view request = "", const Context& ctx = {}) {
    return channel.Call(ctx, "/test.Service/" + method, request);
  }

  const std::string port = std::to_string(testkit::FreePort());
  std::optional<testkit::Process> server;
  Channel channel{"127.0.0.1:" + port};
};

TEST_F(ChannelTest, CarriesMessagesOfAnySizeOverOneConnection) {
  const std::string client = MUST(Call("Peer"));
  for (const size_t size : {0, 1, 70'000, 3'000'000}) {
    const std::string message = crypto::RandomBytes(size);
    EXPECT_TRUE(MUST(Call("Echo", message)) == message) << size;
  }
  EXPECT_EQ(MUST(Call("Minutes", "", Context().WithTimeout(60min))), "60");
  EXPECT_EQ(MUST(Call("Peer")), client);
}

TEST_F(ChannelTest, ReportsFailedCallsAndGoesOn) {
  const Result<std::string> refused = Call("Refuse");
  ASSERT_FAILS(refused, "gRPC status 14 (UNAVAILABLE): 100% busy");
  EXPECT_EQ(refused.Err().As<StatusError>()->Code, 14);
  // Answered before the request is out.
  EXPECT_FAILS(Call("Missing", std::string(3'000'000, 'x')), HasSubstr("UNIMPLEMENTED"));
  EXPECT_FAILS(Call("Echo", std::string(5'000'000, 'x')), HasSubstr("RESOURCE_EXHAUSTED"));
  EXPECT_FAILS(Call("Huge"), io::ErrTooLarge);
  EXPECT_EQ(MUST(Call("Echo", "still here")), "still here");
}

TEST_F(ChannelTest, EndsWithItsContext) {
  tasks::Group caller;
  caller.Start([this](const Context& ctx) { return Call("Hang", "", ctx).Status(); });
  server->AwaitOutput("hanging");
  caller.Cancel();
  EXPECT_FAILS(caller.Wait(), ErrCanceled);
  EXPECT_OK(Call("Echo"));
}

TEST_F(ChannelTest, ConnectsAgainAfterARestartOfTheServer) {
  EXPECT_OK(Call("Echo"));
  server.reset();
  StartServer();
  EXPECT_OK(Call("Echo"));
  server.reset();
  EXPECT_FAILS(Call("Echo"), HasSubstr("connection refused"));
}

TEST(Channel, FailsOnAServerOfAnotherProtocol) {
  const http::testkit::TestServer server([](http::ResponseWriter& writer, http::Request&) { writer.WriteHeader(200); });
  EXPECT_FALSE(Channel(server.Address()).Call(Context(), "/test.Service/Echo", "").Ok());
}

}  // namespace
}  // namespace lumeris::grpc
