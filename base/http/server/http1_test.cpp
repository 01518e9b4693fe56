/*
 * Checks the HTTP/1 server from the outside: a raw client sends bytes to a test server, and the
 * expectations look at what comes back or how the connection ends. `Echo` answers with what it
 * understood of a request, so that `Talk` and `Echoes` can show where one request ended and the
 * next began. `Obey` takes its steps from the query, so that a table of request lines can pin down
 * whole answers. Tests of timing and ownership pass contexts, outcomes or connections out of the
 * handler through queues and signals, and wait on those instead of sleeping.
 */
#include "base/http/testkit/raw_client.h"
#include "base/http/testkit/test_server.h"
#include "base/net/errors.h"
#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

using namespace std::string_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testkit::RawClient;
using testkit::TestServer;

const Context Forever;
const std::string Get = "GET / HTTP/1.1\r\nHost: a\r\n\r\n";
// `Connection: close` makes the server end the connection after this answer, which lets
// `ReadToEnd` return without waiting for a timeout.
const std::string LastGet = "GET /last HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n";

/// Answers "[METHOD PATH BODY]"; leaves the body of "/skip" unread.
void Echo(ResponseWriter& writer, Request& request) {
  // Without a body to read, the empty result leaves nothing behind the path's space, as in "[GET /
  // ]".
  const bool reads = request.Body && request.URL.Path != "/skip";
  const Result<std::string> body = reads ? io::ReadAll(*request.Body) : Result<std::string>();
  // A failed read puts the error's text in the place of the body, so a test can read it from the
  // answer.
  writer.Write(text::Format("[%s %s %s]", request.Method, request.URL.Path, body ? *body : body.Err().Text())).Ignore();
}

/// All that the server says to the bytes until it closes, with "\n" as line end and without the dates.
std::string Talk(const TestServer& server, std::string_view bytes) {
  RawClient client(server.Address());
  client.Send(bytes);
  // A reset connection makes `ReadToEnd` fail, so `Talk` also checks that the server ended the
  // connection in an orderly way.
  std::vector<std::string> lines = text::Split(MUST(client.ReadToEnd()), "\r\n");
  std::erase_if(lines, [](const std::string& line) { return line.starts_with("Date: "); });
  return text::Join(lines, "\n");
}

/// Only what `Echo` wrote.
std::string Echoes(std::string_view answers) {
  std::string echoes;
  // What precedes the first "[" is a head without "]" and is dropped. A later piece such as "GET /
  // ]HTTP/1.1 200 OK..." is cut at its "]" and becomes "[GET / ]", which also removes the next
  // answer's head.
  for (const std::string_view piece : text::SplitViews(answers, "[")) {
    echoes += piece.contains(']') ? text::Concat("[", text::Cut(piece, "]").Before, "]") : "";
  }
  return echoes;
}

TEST(HTTP1, DescribesTheRequest) {
  tasks::Queue<Request> seen(2);
  const TestServer server([&](ResponseWriter&, Request& request) { seen.Offer(request); });
  RawClient client(server.Address());
  client.Send("PUT /a%2Fb?x=1 HTTP/1.1\r\nhost: site:80\r\nx-one:  1 \r\nX-One: 2\r\nContent-Length: 2\r\n\r\nhi");
  // The handler writes nothing, so this head goes out after it has returned, and the request is in
  // the queue by then.
  EXPECT_THAT(client.ReadThrough("\r\n\r\n"), testing::ContainsRegex("Date: ..., .. ... 20.. ..:..:.. GMT\r\n"));

  const Request request = MUST(seen.Receive(Forever));
  EXPECT_EQ(request.Method, "PUT");
  EXPECT_EQ(request.URL.Path, "/a/b");
  EXPECT_EQ(request.RequestURI, "/a%2Fb?x=1");
  EXPECT_EQ(request.Host, "site:80");
  // `Host` is missing because `ReadHead` removes it once it has set the target. Repeated fields
  // stay apart, and the blanks around a value are gone.
  EXPECT_EQ(request.Header, (Header{{"X-One", "1"}, {"X-One", "2"}, {"Content-Length", "2"}}));
  EXPECT_EQ(request.ContentLength, 2);
  EXPECT_EQ(request.RemoteAddr, client.Conn().LocalAddr().String());
  // The copied request outlives its exchange, so its body must fail instead of reading what the
  // connection receives next.
  EXPECT_FAILS(io::ReadAll(*request.Body), ErrBodyClosed);

  client.Send("GET http://other/ HTTP/1.1\r\nHost: site\r\n\r\n");
  // The host in an absolute target wins over the `Host` field.
  EXPECT_EQ(MUST(seen.Receive(Forever)).Host, "other");
}

