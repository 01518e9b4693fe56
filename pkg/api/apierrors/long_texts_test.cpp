/*
 * Sends texts of exactly the allowed length and then one character more through the API, on
 * several databases. The first must be stored; the second must come back as a 400 that names the
 * limit, except on SQLite, where it is accepted too. One test covers tags and descriptions, the
 * other the name and tags of a legacy alert.
 */
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::apierrors {
namespace {

using testkit::Answered;
using testkit::Says;

class LongTextsTest : public testkit::ConsoleTest {};
ON_ALL_DATABASES(LongTextsTest);

TEST_P(LongTextsTest, WhatDoesntFitItsColumnIsRefusedWithTheReason) {
  // The rows share one console and build on each other: the patch of `d1` needs the element that
  // the `dN` row made on its first attempt, and annotation 1 comes from an earlier post. In
  // `a:TEXT` the value alone may have 100 characters, as the key is not counted with it.
  const struct {
    std::string Method;
    std::string Path;
    std::string Body;  ///< "TEXT" is the long one, "N" the number of the attempt.
    size_t Longest;
    std::string Reason;
  } cases[] = {
      {"POST", "/api/dashboards/db", R"({"dashboard":{"title":"A N","tags":["a","TEXT"]}})", 50,
       "tag too long, max 50 characters"},
      {"POST", "/api/dashboards/import", R"({"dashboard":{"title":"B N","tags":["TEXT"]}})", 50,
       "tag too long, max 50 characters"},
      {"POST", "/api/dashboards/import", R"({"dashboard":{"title":"C N","panels":[{"libraryPanel":{"uid":"cN",
          "name":"C N"}}],"__elements":{"cN":{"model":{"description":"TEXT"}}}}})",
       2048, "description too long, max 2048 characters"},
      {"POST", "/api/library-elements", R"({"uid":"dN","name":"D N","kind":1,"model":{"description":"TEXT"}})", 2048,
       "description too long, max 2048 characters"},
      {"PATCH", "/api/library-elements/d1", R"({"kind":1,"version":N,"model":{"description":"TEXT"}})", 2048,
       "description too long, max 2048 characters"},
      {"POST", "/api/annotations", R"({"text":"a","tags":["TEXT"]})", 100, "tag too long, max 100 characters"},
      {"POST", "/api/annotations", R"({"text":"a","tags":["a:TEXT"]})", 100, "tag too long, max 100 characters"},
      {"POST", "/api/annotations/graphite", R"({"what":"a","tags":"b TEXT"})", 100, "tag too long, max 100 characters"},
      {"PUT", "/api/annotations/1", R"({"text":"a","tags":["TEXT"]})", 100, "tag too long, max 100 characters"},
      {"PATCH", "/api/annotations/1", R"({"tags":["TEXT"]})", 100, "tag too long, max 100 characters"},
  };
  testkit::Caller admin = console.As(console.Admin());
  for (const auto& request : cases) {
    SCOPED_TRACE(text::Concat(request.Method, " ", request.Path, " ", request.Body));
    const auto send = [&](std::string_view attempt, size_t length) {
      // Replaces each capital N, so no other word in a body may contain one. As a version it fits
      // both attempts at the patch: 1 for the new element, 2 after the first change.
      const std::string body = text::ReplaceAll(request.Body, "N", attempt);
      // The letter takes two bytes in UTF-8, so 50 of them are 100 bytes, and a limit counted in
      // bytes would already refuse the first attempt.
      return admin.Do(request.Method, request.Path,
                      text::ReplaceAll(body, "TEXT", text::Repeat("щ", static_cast<int64_t>(length))));
    };
    EXPECT_THAT(send("1", request.Longest), Answered(200));
    EXPECT_THAT(send("2", request.Longest + 1), GetParam() == "sqlite3" ? Answered(200) : Says(400, request.Reason));
  }
}

class LongAlertTextsTest : public testkit::ConsoleTest {
 protected:
  LongAlertTextsTest()
      : ConsoleTest("force_migration = true\n[unified_alerting]\nenabled = false\n[alerting]\nenabled = true") {}
};
ON_ALL_DATABASES(LongAlertTextsTest);

TEST_P(LongAlertTextsTest, OfALegacyAlertAreRefusedWithTheReason) {
  testkit::Caller admin = console.As(console.Admin());
  // The panel's target names no data source, so the alert relies on this default one.
  ASSERT_THAT(admin.Post("/api/datasources", R"({"name":"td","type":"testdata","access":"proxy","isDefault":true})"),
              Answered(200));
  // Each call writes the dashboard `load` again, which `overwrite` allows.
  const auto save = [&](size_t nameLength, size_t keyLength, size_t valueLength) {
    const auto letters = [](size_t count) { return text::Repeat("щ", static_cast<int64_t>(count)); };
    return admin.Post("/api/dashboards/db",
                      text::Format(R"({"overwrite":true,"dashboard":{"title":"Load","uid":"load","panels":[{"id":2,)"
                                   R"("targets":[{"refId":"A"}],"alert":{"name":"%s","frequency":"1m","conditions":[)"
                                   R"({"type":"query","query":{"params":["A","5m","now"]},"reducer":{"type":"last"},)"
                                   R"("evaluator":{"type":"gt","params":[50]}}],"alertRuleTags":{"%s":"%s"}}}]}})",
                                   letters(nameLength), letters(keyLength), letters(valueLength)));
  };
  const auto refused = [](std::string_view reason) {
    return GetParam() == "sqlite3" ? testing::Matcher<testkit::Answer>(Answered(200)) : Says(400, reason);
  };
  // First the three texts are at their limits together, then one at a time goes over, so the
  // reason can only come from that one. Key and value share a message.
  EXPECT_THAT(save(255, 100, 100), Answered(200));
  EXPECT_THAT(save(256, 1, 1), refused("alert name too long, max 255 characters"));
  EXPECT_THAT(save(1, 101, 1), refused("alert tag too long, max 100 characters"));
  EXPECT_THAT(save(1, 1, 101), refused("alert tag too long, max 100 characters"));
}

}  // namespace
}  // namespace lumeris::apierrors
