/*
 * Runs Writers against a scripted HTTP server, a host that takes no connections and a Prometheus
 * server. In the scripted tests, lines or samples are written and the manual clock is moved on;
 * the server hands the request to `Receive` and holds it until `Answer` supplies the reply. What
 * the next request holds then shows what the writer kept, split or dropped. When the last output
 * goes, the rest is sent without a step of the clock.
 */
#include "pkg/services/live/pipeline/pipelineimpl/writers.h"

#include <sys/socket.h>

#include "base/http/client.h"
#include "base/http/testkit/calls.h"
#include "base/http/testkit/test_server.h"
#include "base/io/io.h"
#include "base/json/reader.h"
#include "base/net/dial.h"
#include "base/net/listener.h"
#include "base/tasks/queue.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/live/pipeline/pipelineimpl/components.h"
#include "pkg/tsdb/prometheus/testkit/prometheus_server.h"

namespace lumeris::pipeline {
namespace {

using remotewrite::TimeSeries;
using testing::ElementsAre;
using testing::HasSubstr;

/// Plays an endpoint: hands over what it is sent, and answers as it is told.
class RemoteEndpoint : public testing::Test {
 protected:
  struct Received {
    http::Request Request;
    std::string Body;
  };

  Received Receive() { return MUST(received.Receive({})); }

  // One reply serves one request, in order, so a spare one would go to the next request.
  void Answer(int status, std::string body = "") { MUST(answers.Send({}, {status, std::move(body)})); }

  /// Leaves a request without an answer until the writer gives it up, after two seconds.
  void KeepSilent() { Answer(0); }

  Endpoint At() const {
    return {.URL = server.URL() + "/push", .BasicAuth = BasicAuth{.User = "ann", .Password = "secret"}};
  }

  struct Reply {
    // Used when a request ends before the test has answered it: the wait in the handler fails, and
    // `Or` yields this.
    int Status = http::StatusServiceUnavailable;
    std::string Body;
  };

  testkit::ManualClock clock;
  // The handler uses both queues, so they stand before the server and, destroyed in reverse order,
  // outlast it.
  tasks::Queue<Received> received{100};
  tasks::Queue<Reply> answers{100};
  const http::testkit::TestServer server{[this](http::ResponseWriter& writer, http::Request& request) {
    std::string body = MUST(io::ReadAll(*request.Body));
    // Handed over before the wait for a reply, so that a test can look at the request and then
    // choose the answer.
    MUST(received.Send({}, {request, std::move(body)}));
    const Reply reply = answers.Receive(request.Context).Or({});
    if (reply.Status == 0) {
      EXPECT_TRUE(tasks::WaitForEnd(request.Context).Is(ErrCanceled));
      return;
    }
    writer.WriteHeader(reply.Status);
    writer.Write(reply.Body).Ignore();
  }};
};

TEST_F(RemoteEndpoint, GetsLogLinesEveryFifteenSeconds) {
  testkit::LogCapture log;
  std::optional<Writers> writers(clock);
  Writers::WriteLine write = writers->ForZephrinLog("1/a", At());
  write({{"frame", "f"}, {"channel", "a"}}, "one");
  write({{"channel", "a"}}, "tw\"o");
  clock.Advance(15s);
  const Received first = Receive();
  EXPECT_EQ(first.Request.Method, "POST");
  EXPECT_EQ(first.Request.Header.Get("Content-Type"), "application/json");
  EXPECT_EQ(first.Request.BasicAuth()->Password, "secret");
  // The labels come from a map and so are sorted, channel before frame, and each set of labels
  // makes a stream.
  EXPECT_EQ(first.Body, R"({"streams":[{"stream":{"channel":"a","frame":"f"},"values":[[1704164645000000000,"one"]]},)"
                        R"({"stream":{"channel":"a"},"values":[[1704164645000000000,"tw\"o"]]}]})");

  // What isn't taken comes again, before what is new.
  Answer(503);
  write({}, "three");
  clock.Advance(15s);
  EXPECT_THAT(Receive().Body, testing::AllOf(HasSubstr(R"("one")"), testing::EndsWith(R"("three"]]}]})")));
  Answer(200);

  // A rule that is built anew goes on with the writer; when no rule has it any more, the rest is sent at once.
  write({}, "four");
  // The right side is evaluated first, so the old output still holds the writer while it is looked
  // up, and "four" stays with it.
  write = writers->ForZephrinLog("1/a", At());
  write({}, "five");
  // This must come before the reset below, since all outputs must be gone when Writers is
  // destroyed.
  write = nullptr;
  EXPECT_THAT(Receive().Body, testing::AllOf(HasSubstr(R"("four")"), HasSubstr(R"("five")")));
  Answer(204);
  writers.reset();
  EXPECT_FALSE(received.Poll().has_value());
  EXPECT_THAT(log.Lines(), testing::Each(Not(HasSubstr("secret"))));
}