TEST(HTTP1, KeepsPipelinedRequestsApart) {
  const TestServer server(Echo);
  // The first "/skip" declares 27 bytes, exactly the length of `Get` behind it: that text is a
  // body and must not be served as a request. The "\r\n" after "one" lies outside the 3 declared
  // bytes and must be passed over before the next request line.
  const std::string requests =
      Get + "POST /a HTTP/1.1\r\nHost: a\r\nContent-Length: 3\r\n\r\none\r\n" +
      "POST /b HTTP/1.1\r\nHost: a\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nt\r\n2\r\nwo\r\n0\r\n\r\n" +
      "POST /skip HTTP/1.1\r\nHost: a\r\nContent-Length: 27\r\n\r\n" + Get +
      "POST /skip HTTP/1.1\r\nHost: a\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nx\r\n0\r\n\r\n" + LastGet;
  const std::string expected = "[GET / ][POST /a one][POST /b two][POST /skip ][POST /skip ][GET /last ]";
  // The added `Get` comes after a request that closes the connection, so it must stay unanswered.
  EXPECT_EQ(Echoes(Talk(server, requests + Get)), expected);

  RawClient trickling(server.Address());
  // Single bytes split the heads, chunk sizes and bodies at every possible place, so parsing must
  // resume where it stopped.
  for (const char byte : requests) {
    trickling.Send({&byte, 1});
  }
  EXPECT_EQ(Echoes(MUST(trickling.ReadToEnd())), expected);
}

