/*
 * Checks the parsing of forms together with the multipart reader and writer beneath it. The
 * helpers build incoming requests whose query always holds `a=query`, so each test can see whether
 * the query was added, and in which order. Failures are checked for what they leave in the form as
 * well as for their error.
 */
#include "base/http/body/form.h"

#include <gtest/gtest.h>

#include "base/crypto/random.h"
#include "base/http/multipart/reader.h"
#include "base/http/multipart/writer.h"
#include "base/http/testkit/recorder.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

/// Hands out a text a few bytes at a time, as a slow connection would.
class TrickleReader final : public io::Reader {
 public:
  TrickleReader(std::string data, size_t step) : source(std::move(data)), step(step) {}

  // Giving less than the buffer holds is allowed for a reader, and makes boundaries fall across
  // several reads.
  Result<size_t> Read(std::span<char> buffer) override {
    return source.Read(buffer.first(std::min(step, buffer.size())));
  }

 private:
  io::StringReader source;
  size_t step;
};

Request Submitting(std::string_view contentType, std::string body, std::string_view method = "POST") {
  return testkit::IncomingRequest(method, "/?a=query", {{"Content-Type", contentType}}, std::move(body));
}

Request Multipart(std::string body) {
  return Submitting("multipart/form-data; boundary=B", std::move(body));
}

// Leaves out the closing boundary, so that parts can be strung together and the caller decides how
// the body ends.
std::string FieldPart(std::string_view value) {
  return text::Concat("--B\r\nContent-Disposition: form-data; name=a\r\n\r\n", value, "\r\n");
}

TEST(Form, BodyFieldsComeBeforeTheQuery) {
  Request request = Submitting("application/x-www-form-urlencoded; charset=utf-8", "a=body&b=x+y");
  MUST(ParseForm(request));
  // The body is used up by now. Parsing again must keep the form as it is, without adding the
  // query twice.
  MUST(ParseForm(request));
  EXPECT_EQ(request.Form->Fields.Encode(), "a=body&a=query&b=x+y");
}

TEST(Form, LeavesOtherBodiesUnread) {
  // The first has another content type; the second has the right one, but a method whose body
  // isn't read as a form.
  for (Request request :
       {Submitting("application/json", "a=1"), Submitting("application/x-www-form-urlencoded", "a=1", "DELETE")}) {
    MUST(ParseForm(request));
    EXPECT_EQ(request.Form->Fields.Encode(), "a=query");
    EXPECT_EQ(MUST(io::ReadAll(*request.Body)), "a=1");
  }
}

TEST(Form, RefusesWhatWouldNotFitInMemory) {
  // One byte over the limit. The query must be in the form all the same.
  Request encoded = Submitting("application/x-www-form-urlencoded", std::string(MaxFormMemory + 1, 'x'));
  EXPECT_TRUE(ParseForm(encoded).Is(ErrFormTooLarge));
  EXPECT_EQ(encoded.Form->Fields.Encode(), "a=query");

  // Each field takes 61 bytes with its name, so the first leaves 39 of the 100 and the second
  // doesn't fit.
  Request longFields = Multipart(text::Repeat(FieldPart(std::string(60, 'x')), 2) + "--B--");
  EXPECT_TRUE(ParseMultipartForm(longFields, 100).Is(ErrFormTooLarge));

  // The fields take only 1001 bytes in all, far below the limit, so it is the number of parts that
  // is refused.
  Request manyFields = Multipart(text::Repeat(FieldPart(""), 1001) + "--B--");
  EXPECT_TRUE(ParseMultipartForm(manyFields).Is(ErrFormTooLarge));
}

TEST(Form, FilesReadTheSameFromMemoryAndFromDisk) {
  const std::string large = crypto::RandomBytes(100'000);
  io::StringWriter body;
  multipart::Writer writer(body);
  MUST(writer.BeginFile("small", "../../etc/\"x\".txt"));
  MUST(writer.Write("tiny"));
  MUST(writer.BeginFile("large", "l.bin"));
  MUST(writer.Write(large));
  MUST(writer.WriteField("a", "body"));
  MUST(writer.Close());

  // With 1000 bytes, the large file pushes the small one to disk as well, as they share a spool.
  // With the default limit both stay in memory.
  for (const size_t maxMemory : {size_t{1000}, MaxFormMemory}) {
    Request request = Submitting(writer.FormDataContentType(), body.Text);
    MUST(ParseMultipartForm(request, maxMemory));
    const Form& form = *request.Form;
    ASSERT_EQ(form.Files.size(), 2U);
    EXPECT_EQ(form.Fields.Encode(), "a=body&a=query");
    // The path before the last slash is dropped, while the quotes survive being written and read.
    EXPECT_EQ(form.File("small")->FileName, "\"x\".txt");
    EXPECT_EQ(MUST(io::ReadAll(*form.File("small")->Open())), "tiny");
    EXPECT_TRUE(MUST(io::ReadAll(*form.File("large")->Open())) == large);
  }
}

TEST(Multipart, FindsBoundariesWhereverTheInputIsCut) {
  // The line `--Bx` only starts like a boundary and belongs to the content, as does the lone dash.
  // The next boundary has blanks after it, and its part has neither header nor content, which
  // gives "=". The text before the first boundary and after the last is skipped.
  const std::string body = "preamble\r\n" + FieldPart("x\r\n--Bx\r\n-") + "--B \t\r\n\r\n\r\n--B--\r\nepilogue";
  // The steps run from single bytes to pieces longer than a boundary line, so that cuts fall at
  // many different places within it.
  for (size_t step = 1; step < 12; ++step) {
    TrickleReader source(body, step);
    multipart::Reader reader(source, "B");
    std::vector<std::string> seen;
    while (const auto part = MUST(reader.Next())) {
      seen.push_back(part->Name + "=" + MUST(io::ReadAll(reader)));
    }
    EXPECT_EQ(seen, (std::vector<std::string>{"a=x\r\n--Bx\r\n-", "="})) << step;
  }
}

TEST(Multipart, RefusesBrokenBodies) {
  // The first body lacks its closing boundary, the second has a header line without a colon, and
  // the third a header line of over 20000 bytes.
  for (const std::string& body : {FieldPart("never closed"), std::string("--B\r\nno colon\r\n\r\n\r\n--B--"),
                                  "--B\r\nX: " + std::string(20'000, 'x') + "\r\n\r\n\r\n--B--"}) {
    Request request = Multipart(body);
    EXPECT_FALSE(ParseMultipartForm(request).Ok());
    EXPECT_EQ(request.Form->Fields.Encode(), "a=query");
  }
}

TEST(Multipart, WritesTheStandardForm) {
  io::StringWriter body;
  multipart::Writer writer(body);
  // A line break in the boundary is refused, and the writer can still be given another one
  // afterwards.
  EXPECT_FALSE(writer.SetBoundary("bad\n").Ok());
  MUST(writer.SetBoundary("a b"));
  MUST(writer.WriteField("x\r\n", "1"));
  MUST(writer.Close());
  // Closing again must not write a second closing boundary, as the exact text below shows.
  MUST(writer.Close());
  // The space in the boundary makes the quotes necessary.
  EXPECT_EQ(writer.FormDataContentType(), "multipart/form-data; boundary=\"a b\"");
  EXPECT_EQ(body.Text, "--a b\r\nContent-Disposition: form-data; name=\"x%0D%0A\"\r\n\r\n1\r\n--a b--\r\n");
}

}  // namespace
}  // namespace lumeris::http