TEST_F(RemoteEndpoint, LosesOnlyWhatItRefusesAlone) {
  Writers writers(clock);
  const Writers::WriteLine write = writers.ForZephrinLog("1/a", At());
  for (const std::string_view line : {"a", "bad", "c", "d"}) {
    write({}, line);
  }
  clock.Advance(15s);
  std::vector<std::string> taken;
  // Halving leads to the result below: all four are refused, then "a" with "bad"; "a" is taken,
  // "bad" is refused alone and lost, and "c" and "d" are taken together.
  while (taken.size() < 2) {
    const std::string body = Receive().Body;
    const bool isBad = body.contains("bad");
    Answer(isBad ? 400 : 204);
    if (!isBad) {
      taken.push_back(body);
    }
  }
  EXPECT_THAT(taken, ElementsAre(HasSubstr(R"("a")"), testing::AllOf(HasSubstr(R"("c")"), HasSubstr(R"("d")"))));
}

TEST_F(RemoteEndpoint, LosesSamplesThatAreTooOldForIt) {
  const TimeSeries first{{{"__name__", "a"}}, {{1, 1000}}};
  const TimeSeries second{{{"__name__", "b"}}, {{2, 2000}}};
  Writers writers(clock);
  const Writers::WriteSeries write = writers.ForRemoteWrite("1/a", At(), 0);
  write({first, second});
  // Each row holds the series a request must carry and the answer to it. An ordinary 500 keeps
  // everything for another try. With the text about old samples it counts as a refusal: the two
  // series are split, and the first, refused alone, is lost.
  const std::tuple<std::vector<TimeSeries>, int, std::string> requests[] = {
      {{first, second}, 500, "no space left on device"},
      {{first, second}, 500, "too old sample\n"},
      {{first}, 500, "too old sample\n"},
      {{second}, 500, "no space left on device"},
      {{second}, 204, ""},
  };
  for (const auto& [series, status, text] : requests) {
    clock.Advance(15s);
    ASSERT_EQ(Receive().Body, remotewrite::TimeSeriesToBytes(series));
    Answer(status, text);
  }
}

TEST_F(RemoteEndpoint, GetsNewSamplesThoughItRefusesManyOldOnes) {
  const int64_t now = clock.Now().UnixMilli();
  const auto seriesOf = [](std::vector<remotewrite::Sample> samples) {
    return std::vector<TimeSeries>{{{{"__name__", "a"}}, std::move(samples)}};
  };
  std::vector<remotewrite::Sample> samples;
  // These are 10 ms apart and 3,700 to 3,697.01 seconds old, more than an hour, while `recent` is
  // 3,500 seconds old. The spacing exceeds the 1 ms given to `ForRemoteWrite`, so none is left
  // out.
  for (int i = 0; i < 300; ++i) {
    samples.push_back({1, now - 3'700'000 + 10 * i});
  }
  const remotewrite::Sample recent{2, now - 3'500'000};
  samples.push_back(recent);
  Writers writers(clock);
  const Writers::WriteSeries write = writers.ForRemoteWrite("1/a", At(), 1);
  write(seriesOf(samples));
  clock.Advance(15s);
  // `samples` mirrors what the writer still holds: one refused alone is lost and so erased here.
  // Refusing all 301 by halves would take 601 requests, 301 of them for single samples, so 500
  // leave some old ones.
  for (int refusals = 0; refusals < 500; ++refusals) {
    if (Receive().Body == remotewrite::TimeSeriesToBytes(seriesOf({samples.front()}))) {
      samples.erase(samples.begin());
    }
    Answer(400);
  }
  clock.Advance(15s);
  ASSERT_EQ(Receive().Body, remotewrite::TimeSeriesToBytes(seriesOf({recent})));
  Answer(503);

  // The old ones were kept, and come first.
  ASSERT_GT(samples.size(), 2);
  EXPECT_EQ(Receive().Body, remotewrite::TimeSeriesToBytes(seriesOf(samples)));
  Answer(204);
}

