#include "launch-service/ujrw/ostrel_query.h"

#include "base/http/transport.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/time/time.h"
#include "launch-service/testkit/ardentix_server.h"

namespace lumeris::ujrw {
namespace {

using testing::HasSubstr;

class OstrelQueryTest : public testing::Test {
 protected:
  Result<std::string> FindProcessor(std::string_view processor) const {
    return ExecuteInParallel({}, log, executor, MUST(QueriesForProcessor(processor, "4711", now)));
  }

  const Time now = Time::FromCivil({2024, 12, 31, 23, 59}, Zone::UTC());
  launch_service::testkit::ArdentixServer server;
  const http::Client client;
  io::StringWriter output;
  const linelog::LineWriter log{output};
  const UjrwExecutor executor{client, log, {.Url = server.URL(), .Token = "token"}};
};

TEST_F(OstrelQueryTest, LooksAtTheWholeDay) {
  EXPECT_EQ(MUST(QueryForSignature("host#a/b", now)),
            R"({"query":"host[=__sig__ rx ^\\Qhost#a/b\\E$]","startTime":"20241231_000000",)"
            R"("endTime":"20250101_000000"})");
}

TEST_F(OstrelQueryTest, FindsExactlyTheSignature) {
  const std::string signatures[] = {
      "vm#a",
      "vm#ab",
      "vm#.*",
      R"(vm#\E.*\Q)",
      R"(vm#\\E)",
      R"(vm#a\)",
      R"(vm#"},{"x":")",
      "vm#a\nb",
      "vm#a$]/&vm[=__sig__ rx ^.*",
      "vm#ä€",
      "vm#",
      "vm#a#b",
      "v-m_1.x#a",
      R"(vm#\E)",
  };
  for (const std::string& signature : signatures) {
    server.AddObject({.Signature = signature});
  }
  for (const std::string& signature : signatures) {
    EXPECT_EQ(MUST(ExecuteNoMatchIgnore({}, log, executor, MUST(QueryForSignature(signature, now)))), signature);
  }
  for (const std::string_view other : {"vm#b", "VM#a", "vm#aa"}) {
    EXPECT_EQ(MUST(ExecuteNoMatchIgnore({}, log, executor, MUST(QueryForSignature(other, now)))), "");
  }
  for (const std::string_view invalid : {"vm", "", "#a", "x[=a rx .*]/&y#z", "v m#a", "vm\n#a"}) {
    EXPECT_FAILS(QueryForSignature(invalid, now), text::Format("signature %s is invalid", invalid));
  }
}

TEST_F(OstrelQueryTest, FindsProcessorsByNameAndThenByNumber) {
  server.AddObject({.Signature = "raidMPB#4711-0-MPB-3", .StorageSerial = "4711", .Attributes = {{"mpbId", "7"}}});
  server.AddObject({.Signature = "raidMPB#4711-1-X", .StorageSerial = "4711", .Attributes = {{"mpbId", "3"}}});
  server.AddObject({.Signature = "raidMPB#4711-2-X", .StorageSerial = "4711", .Attributes = {{"mpbId", "33"}}});
  server.AddObject({.Signature = "raidMPB#815-0-MPB-3", .StorageSerial = "815", .Attributes = {{"mpbId", "3"}}});
  EXPECT_EQ(MUST(FindProcessor("MPB-3")), "raidMPB#4711-0-MPB-3");
  EXPECT_EQ(MUST(FindProcessor("mpb3x")), "raidMPB#4711-1-X");
  EXPECT_EQ(MUST(FindProcessor(".3")), "raidMPB#4711-1-X");
  EXPECT_FAILS(FindProcessor("MPB-9"), "no signature is matched.");
  EXPECT_FAILS(QueriesForProcessor("MPB", "4711", now), "invalid processor name MPB is specified.");
}

TEST_F(OstrelQueryTest, TakesTheFirstOfSeveralQueriesThatMatchesOnce) {
  server.Override([](http::ResponseWriter& writer, http::Request& request, std::string_view body) {
    if (body == "silence") {
      const Error whenTheClientLeaves = tasks::WaitForEnd(request.Context);
    }
    writer.WriteHeader(body == "failure" ? 500 : 200);
    writer.Write(body).Ignore();  // Each query is answered with itself.
  });
  const std::string none = R"({"status":{"matched":0}})";
  const std::string many = R"({"result":[{"signature":"x"}],"status":{"matched":3}})";
  const std::string a = R"({"result":[{"signature":"a"}],"status":{"matched":1}})";
  const std::string b = R"({"result":[{"signature":"b"}],"status":{"matched":1}})";
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{a, b}, "a"},    {{b, a}, "b"},      {{a, "silence"}, "a"},     {{"failure", b}, "b"},
      {{many, b}, "b"}, {{none, many}, ""}, {{"junk", "failure"}, ""}, {{R"({"status":{"matched":1}})", b}, "b"},
  };
  for (const auto& [queries, want] : cases) {
    EXPECT_EQ(ExecuteInParallel({}, log, executor, queries).Or(""), want) << queries[0];
  }
  EXPECT_THAT(output.Text,
              HasSubstr("[WARN]  ostrel query matched with invalid count. match count: 3, ostrel query: "));
  EXPECT_THAT(output.Text, HasSubstr("[ERROR] all queries does not match. queries: junk, failure\n"));
}

}  // namespace
}  // namespace lumeris::ujrw