TEST(HTTP1, RefusesWhatCouldBeReadInTwoWaysAndCloses) {
  const TestServer server(Echo, {.MaxHeaderBytes = 10'000});
  const std::string post = "POST / HTTP/1.1\r\nHost: a\r\n";
  // The heads lack their closing blank line, which the loop adds. 18446744073709551621 is 2^64 + 5
  // and would pass for 5 if it overflowed unnoticed. The `s` suffix keeps the text behind the null
  // character. The 1001 short fields take 4004 bytes, well under the limit of 10,000, so their
  // number has to be limited too.
  const std::pair<std::string, int> cases[] = {
      {post + "Content-Length: 5\r\nTransfer-Encoding: chunked\r\n", 400},
      {post + "Content-Length: 5\r\nContent-Length: 0\r\n", 400},
      {post + "Content-Length: +5\r\n", 400},
      {post + "Content-Length: 5, 5\r\n", 400},
      {post + "Content-Length:\r\n", 400},
      {post + "Content-Length: 18446744073709551621\r\n", 400},
      {post + "Transfer-Encoding : chunked\r\n", 400},
      {post + "X: y\r\n Transfer-Encoding: chunked\r\n", 400},
      {post + "X: y\rTransfer-Encoding: chunked\r\n", 400},
      {post + "X: y\0z\r\n"s, 400},
      {post + "Transfer-Encoding: gzip, chunked\r\n", 501},
      {post + "Transfer-Encoding: chunked\r\nTransfer-Encoding: identity\r\n", 501},
      {"POST / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n", 400},
      {post + "Host: b\r\n", 400},
      {"GET / HTTP/1.1\r\n", 400},
      {"GET / HTTP/1.1\r\nHost: a/b\r\n", 400},
      {"GET /a b HTTP/1.1\r\nHost: a\r\n", 400},
      {"GET /%zz HTTP/1.1\r\nHost: a\r\n", 400},
      {"GET a HTTP/1.1\r\nHost: a\r\n", 400},
      {"PRI * HTTP/2.0\r\n", 505},
      {post + "Expect: miracles\r\n", 417},
      {post + "X: " + std::string(10'000, 'x') + "\r\n", 431},
      {post + text::Repeat("A:\r\n", 1001), 431},
  };
  for (const auto& [head, status] : cases) {
    // "0\r\n\r\n" is a whole body both as 5 counted bytes and as an empty chunked one. Had the
    // server settled for either reading, it would go on to answer `Get`, and the count of status
    // lines would be 2.
    const std::string answer = Talk(server, head + "\r\n0\r\n\r\n" + Get);
    EXPECT_THAT(answer, StartsWith(text::Format("HTTP/1.1 %d ", status))) << head.substr(0, 90);
    EXPECT_EQ(text::Count(answer, "HTTP/1.1 "), 1);
  }
}

TEST(HTTP1, ServesNothingAfterABrokenBody) {
  const TestServer server(Echo);
  // "x" is no chunk size, so the place where the next request starts can't be known, although a
  // well-formed one follows.
  const std::string rest = " HTTP/1.1\r\nHost: a\r\nTransfer-Encoding: chunked\r\n\r\nx\r\n" + Get;
  EXPECT_EQ(Echoes(Talk(server, "POST /" + rest)), "[POST / invalid chunk size]");
  // Here the error turns up after the answer, when the server tries to skip the body, and must
  // still keep it from serving `Get`.
  EXPECT_EQ(Echoes(Talk(server, "POST /skip" + rest)), "[POST /skip ]");

  RawClient client(server.Address());
  client.Send("POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 9\r\n\r\nshort");
  // Closes one direction only: the server sees the end after 5 of 9 bytes, and the client can
  // still read the answer.
  client.Conn().CloseWrite();
  EXPECT_EQ(Echoes(MUST(client.ReadToEnd())), "[POST / unexpected EOF]");
}

TEST(HTTP1, AnswersAClientThatIsStillSendingAHugeBody) {
  const TestServer server(Echo);
  // The declared length is far above the 256 KiB that the server is willing to skip, so it
  // announces the close in the head instead of waiting for the rest.
  const std::string answer =
      Talk(server, "POST /skip HTTP/1.1\r\nHost: a\r\nContent-Length: 900000000\r\n\r\n" + std::string(50'000, 'x'));
  EXPECT_THAT(answer, EndsWith("Connection: close\n\n[POST /skip ]"));
}

TEST(HTTP1, AsksForTheBodyOnlyWhenItIsRead) {
  const TestServer server(Echo);
  const std::string rest = " HTTP/1.1\r\nHost: a\r\nExpect: 100-continue\r\nContent-Length: 2\r\n\r\n";
  RawClient client(server.Address());
  client.Send("PUT /" + rest);
  EXPECT_EQ(client.ReadThrough("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  client.Send("hi");
  // Once the client was asked and its body was read to the end, nothing is in doubt and the
  // connection can be kept.
  EXPECT_THAT(client.ReadThrough("[PUT / hi]"), Not(HasSubstr("close")));

  // The handler doesn't read, so no 100 is sent. The client might still send its body unasked,
  // which is why the server must close.
  EXPECT_THAT(Talk(server, "PUT /skip" + rest), testing::AllOf(StartsWith("HTTP/1.1 200"), HasSubstr("close")));
}

/// Does what the query says, step by step.
void Obey(ResponseWriter& writer, Request& request) {
  for (const std::string& step : text::FieldsBy(request.URL.RawQuery, "&")) {
    const std::string name(text::Cut(step, "=").Before);
    const std::string value = MUST(url::QueryUnescape(text::Cut(step, "=").After));
    if (name == "status") {
      writer.WriteHeader(static_cast<int>(text::ParseIntClamped(value)));
    } else if (name == "write") {
      writer.Write(value).Ignore();
    } else if (name == "flush") {
      writer.Flush();
    } else if (name == "abort") {
      Abort();
    } else if (name == "throw") {
      throw std::runtime_error("boom");
    } else {
      // Any other name becomes a header field. An empty value counts as set: "Content-Type=" keeps
      // the type from being guessed, and no such field is sent.
      writer.Header().Set(name, value);
    }
  }
}

TEST(HTTP1, FramesAnswers) {
  lumeris::testkit::CapturedLog log;
  const TestServer server(Obey, {.Log = &log});
  const std::string ok = "HTTP/1.1 200 OK\n";
  const std::string plain = "Content-Type: text/plain; charset=utf-8\n";
  // The answer to `LastGet`. At the end of an expected text it shows that the connection outlived
  // the first answer.
  const std::string next = ok + "Content-Length: 0\nConnection: close\n\n";
  // With `Connection=close`, `next` is the first answer itself, and `LastGet` gets none. In
  // "write=a&flush&flush&write=bc" the second flush must send nothing, since an empty chunk would
  // end the body. An answer aborted after a flush lacks the final "0" chunk; one aborted before it
  // leaves no bytes at all, because "a" was still in the buffer.
  const std::pair<std::string, std::string> cases[] = {
      {"GET /?write=<html>&write=x",
       ok + "Content-Type: text/html; charset=utf-8\nContent-Length: 7\n\n<html>x" + next},
      {"GET /?Content-Type=&write=a", ok + "Content-Length: 1\n\na" + next},
      {"GET /?write=a&flush&flush&write=bc", ok + plain + "Transfer-Encoding: chunked\n\n1\na\n2\nbc\n0\n\n" + next},
      {"GET /?Transfer-Encoding=chunked&Content-Length=x&write=a", ok + plain + "Content-Length: 1\n\na" + next},
      {"GET /?status=201&Late=1&status=500", "HTTP/1.1 201 Created\nContent-Length: 0\n\n" + next},
      {"GET /?X=a%0D%0AY:%00b", ok + "X: a  Y: b\nContent-Length: 0\n\n" + next},
      {"GET /?Connection=close", next},
      // No body where none may be.
      {"HEAD /?write=abc", ok + plain + "Content-Length: 3\n\n" + next},
      {"HEAD /?write=abc&flush&write=d", ok + plain + "\n" + next},
      {"HEAD /?Content-Length=9", ok + "Content-Length: 9\n\n" + next},
      {"GET /?Content-Length=1&status=204&write=a&flush", "HTTP/1.1 204 No Content\n\n" + next},
      {"GET /?status=304&write=a", "HTTP/1.1 304 Not Modified\n\n" + next},
      {"GET /?status=101&write=a", "HTTP/1.1 101 Switching Protocols\n\n"},
      {"GET /?status=103&status=204", "HTTP/1.1 103 Early Hints\n\nHTTP/1.1 204 No Content\n\n" + next},
      // A declared length holds.
      {"GET /?Content-Length=1&write=a&write=b", ok + plain + "Content-Length: 1\n\na" + next},
      {"GET /?Content-Length=2&write=a", ok + plain + "Content-Length: 2\n\na"},
      // What is cut off does not look complete.
      {"GET /?write=a&abort", ""},
      {"GET /?write=a&flush&abort", ok + plain + "Transfer-Encoding: chunked\n\n1\na\n"},
      {"GET /?write=a&flush&throw", ok + plain + "Transfer-Encoding: chunked\n\n1\na\n"},
  };
  for (const auto& [line, expected] : cases) {
    EXPECT_EQ(Talk(server, line + " HTTP/1.1\r\nHost: a\r\n\r\n" + LastGet), expected) << line;
  }
  // One line for the whole table: the thrown exception is logged, while the aborts are not.
  EXPECT_THAT(log.Lines(), testing::ElementsAre(HasSubstr("error=boom")));

  // Nothing was sent before the throw, so the 500 can replace the handler's fields and body.
  // "ecret" matches both spellings, and the closing `next` shows that the connection is kept.
  const std::string failed = Talk(server, "GET /?Secret=1&write=secret&throw HTTP/1.1\r\nHost: a\r\n\r\n" + LastGet);
  EXPECT_THAT(failed, StartsWith("HTTP/1.1 500 "));
  EXPECT_THAT(failed, testing::AllOf(EndsWith("\n\nInternal Server Error\n" + next), Not(HasSubstr("ecret"))));
}

TEST(HTTP1, SpeaksTheOldVersion) {
  const TestServer server(Obey);
  // HTTP/1.0 has no chunks. The first answer has a length and can keep the connection; the second
  // is flushed before its length is known, so it must end with the connection although the client
  // asked to keep it.
  EXPECT_EQ(Talk(server,
                 "GET / HTTP/1.0\r\nConnection: Keep-Alive\r\n\r\n"
                 "GET /?flush&write=a HTTP/1.0\r\nConnection: keep-alive\r\n\r\n"),
            "HTTP/1.1 200 OK\nContent-Length: 0\nConnection: keep-alive\n\nHTTP/1.1 200 OK\nConnection: close\n\na");

  RawClient client(server.Address());
  client.Send("GET /?write=a&flush&abort HTTP/1.0\r\n\r\n");
  // Without chunks or a length, an orderly end would make the aborted "a" look like a whole
  // answer, hence the reset.
  EXPECT_FAILS(client.ReadToEnd(), HasSubstr("connection reset"));
}

TEST(HTTP1, HandsTheConnectionOver) {
  tasks::Queue<std::unique_ptr<net::Conn>> taken(1);
  TestServer server([&](ResponseWriter& writer, Request&) {
    writer.Header().Set("Connection", "Upgrade");
    writer.WriteHeader(StatusSwitchingProtocols);
    auto conn = MUST(writer.Hijack());
    EXPECT_FAILS(writer.Write("x"), ErrHijacked);
    taken.Offer(std::move(conn));
  });
  RawClient client(server.Address());
  // "early" may already be in the server's input buffer when the handler takes the connection, and
  // must be handed over with it.
  client.Send(Get + "early");
  // The handler's own `Connection` field gets through because of the 101; for other final answers
  // `AddField` drops it.
  EXPECT_THAT(client.ReadThrough("\r\n\r\n"),
              StartsWith("HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\n"));

  auto owner = std::make_unique<RawClient>(MUST(taken.Receive(Forever)));
  // The server no longer owns the connection, so its shutdown neither waits for it nor ends it, as
  // the later exchange of bytes shows.
  EXPECT_OK(server.Shutdown(Forever));
  client.Send(" late");
  EXPECT_EQ(owner->ReadThrough("late"), "early late");
  owner->Send("bye");
  owner.reset();
  EXPECT_EQ(MUST(client.ReadToEnd()), "bye");
}

TEST(HTTP1, EndsTheContextWhenTheClientLeaves) {
  // Declared before the server, and so destroyed after it, because the handler refers to it.
  tasks::Signal noticed;
  const TestServer server([&](ResponseWriter& writer, Request& request) {
    // Sends the head early, so the client knows that the handler is running before it leaves.
    writer.Flush();
    std::ignore = tasks::WaitForEnd(request.Context);
    noticed.Set();
  });
  {
    // The client closes its connection at the end of this block.
    RawClient client(server.Address());
    client.Send(Get);
    client.ReadThrough("\r\n\r\n");
    EXPECT_FALSE(noticed.IsSet());
  }
  EXPECT_OK(noticed.Wait(Forever.WithTimeout(1min)));
}

TEST(HTTP1, InterruptsATaskThatStillReadsTheBodyWhenTheHandlerReturns) {
  tasks::Group readers;
  const TestServer server([&](ResponseWriter&, Request& request) {
    tasks::Signal begun;
    // The task keeps its own pointer to the body, because it goes on reading after the handler has
    // returned.
    readers.Start([body = request.Body, &begun](const Context&) {
      char first = 0;
      MUST(body->Read({&first, 1}));
      begun.Set();
      return io::ReadAll(*body).Status();
    });
    // By now the task has its first byte and goes on to wait for eight more that never come.
    MUST(begun.Wait(Forever));
  });
  RawClient client(server.Address());
  client.Send("POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 9\r\n\r\nx");
  EXPECT_THAT(client.ReadThrough("\r\n\r\n"), StartsWith("HTTP/1.1 200"));
  // The read must end with an error; otherwise this wait would hang.
  EXPECT_FALSE(readers.Wait());
}

TEST(HTTP1, DropsClientsThatTakeTooLong) {
  const TestServer server(Echo, {.ReadTimeout = 1s});
  RawClient silent(server.Address());
  RawClient halfHead(server.Address());
  RawClient halfBody(server.Address());
  RawClient idle(server.Address());
  halfHead.Send("GET / HTTP/1.1\r\nHo");
  halfBody.Send("POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 9\r\n\r\nx");
  idle.Send(Get);

  EXPECT_EQ(silent.ReadToEnd().Or("still open"), "");
  EXPECT_EQ(halfHead.ReadToEnd().Or("still open"), "");
  // The handler is already running here, so the timeout reaches it as a read error and the client
  // still gets an answer. The two clients above never completed a head and get none.
  EXPECT_THAT(MUST(halfBody.ReadToEnd()), EndsWith("i/o timeout]"));
  EXPECT_THAT(MUST(idle.ReadToEnd()), EndsWith("[GET / ]"));
}

/// More than the system buffers between two sockets.
const std::string Ballast(24 << 20, 'x');

TEST(HTTP1, TheEndOfAnAnswerOutlivesItsHandlerAndComesBeforeTheNext) {
  for (const std::string& requests : {Get + LastGet, LastGet}) {
    tasks::Queue<Context> contexts(2);
    const TestServer server([&](ResponseWriter& writer, Request& request) {
      // As a field, the ballast is part of the unsent head and doesn't block the handler. A
      // `Write` of that size would wait for the client.
      writer.Header().Set("Ballast", Ballast);
      Echo(writer, request);
      MUST(contexts.Send(Forever, request.Context));
    });
    RawClient client(server.Address());
    // The client reads nothing until the context has ended, so that end proves that no thread is
    // held while most of the answer is unsent.
    client.Send(requests);
    // A request's context ends when its thread has nothing more to do.
    ASSERT_EQ(tasks::WaitForEnd(MUST(contexts.Receive(Forever)).WithTimeout(30s)), Error(ErrCanceled));

    const std::string answers = MUST(client.ReadToEnd());
    EXPECT_EQ(Echoes(answers), requests == LastGet ? "[GET /last ]" : "[GET / ][GET /last ]");
    // The division drops the few bytes around the ballast and so counts the ballasts that arrived
    // whole.
    EXPECT_EQ(answers.size() / Ballast.size(), requests == LastGet ? 1U : 2U);
  }
}

TEST(HTTP1, AClientThatDoesNotReadIsCutOffAndHoldsUpNoShutdown) {
  for (const bool handlerWaits : {true, false}) {
    tasks::Queue<Result<>> outcomes(1);
    TestServer server(
        [&](ResponseWriter& writer, Request&) {
          // Either the handler itself waits in `Write`, or it returns at once and the large head
          // is left with the connection. The stall limit must strike in both cases, but only the
          // waiting handler sees the error.
          writer.Header().Set("Ballast", handlerWaits ? "" : Ballast);
          MUST(outcomes.Send(Forever, writer.Write(handlerWaits ? Ballast : "")));
        },
        {.StallTimeout = 50ms});
    RawClient client(server.Address());
    client.Send(Get);
    EXPECT_EQ(MUST(outcomes.Receive(Forever.WithTimeout(1min))).Is(net::ErrTimeout), handlerWaits);
    EXPECT_OK(server.Shutdown(Forever.WithTimeout(1min)));
    EXPECT_FAILS(client.ReadToEnd(), HasSubstr("connection reset"));
  }
}

TEST(HTTP1, ABodyThatStopsComingEndsTheConnection) {
  const TestServer server(Echo, {.StallTimeout = 50ms});
  const std::string rest = " HTTP/1.1\r\nHost: a\r\nContent-Length: 9\r\n\r\npart";
  EXPECT_THAT(Talk(server, "POST /" + rest), EndsWith("i/o timeout]"));
  // Only 4 of 9 bytes arrive. No handler waits for the rest here, so the server's own skipping has
  // to give up.
  EXPECT_THAT(Talk(server, "POST /skip" + rest), EndsWith("[POST /skip ]"));
}

TEST(HTTP1, AConnectionThatWasTakenOverWaitsForItsPeerAsLongAsItsOwnerLikes) {
  tasks::Queue<Result<>> outcomes(2);
  const TestServer server(
      [&](ResponseWriter& writer, Request& request) {
        // Reading the body puts the stall limit in force first, so the test shows that `Hijack`
        // lifts it.
        MUST(io::ReadAll(*request.Body));
        const auto conn = MUST(writer.Hijack());
        std::string byte = " ";
        // The limit of 1 ms would strike long before these 100 ms, so the expected error proves
        // that the owner's deadline ended the wait.
        MUST(outcomes.Send(Forever, conn->Read(Forever.WithTimeout(100ms), byte).Status()));
        MUST(outcomes.Send(Forever, conn->Write(Forever.WithTimeout(100ms), Ballast)));
      },
      {.StallTimeout = 1ms});
  RawClient client(server.Address());
  client.Send("POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 1\r\n\r\nx");
  EXPECT_FAILS(MUST(outcomes.Receive(Forever)), ErrDeadlineExceeded);
  EXPECT_FAILS(MUST(outcomes.Receive(Forever)), ErrDeadlineExceeded);
}

}  // namespace
}  // namespace lumeris::http
