/*
 * Exercises ServeContent from outside, comparing the status, header and body that a recorder has
 * kept. DigitsNamed builds ten bytes of content with a fixed modification time, and Ask sends a
 * request for it with an entity tag and a cache lifetime already set on the answer. The cases
 * cover the choice of type, conditions, single ranges, multipart answers and content shorter than
 * it claims. Many expected values follow from those fixed bytes, the tag and the two dates, so
 * changing a constant shifts results in several tests.
 */
#include "base/http/content/content.h"

#include "base/errors/guard.h"
#include "base/http/content/content_type.h"
#include "base/http/testkit/recorder.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

constexpr std::string_view Digits = "0123456789";
// One second before Stamp, the smallest step an HTTP date can express.
constexpr std::string_view Earlier = "Sun, 06 Nov 1994 08:49:36 GMT";
constexpr std::string_view Stamp = "Sun, 06 Nov 1994 08:49:37 GMT";

// The time lies half a second after Stamp. HTTP dates hold whole seconds, so a client that echoes
// Stamp gets its 304 only if the fraction is ignored. The content doesn't own its bytes, which is
// fine here because Digits lives as long as the program.
Content DigitsNamed(std::string name) {
  return Content::OfBytes(std::move(name), Time::FromUnix(784111777, 500'000'000), Digits);
}

// Both fields are set before the call, as a handler would do it. The comma inside the tag catches
// a list parser that splits at every comma without regard to quotes.
testkit::Recorder Ask(const Content& content, Header header = {}, std::string_view method = "GET") {
  testkit::Recorder answer;
  answer.Header().Set("ETag", "\"a,1\"");
  answer.Header().Set("Cache-Control", "max-age=60");
  ServeContent(answer, testkit::IncomingRequest(method, "/", std::move(header)), content);
  return answer;
}