TEST_F(RemoteEndpoint, GetsSmallRequestsAfterATimeOut) {
  Writers writers(clock);
  const Writers::WriteLine write = writers.ForZephrinLog("1/a", At());
  const auto writeLines = [&](std::string_view names, size_t size) {
    for (const char name : names) {
      write({}, std::string(size, name));
    }
    clock.Advance(15s);
  };
  const auto receiveLines = [&] {
    const std::string body = Receive().Body;
    std::string names = "abcdefg";
    // Looks for a run of 100 letters because single ones also occur in the JSON keys, such as the
    // "a" in "stream".
    std::erase_if(names, [&](char name) { return !body.contains(std::string(100, name)); });
    return names;
  };
  writeLines("ab", 50'000);
  ASSERT_EQ(receiveLines(), "ab");
  Answer(503);
  writeLines("c", 200'000);
  ASSERT_EQ(receiveLines(), "abc");
  KeepSilent();
  writeLines("de", 50'000);
  // "ab" makes 100,000 bytes; with "c" it would be 300,000, and "c" with "d" 250,000, so "c"
  // travels alone.
  for (const std::string_view names : {"ab", "c", "de"}) {
    ASSERT_EQ(receiveLines(), names);
    Answer(204);
  }
  writeLines("fg", 100'000);
  EXPECT_EQ(receiveLines(), "fg");
  Answer(204);
}

TEST_F(RemoteEndpoint, KeepsSixteenMebibytes) {
  Writers writers(clock);
  const Writers::WriteLine write = writers.ForZephrinLog("1/a", At());
  for (int i = 0; i < 20; ++i) {
    // With its number each line is just over 1 MiB, so 16 of them exceed the limit and the last 15
    // stay, 5 to 19. The quote in the checks below keeps 14 from passing for 4.
    write({}, std::to_string(i) + std::string(1 << 20, 'x'));
  }
  clock.Advance(15s);
  const std::string body = Receive().Body;
  Answer(204);
  EXPECT_LT(body.size(), 16 << 20);
  EXPECT_FALSE(body.contains("\"4x"));
  EXPECT_TRUE(body.contains("\"5x") && body.contains("\"19x"));
}

TEST_F(RemoteEndpoint, HoldsUpNoShutdownWhenItIsSilent) {
  Writers writers(clock);
  // Both outputs are temporaries, gone at the end of their statements, so their writers send at
  // once. No reply is queued, and the test ends only if the destructor of Writers stops waiting.
  writers.ForZephrinLog("1/a", At())({}, "a");
  writers.ForRemoteWrite("1/a", At(), 0)({{{{"__name__", "a"}}, {{1, 1}}}});
}

TEST(RemoteWriting, SendsAllAtOnceToAHostThatWasDown) {
  const auto listener = MUST(net::Listen({}, net::Network::TCP, "127.0.0.1:0"));
  // With one connection in the listener's queue, further ones wait for an answer in vain.
  ASSERT_EQ(listen(listener->Descriptor(), 0), 0);
  const auto inQueue = MUST(net::Dial({}, net::Network::TCP, listener->Addr().String()));
  testkit::ManualClock clock;
  Writers writers(clock);
  const Writers::WriteLine write = writers.ForZephrinLog("1/a", {.URL = "http://" + listener->Addr().String()});
  write({}, std::string(100'000, 'a'));
  write({}, std::string(100'000, 'b'));
  // Each attempt to send sets a timer when it begins.
  clock.Advance(15s);
  // Without this wait the clock could move before the attempt has set its timer, and the step
  // wouldn't end the attempt.
  clock.AwaitTimers(1);
  clock.Advance(15s);
  clock.AwaitTimers(1);
  clock.Advance(15s);
  // The first connection accepted is `inQueue`, the next one the writer's.
  MUST(listener->Accept({}));
  const auto connection = MUST(listener->Accept({}));
  std::string head;
  for (char byte = 0; !head.ends_with("\r\n\r\n"); head += byte) {
    ASSERT_EQ(MUST(connection->Read({}, {&byte, 1})), 1);
  }
  // Both lines with their JSON come to a little over 200,000 bytes; one alone would give 100,000
  // and some. Failing to connect thus doesn't lead to small requests.
  EXPECT_THAT(head, HasSubstr("Content-Length: 200"));
  EXPECT_OK(connection->Write({}, "HTTP/1.1 204 No Content\r\n\r\n"));
}

/// The samples of a Prometheus server as "a 1@1000 2@2000", a line for each series.
std::vector<std::string> SamplesIn(const prometheus::testkit::PrometheusServer& server) {
  // A range selector returns the samples as stored, here from the hour before the given time,
  // where a plain one would give a single value for each series.
  const std::string query = url::QueryEscape(R"({__name__=~"cpu.*"}[1h])");
  const std::string body = MUST(http::testkit::BodyOf(
      http::Client{}.Get({}, text::Concat(server.URL(), "/api/v1/query?time=1700000100&query=", query))));
  std::vector<std::string> found;
  const json::Value answer = MUST(json::Parse(body));
  for (const json::Value& series : answer["data"]["result"].Items()) {
    std::string& line = found.emplace_back(series["metric"]["host"].String());
    for (const json::Value& sample : series["values"].Items()) {
      line += text::Format(" %s@%s", sample.At(1), sample.At(0));
    }
  }
  std::ranges::sort(found);
  return found;
}

TEST(RemoteWriting, GivesPrometheusEachSampleOnce) {
  const prometheus::testkit::PrometheusServer server({});
  const Endpoint endpoint{.URL = server.URL() + "/api/v1/write"};
  const auto series = [](std::string host, std::vector<remotewrite::Sample> samples) {
    for (remotewrite::Sample& sample : samples) {
      sample.Timestamp += 1'700'000'000'000;
    }
    return TimeSeries{{{"host", std::move(host)}, {"__name__", "cpu_load"}}, std::move(samples)};
  };
  testkit::ManualClock clock;
  {
    // The end of this block waits for the writers, so the samples are sent before the query below.
    Writers writers(clock);
    // The second sample of the same time makes Prometheus refuse a whole request.
    writers.ForRemoteWrite("1/a", endpoint,
                           0)({series("a", {{1, 1000}, {2, 2000}, {9, 2000}, {3, 3000}}), series("b", {{4, 1000}})});
    // With 1,000 ms to keep, "c" loses 1,500 and also 2,000, which lies exactly 1,000 after the
    // first. 2,001 and 3,002 each lie 1,001 after the last one sent. "d" is measured by itself.
    writers.ForRemoteWrite("1/a", endpoint, 1000)({series("c", {{1, 1000}, {2, 1500}, {3, 2000}}),
                                                   series("d", {{5, 1200}}), series("c", {{4, 2001}, {5, 3002}})});
  }
  EXPECT_THAT(SamplesIn(server), ElementsAre("a 1@1700000001 2@1700000002 3@1700000003", "b 4@1700000001",
                                             "c 1@1700000001 4@1700000002.001 5@1700000003.002", "d 5@1700000001.200"));
}

}  // namespace
}  // namespace lumeris::pipeline
