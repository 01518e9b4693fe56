#include "base/http/reply.h"

#include <gtest/gtest.h>

#include "base/http/content/sniff.h"
#include "base/http/testkit/recorder.h"

namespace lumeris::http {
namespace {

using namespace std::string_view_literals;
using Pairs = std::initializer_list<std::pair<std::string_view, std::string_view>>;

TEST(Redirect, ResolvesAndEscapesTheLocation) {
  for (const auto& [location, expected] : Pairs{
           {"https://other/a/../b", "https://other/a/../b"},
           {"//other/a", "//other/a"},
           {"/x/../y/?next=/a/../b", "/y/?next=/a/../b"},
           {"sibling#a//b", "/a%2Fb/sibling#a//b"},
           {"../../up", "/up"},
           {"/ä\r\nX: 1", "/%C3%A4%0D%0AX: 1"},
           {"///other", "/other"},
           {"/x/..//other", "/other"},
           {"/\\other", "/%5Cother"},
           {"/\t/other", "/%09/other"},
       }) {
    testkit::Recorder answer;
    Redirect(answer, testkit::IncomingRequest("POST", "/a%2Fb/page"), location, StatusFound);
    EXPECT_EQ(answer.Status, StatusFound);
    EXPECT_EQ(answer.Sent.Get("Location"), expected);
    EXPECT_EQ(answer.Body, "");
  }
}

TEST(Redirect, GivesABrowserALink) {
  testkit::Recorder answer;
  Redirect(answer, testkit::IncomingRequest("GET", "/"), "/?a=\"&b", StatusMovedPermanently);
  EXPECT_EQ(answer.Sent.Get("Content-Type"), "text/html; charset=utf-8");
  EXPECT_EQ(answer.Body, "<a href=\"/?a=&#34;&amp;b\">Moved Permanently</a>.\n\n");
}

TEST(ReplyError, IsPlainTextThatIsNeverSniffed) {
  const testkit::Recorder answer = testkit::Record(ReplyNotFound, {});
  EXPECT_EQ(answer.Status, StatusNotFound);
  EXPECT_EQ(answer.Sent,
            (Header{{"Content-Type", "text/plain; charset=utf-8"}, {"X-Content-Type-Options", "nosniff"}}));
  EXPECT_EQ(answer.Body, "404 page not found\n");
}

TEST(DetectContentType, KnowsTheCommonKinds) {
  for (const auto& [data, type] : Pairs{
           {"", "text/plain; charset=utf-8"},
           {"{\"a\": \"ä\"}\n", "text/plain; charset=utf-8"},
           {" \n<!doctype html>", "text/html; charset=utf-8"},
           {"<Article>", "text/plain; charset=utf-8"},
           {"\t<?xml version", "text/xml; charset=utf-8"},
           {"\x89PNG\r\n\x1A\n", "image/png"},
           {"RIFF1234WEBPVP8 ", "image/webp"},
           {"RIFF", "text/plain; charset=utf-8"},
           {"\0\0\0\x14"
            "ftypisom\0\0\0\0mp41"sv,
            "video/mp4"},
           {"text\0"sv, "application/octet-stream"},
       }) {
    EXPECT_EQ(DetectContentType(data), type) << data;
  }
  EXPECT_EQ(DetectContentType(std::string(SniffLength, 'a') + '\0'), "text/plain; charset=utf-8");
}

}  // namespace
}  // namespace lumeris::http
