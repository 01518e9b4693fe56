/*
 * Checks which parameters BindRequest takes from a query and how it refuses bad requests. Bind
 * looks the operation up by the target's path and turns either result into one string, so that a
 * table row can state the bound query or the status and body.
 */
#include "launch-service/restapi/binding.h"

#include <algorithm>

#include "base/http/testkit/recorder.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::restapi {
namespace {

/// The parameters as a query, or "STATUS BODY" of the answer to a request that is wrong.
std::string Bind(std::string_view target, http::Header header = {}, std::string body = {}) {
  http::Request request = http::testkit::IncomingRequest("GET", target, std::move(header), std::move(body));
  const auto operations = Operations();
  // The targets lack "/v1" because the table's paths do. A target must name a path of the table,
  // since the result of the search is dereferenced directly.
  const auto operation = std::ranges::find(operations, request.URL.Path, &Operation::Path);
  http::testkit::Recorder answer;
  const std::optional<url::Values> values = BindRequest(*operation, answer, request);
  return values ? values->Encode() : text::Format("%d %s", answer.Status, answer.Body);
}

TEST(BindRequest, TakesTheLastValueOfEachParameter) {
  const std::string missing = R"(422 {"code":602,"message":"var-signatures in query is required"})";
  const std::string panel = "/search-panel/callback?dashboardPath=d&resourceType=r&panelId=";
  // Names are case-sensitive and unlisted ones such as "other" are dropped, while optional
  // parameters that were not sent appear with an empty value. "%2B7" decodes to "+7", which passes
  // as an integer and keeps its sign. 9223372036854775808 is one more than the largest int64 and
  // is refused with 601.
  const std::pair<std::string, std::string> cases[] = {
      {"/vm?var-signatures=a&var-signatures=b%20c+d&other=1", "var-data_centers=&var-signatures=b+c+d"},
      {"/host?var-data_centers=x&var-data_centers=&var-signatures=x", "var-data_centers=&var-signatures=x"},
      {"/vm?var-signatures=a&var-signatures=", missing},
      {"/vm?var-signatures", missing},
      {"/vm?VAR-signatures=a", missing},
      {"/raid-cache", R"(422 {"code":602,"message":"var-caches in query is required"})"},
      {panel + "-3", "dashboardPath=d&panelId=-3&resourceType=r&searchWord="},
      {panel + "%2B7", "dashboardPath=d&panelId=%2B7&resourceType=r&searchWord="},
      {panel + "%3C%22", R"(422 {"code":601,"message":"panelId in query must be of type int64: \"\u003c\\\"\""})"},
      {panel + "9223372036854775808",
       R"(422 {"code":601,"message":"panelId in query must be of type int64: \"9223372036854775808\""})"},
  };
  for (const auto& [target, want] : cases) {
    EXPECT_EQ(Bind(target), want) << target;
  }
}

TEST(BindRequest, SpeaksOnlyJSON) {
  // "/status" has no parameters, so an accepted request yields an empty string.
  const std::string refused =
      R"(406 {"code":406,"message":"unsupported media type requested, only [application/json] are available"})";
  const std::pair<std::string, std::string> accepts[] = {
      {"text/html, */*;q=0.8", ""}, {"Application/JSON; charset=utf-8", ""}, {"application/*", ""},
      {"text/html", refused},       {"application/json;q=0", refused},
  };
  for (const auto& [accept, want] : accepts) {
    EXPECT_EQ(Bind("/status", {{"Accept", accept}}), want) << accept;
  }
  // The requests of all rows accept only text/html, which is worth a 406. Just the JSON type gets
  // that far; the other rows show that Content-Type is judged before Accept.
  const std::pair<std::string, std::string> types[] = {
      {"application/JSON; charset=utf-8", refused},
      {"", R"(415 {"code":415,"message":"unsupported media type \"application/octet-stream\", only )"
           R"([application/json] are allowed"})"},
      {"a b", R"(400 {"code":400,"message":"parsing Content-Type header from \"a b\" failed, because mime: )"
              R"(expected slash after first token"})"},
  };
  for (const auto& [type, want] : types) {
    EXPECT_EQ(Bind("/status", {{"Content-Type", type}, {"Accept", "text/html"}}, "{}"), want) << type;
  }
}

}  // namespace
}  // namespace lumeris::restapi
