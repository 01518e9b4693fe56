#include "pkg/middleware/gziper.h"

#include "base/errors/guard.h"
#include "base/gzip/gzip.h"
#include "base/net/conn.h"
#include "base/testkit/expect.h"
#include "pkg/middleware/recovery.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::middleware {
namespace {

using web::testkit::Recorder;
using web::testkit::Says;

const http::Header AcceptsGzip{{"Accept-Encoding", "deflate, gzip"}};

Result<std::string> Unzipped(const Recorder& answer) {
  return gzip::Decompress(answer.Body, 1000);
}

web::Handler Answers(int status, http::Header header, std::string body) {
  return [=](web::Context& context) {
    context.Resp().Header().SetAll(header);
    context.Resp().WriteHeader(status);
    if (!body.empty()) {
      MUST(context.Resp().Write(body));
    }
  };
}

/// Sends one request through the middlewares into `answer`, which tells what went out even when they fail.
Result<> ServeInto(Recorder& answer, const web::Handlers& links) {
  web::testkit::App app;
  app.NotFound(links);
  http::Request request = http::testkit::IncomingRequest("GET", "/api/search", AcceptsGzip);
  return errors::Guard([&] { app.ServeHTTP(answer, request); });
}

Recorder Compressed(const web::Handler& handler) {
  Recorder answer;
  MUST(ServeInto(answer, {Gziper(), handler}));
  return answer;
}

TEST(Gziper, CompressesAndSniffsThePlainBytes) {
  const Recorder answer = Compressed(Answers(201, {{"Content-Length", "6"}, {"Vary", "Cookie"}}, "<html>"));
  EXPECT_EQ(answer.Status, 201);
  EXPECT_EQ(answer.Sent, (http::Header{{"Vary", "Cookie"},
                                       {"Content-Type", "text/html; charset=utf-8"},
                                       {"Content-Encoding", "gzip"},
                                       {"Vary", "Accept-Encoding"}}));
  EXPECT_EQ(MUST(Unzipped(answer)), "<html>");
}

TEST(Gziper, AnEmptyBodyIsAnEmptyStream) {
  const Recorder answer = Compressed(Answers(401, {}, ""));
  EXPECT_EQ(answer.Status, 401);
  EXPECT_EQ(MUST(Unzipped(answer)), "");
}

TEST(Gziper, SkipsByRequest) {
  for (const char* target : {"/api/datasources/proxy/1/x", "/api/plugins/a", "/api/plugin-proxy/a", "/metrics",
                             "/api/live/ws", "/api/live/push/x", "/public/plugins/x/resources/y"}) {
    EXPECT_EQ(web::testkit::ServeThrough({Gziper(), Says("plain")}, target, AcceptsGzip).Body, "plain") << target;
  }
  EXPECT_EQ(web::testkit::ServeThrough({Gziper(), Says("plain")}, "/api/search").Body, "plain");
}

TEST(Gziper, SkipsByAnswer) {
  const std::tuple<int, http::Header, std::string> cases[] = {
      {204, {}, ""},
      {304, {}, ""},
      {206, {{"Content-Length", "4"}}, "part"},
      {200, {{"Content-Encoding", "br"}}, "encoded"},
  };
  for (const auto& [status, header, body] : cases) {
    const Recorder answer = Compressed(Answers(status, header, body));
    EXPECT_EQ(answer.Status, status);
    EXPECT_EQ(answer.Sent, header);
    EXPECT_EQ(answer.Body, body);
  }
}

TEST(Gziper, DoesNotTurnSilenceIntoSuccess) {
  const Recorder answer = Compressed([](web::Context&) {});
  EXPECT_EQ(answer.Status, 500);
  EXPECT_FALSE(answer.Sent.Has("Content-Encoding"));
  EXPECT_EQ(answer.Body, "Internal Server Error\n");
}

TEST(Gziper, CompressesWhatRecoveryAnswersButLeavesAnAbortedStreamOpen) {
  const setting::Cfg cfg = testkit::LoadCfg();
  Recorder recovered;
  MUST(ServeInto(recovered, {Gziper(), Recovery(cfg), [](web::Context&) { errors::Fail("boom"); }}));
  EXPECT_EQ(MUST(Unzipped(recovered)), "Internal Server Error\n");

  const auto breaksOff = [](web::Context& context) {
    MUST(context.Resp().Write("half"));
    http::Abort();
  };
  Recorder aborted;
  EXPECT_FAILS(ServeInto(aborted, {Gziper(), Recovery(cfg), breaksOff}), http::ErrAbortHandler);
  EXPECT_FAILS(Unzipped(aborted), io::ErrUnexpectedEOF);
}

TEST(Gziper, WritesNothingToAConnectionThatWasTakenOver) {
  struct Hijackable : Recorder {
    Result<std::unique_ptr<net::Conn>> Hijack() override { return {}; }
  } answer;
  const auto upgrades = [](web::Context& context) {
    EXPECT_OK(context.Resp().Hijack());
    EXPECT_EQ(context.Resp().Status(), web::StatusHijacked);
  };
  EXPECT_OK(ServeInto(answer, {Gziper(), upgrades}));
  EXPECT_EQ(answer.Status, 0);

  Compressed([](web::Context& context) {
    EXPECT_FAILS(context.Resp().Hijack(), "GZIP ResponseWriter doesn't implement the Hijacker interface");
  });
}

}  // namespace
}  // namespace lumeris::middleware