TEST(ServeContent, SendsAFileWithItsDescription) {
  const lumeris::testkit::TempFolder folder;
  // 20,000 lines of 11 bytes give the 220,000 expected in "Content-Length".
  const std::string bytes = text::Repeat("var x = 1;\n", 20'000);
  // The upper-case extension shows that the lookup ignores letter case.
  const os::File file = MUST(os::File::Open(folder.Write("app.JS", bytes)));
  const Content content = Content::OfFile(file, MUST(file.Stat()));

  const testkit::Recorder answer = Ask(content);
  EXPECT_EQ(answer.Status, 200);
  EXPECT_TRUE(answer.Body == bytes);
  EXPECT_EQ(answer.Sent.Get("Content-Type"), "text/javascript; charset=utf-8");
  EXPECT_EQ(answer.Sent.Get("Content-Length"), "220000");
  EXPECT_EQ(answer.Sent.Get("Accept-Ranges"), "bytes");

  const testkit::Recorder head = Ask(content, {}, "HEAD");
  // HEAD must describe the same content as GET, including the length of the body it leaves out.
  EXPECT_EQ(head.Sent, answer.Sent);
  EXPECT_EQ(head.Body, "");
}

TEST(ServeContent, SniffsWhatHasNoKnownExtension) {
  // ".x" is not in the extension table, so the type has to come from the bytes. The zero time
  // counts as unknown and must not show up as a date.
  const testkit::Recorder answer = Ask(Content::OfBytes("page.x", Time(), "<html><p>"));
  EXPECT_EQ(answer.Sent.Get("Content-Type"), "text/html; charset=utf-8");
  EXPECT_FALSE(answer.Sent.Has("Last-Modified"));
}

TEST(ServeContent, HonoursConditions) {
  // A tag condition outranks the date condition beside it: the "b" tag with Stamp gives 200,
  // although the date alone would give 304. "If-None-Match" accepts a weak tag, while "If-Match"
  // and "If-Range" need a strong one. A date that can't be read is ignored.
  const std::pair<Header, int> cases[] = {
      {{{"If-Modified-Since", Stamp}}, 304},
      {{{"If-Modified-Since", Earlier}}, 200},
      {{{"If-Modified-Since", "yesterday"}}, 200},
      {{{"If-None-Match", "\"b\", W/\"a,1\""}}, 304},
      {{{"If-None-Match", "*"}}, 304},
      {{{"If-None-Match", "\"b\""}, {"If-Modified-Since", Stamp}}, 200},
      {{{"If-Match", "\"a,1\""}, {"If-Unmodified-Since", Earlier}}, 200},
      {{{"If-Match", "W/\"a,1\""}}, 412},
      {{{"If-Unmodified-Since", Earlier}}, 412},
      {{{"If-Unmodified-Since", Stamp}}, 200},
      {{{"Range", "bytes=0-1"}, {"If-Range", Stamp}}, 206},
      {{{"Range", "bytes=0-1"}, {"If-Range", "\"a,1\""}}, 206},
      {{{"Range", "bytes=0-1"}, {"If-Range", Earlier}}, 200},
      {{{"Range", "bytes=0-1"}, {"If-Range", "W/\"a,1\""}}, 200},
  };
  for (const auto& [header, status] : cases) {
    const testkit::Recorder answer = Ask(DigitsNamed("a.txt"), header);
    EXPECT_EQ(answer.Status, status) << header.begin()->Name << ": " << (header.end() - 1)->Value;
    // A 304 still carries the date, while a 412 must drop it, since its body is not the content.
    EXPECT_EQ(answer.Sent.Get("Last-Modified"), status == 412 ? "" : Stamp);
    EXPECT_EQ(answer.Body.empty(), status == 304);
  }
  // A 304 makes sense only for reads, so the same match on a PUT has to fail with 412.
  EXPECT_EQ(Ask(DigitsNamed("a.txt"), {{"If-None-Match", "*"}}, "PUT").Status, 412);
}

TEST(ServeContent, SendsOneRange) {
  // Ends beyond the content are cut to it, and ranges wholly outside are skipped as long as
  // another one fits. "0-8,1-9" asks for 18 bytes out of 10, so the whole content is sent instead.
  const struct {
    std::string_view field;
    int status;
    std::string_view contentRange;
    std::string_view body;
  } cases[] = {
      {"bytes=2-4", 206, "bytes 2-4/10", "234"},
      {"bytes=7-", 206, "bytes 7-9/10", "789"},
      {"bytes=-2", 206, "bytes 8-9/10", "89"},
      {"bytes=-99", 206, "bytes 0-9/10", Digits},
      {"bytes=9-99999999999999999999", 206, "bytes 9-9/10", "9"},
      {"bytes=20-30, 1-1,", 206, "bytes 1-1/10", "1"},
      {"bytes=0-8,1-9", 200, "", Digits},
      {"lines=1-2", 200, "", Digits},
      {"bytes=10-", 416, "bytes */10", "invalid range: failed to overlap\n"},
      {"bytes=-0", 416, "bytes */10", "invalid range: failed to overlap\n"},
      {"bytes=4-2", 416, "bytes */10", "invalid range\n"},
      {"bytes=--1", 416, "bytes */10", "invalid range\n"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.field);
    const testkit::Recorder answer = Ask(DigitsNamed("a.txt"), {{"Range", test.field}});
    EXPECT_EQ(answer.Status, test.status);
    EXPECT_EQ(answer.Sent.Get("Content-Range"), test.contentRange);
    EXPECT_EQ(answer.Body, test.body);
    // The max-age set in Ask must not survive on a 416, or caches could keep the error for a
    // minute.
    EXPECT_EQ(answer.Sent.Has("Cache-Control"), test.status != 416);
  }
}

TEST(ServeContent, SendsSeveralRangesAsParts) {
  // "-3" means the last three of ten bytes, which is 7-9.
  const testkit::Recorder answer = Ask(DigitsNamed("a.png"), {{"Range", "bytes=0-1,-3"}});
  const MediaType type = MUST(ParseMediaType(answer.Sent.Get("Content-Type")));
  EXPECT_EQ(answer.Status, 206);
  EXPECT_EQ(type.Type, "multipart/byteranges");
  // The length has to count the delimiters and part headers too, not just the five content bytes.
  EXPECT_EQ(answer.Sent.Get("Content-Length"), std::to_string(answer.Body.size()));
  // The boundary is read from the answer and replaced by "B", so the test doesn't depend on its
  // value. The type of the image moves into each part, because the outer field now names the
  // multipart type.
  EXPECT_EQ(text::ReplaceAll(answer.Body, type.Param("boundary"), "B"),
            "--B\r\nContent-Range: bytes 0-1/10\r\nContent-Type: image/png\r\n\r\n01\r\n"
            "--B\r\nContent-Range: bytes 7-9/10\r\nContent-Type: image/png\r\n\r\n789\r\n--B--\r\n");
}

TEST(ServeContent, AbortsWhenTheContentHasShrunk) {
  Content content = DigitsNamed("a.txt");
  // The content now claims 11 bytes but yields 10. The shortfall shows only after the status is
  // written, so the abort signal is the one way left to report it.
  content.Size++;
  EXPECT_FAILS(errors::Guard([&] { Ask(content); }), ErrAbortHandler);
}

}  // namespace
}  // namespace lumeris::http
