// Our gRPC client and server over a Unix socket: many small calls against what h2load gets from the same method, and
// one huge answer against the bare socket.

#include <google/protobuf/wrappers.pb.h>

#include <algorithm>
#include <cstdio>

#include "base/grpc/channel.h"
#include "base/grpc/server.h"
#include "base/net/dial.h"
#include "base/net/listener.h"
#include "base/os/memory.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris {
namespace {

using google::protobuf::BytesValue;

// Starts one gRPC server on a Unix socket in a temporary folder and measures two things over a
// single channel. For small calls, the channel and h2load take turns at the Echo method with the
// same number of calls and the same concurrency. For the huge answer, a streaming call alternates
// with a plain copy of the same bytes over a second socket. Results are rates, so the highest
// round counts, not the lowest.
constexpr int Callers = 64;
constexpr int CallsEach = 1000;
constexpr size_t HugeSize = 64 << 20;
constexpr int Rounds = 5;

const Context Forever;

struct Service {
  Result<BytesValue> Echo(const Context& /*ctx*/, const BytesValue& request) { return request; }
  Result<> Huge(const BytesValue& /*request*/, grpc::Sender<BytesValue>& sender) { return sender.Send(HugeAnswer); }

  BytesValue HugeAnswer;
};

template <class Work>
double Seconds(const Work& work) {
  const Instant start = tasks::Clock::System().Monotonic();
  work();
  return std::chrono::duration<double>(tasks::Clock::System().Since(start)).count();
}

double RateOfH2load(const std::string& socket, const std::string& bodyFile) {
  const testkit::Outcome load =
      testkit::Run({.Arguments = {"h2load", "-B", "unix:" + socket, text::Format("-n%d", Callers * CallsEach), "-c1",
                                  text::Format("-m%d", Callers), "-H", "content-type: application/grpc", "-H",
                                  "te: trailers", "-d", bodyFile, "http://localhost/bench.Service/Echo"}});
  // Failed requests can end sooner than real ones, so the rate counts only if every request
  // succeeded.
  if (!load.Output.contains(text::Format("%d succeeded", Callers * CallsEach))) {
    errors::Fail("h2load failed: %s", load.Output);
  }
  // From "finished in 1.28s, 50000.00 req/s" this takes what follows the first comma, and stod
  // stops at the unit: 50000.
  return std::stod(std::string(text::Cut(text::Cut(load.Output, "finished in").After, ", ").After));
}

double RateOfChannel(grpc::Channel& channel, const BytesValue& request) {
  const double seconds = Seconds([&] {
    tasks::Group callers;
    for (int caller = 0; caller < Callers; caller++) {
      callers.Start([&](const Context& ctx) -> Result<> {
        for (int call = 0; call < CallsEach; call++) {
          TRY(channel.Unary<BytesValue>(ctx, "/bench.Service/Echo", request));
        }
        return {};
      });
    }
    // Waiting inside the timed work makes the time that of the slowest caller. It also keeps the
    // captured channel and request in use only while they exist, and turns a failed call into a
    // failure of the benchmark.
    MUST(callers.Wait());
  });
  return Callers * CallsEach / seconds;
}

void MeasureSmallCalls(grpc::Channel& channel, const testkit::TempFolder& folder) {
  BytesValue request;
  request.set_value(std::string(100, 'x'));
  // h2load sends the file as it is, so the gRPC prefix is added by hand: a zero byte for "not
  // compressed" and the length in four bytes. 0x66 is 102, the 100 bytes of the value plus its tag
  // and length, and must change with them. The explicit 5 is needed because the literal starts
  // with zero bytes.
  const std::string body = std::string("\0\0\0\0\x66", 5) + request.SerializeAsString();
  double ours = 0;
  double theirs = 0;
  for (int round = 0; round < 3; round++) {
    theirs = std::max(theirs, RateOfH2load(folder / "grpc", folder.Write("request", body)));
    ours = std::max(ours, RateOfChannel(channel, request));
  }
  std::printf(
      "gRPC calls a second, %d at once, our client against h2load: %.0f against %.0f, ratio %.2f "
      "(target: 0.5 or more)\n",
      Callers, ours, theirs, ours / theirs);
}

/// Like an answer, the bytes end up in memory that is new to the receiver.
void SendBare(net::Conn& from, net::Conn& to, std::string_view bytes) {
  tasks::Group sender;
  // The writing needs a task of its own: a socket buffers far less than 64 MiB, so a write on this
  // side would wait for a reader that never starts.
  sender.Start([&](const Context& ctx) { return from.Write(ctx, bytes); });
  // Left uninitialised, so that no time goes into zeroing bytes that are overwritten at once.
  const auto received = std::make_unique_for_overwrite<char[]>(bytes.size());
  for (size_t count = 0; count < bytes.size();) {
    // A read may bring only part of the bytes, so each one continues where the last ended.
    count += MUST(to.Read(Forever, {received.get() + count, bytes.size() - count}));
  }
  MUST(sender.Wait());
}

void MeasureHugeAnswer(grpc::Channel& channel, const testkit::TempFolder& folder, std::string_view bytes) {
  const auto listener = MUST(net::Listen(Forever, net::Network::Unix, folder / "bare"));
  const auto receiver = MUST(net::Dial(Forever, net::Network::Unix, folder / "bare"));
  // Accepting after dialling works on one thread because the connection waits in the listener's
  // queue.
  const auto sender = MUST(listener->Accept(Forever));
  const auto call = [&] {
    MUST(MUST(channel.Streaming<BytesValue>(Forever, "/bench.Service/Huge", BytesValue())).Recv());
  };
  double ours = 0;
  double bare = 0;
  for (int round = 0; round < Rounds; round++) {
    // HugeSize >> 20 is 64, the size in MiB, so a round of 0.05 seconds gives 1,280 MiB a second.
    bare = std::max(bare, (HugeSize >> 20) / Seconds([&] { SendBare(*sender, *receiver, bytes); }));
    ours = std::max(ours, (HugeSize >> 20) / Seconds(call));
  }
  std::printf(
      "MiB a second of one answer of 64 MiB, encoded and decoded, against the bare socket into new memory: "
      "%.0f against %.0f, ratio %.2f (target: 0.33 or more)\n",
      ours, bare, ours / bare);
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  os::KeepFreedMemory();  // As the server does.
  const testkit::TempFolder folder;
  Service service;
  service.HugeAnswer.set_value(std::string(HugeSize, 'x'));
  const auto listener = MUST(net::Listen(Forever, net::Network::Unix, folder / "grpc"));
  const auto server = MUST(grpc::Server::New());
  server->Register("bench.Service",
                   {grpc::Unary("Echo", service, &Service::Echo), grpc::Streaming("Huge", service, &Service::Huge)});
  tasks::Group serving;
  serving.Start([&](const Context&) { return server->Serve(*listener); });

  grpc::Channel channel(net::Network::Unix, folder / "grpc");
  MeasureSmallCalls(channel, folder);
  MeasureHugeAnswer(channel, folder, service.HugeAnswer.value());
  // Closed only after the last measurement, since the serving task runs beside all of them.
  server->Close();
}
