/*
 * Runs the head and body code on literal messages and compares compact texts of the outcome. One
 * helper plays a connection that delivers a few bytes at a time; another chains scanning, parsing,
 * framing and decoding as a client would. Each result shows the data, a bar and the unread input,
 * so a decoder that takes a byte too many or too few fails the test.
 */
#include "base/http/wire/framing.h"
#include "base/http/wire/head.h"
#include "base/io/io.h"
#include "base/testkit/expect.h"

namespace lumeris::http::wire {
namespace {

using namespace std::string_literals;

/// The data, "|" and what is left of the input, or the error's text; the input comes `step` bytes at a time.
std::string Decode(Framing framing, std::string_view input, size_t step) {
  BodyDecoder decoder(framing);
  std::string data;
  // The decoder sees only the first `offered` bytes, at first none. Consumed bytes leave both the
  // input and the count, and each round adds `step` more.
  for (size_t offered = 0; !decoder.IsDone(); offered += step) {
    const auto piece = TRY_OR(decoder.Decode(input.substr(0, offered), step), std::string(error.Text()));
    // No progress with everything on offer stands for a closed connection. That finishes a body
    // that lasts until close, and turns the others into an error text.
    if (piece.Consumed == 0 && offered >= input.size()) {
      TRY_OR(decoder.EndOfInput(), std::string(error.Text()));
    }
    data += piece.Data;
    input.remove_prefix(piece.Consumed);
    offered -= piece.Consumed;
  }
  return data + "|" + std::string(input);
}

TEST(Wire, DecodesChunksHoweverTheyArrive) {
  // The size of 17 hex digits is 2^64 + 1, which would pass as 1 if the overflow went unnoticed.
  // The line of 5000 letters is longer than the limit of 4096.
  const std::pair<std::string, std::string> cases[] = {
      {"3\r\nabc\r\n00A ;x=y\r\n0123456789\r\n0\r\n\r\nnext", "abc0123456789|next"},
      {"1\r\na\r\n0\r\nSum: 1\r\n\r\nnext", "a|next"},
      {"3\r\nab", "unexpected EOF"},
      {"1\r\na\r\n0\r\n", "unexpected EOF"},
      {"1\na\r\n0\r\n\r\n", "malformed chunked encoding"},
      {"1\r\na\n0\r\n\r\n", "malformed chunked encoding"},
      {"1;x\ry\r\na\r\n0\r\n\r\n", "malformed chunked encoding"},
      {"1\r\nab\r\n0\r\n\r\n", "malformed chunked encoding"},
      {"0x1\r\na\r\n", "invalid chunk size"},
      {"+1\r\na\r\n", "invalid chunk size"},
      {" 1\r\na\r\n", "invalid chunk size"},
      {"\r\n", "invalid chunk size"},
      {"10000000000000001\r\na\r\n", "invalid chunk size"},
      {"0\r\nGET /a:b HTTP/1.1\r\n\r\n", "malformed trailer"},
      {"1;" + std::string(5000, 'x'), "chunk line is too long"},
  };
  for (const auto& [input, expected] : cases) {
    for (const size_t step : {1, 7, 10'000}) {
      EXPECT_EQ(Decode({Framing::Kind::Chunked}, input, step), expected) << input.substr(0, 40);
    }
  }
}

TEST(Wire, FindsTheEndOfAHeadThatArrivesByteByByte) {
  for (const std::string head :
       {"GET / HTTP/1.0\r\nA: b\r\n\r\n", "GET / HTTP/1.0\n\n", "\r\nGET / HTTP/1.0\r\n\r\n"}) {
    HeadScanner scanner;
    for (size_t size = 0; size < head.size(); size++) {
      ASSERT_EQ(MUST(scanner.Scan(head.substr(0, size), head.size())), 0);
    }
    // Bytes behind the head may exceed the limit as long as the head itself fits. Success also
    // resets the scanner, so the next line can scan the same head from its start.
    EXPECT_EQ(MUST(scanner.Scan(head + "\r\n\r\n", head.size())), head.size());
    EXPECT_FAILS(scanner.Scan(head, head.size() - 1), "message head is too large");
    Header header;
    EXPECT_EQ(MUST(ParseRequestHead(head, header)).Target, "/");
  }
}

Result<std::string> ReadResponse(std::string_view method, std::string_view message) {
  const size_t size = TRY(HeadScanner().Scan(message, SIZE_MAX));
  Header header;
  const StatusLine line = TRY(ParseResponseHead(message.substr(0, size), header));
  const Framing framing = TRY(ResponseFraming(method, line, header));
  return std::string(line.Status) + "|" + Decode(framing, message.substr(size), 2);
}

TEST(Wire, ReadsResponses) {
  // The 409 has neither length nor coding, so its body runs to the end of the input. The HEAD, 304
  // and CONNECT cases leave "abc" unread despite what their fields say.
  const std::string_view cases[][3] = {
      {"GET", "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nabc", "200 OK|ab|c"},
      {"GET", "HTTP/1.1 409\r\n\r\nabc", "409|abc|"},
      {"HEAD", "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nabc", "200 OK||abc"},
      {"GET", "HTTP/1.1 304 Not Modified\r\nTransfer-Encoding: chunked\r\n\r\nabc", "304 Not Modified||abc"},
      {"CONNECT", "HTTP/1.1 200 Go\r\n\r\nabc", "200 Go||abc"},
      {"GET", "HTTP/1.1 200 OK\r\nContent-Length: 1\r\nTransfer-Encoding: Chunked\r\n\r\n0\r\n\r\nc", "200 OK||c"},
      {"GET", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc", "200 OK|unexpected EOF"},
      {"GET", "HTTP/1.1 200 OK\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\n", "bad Content-Length"},
      {"GET", "HTTP/1.1 20 OK\r\n\r\n", "malformed status line"},
      {"GET", "SSH-2.0 200 OK\r\n\r\n", "malformed HTTP version"},
  };
  for (const auto& [method, message, expected] : cases) {
    const Result<std::string> outcome = ReadResponse(method, message);
    EXPECT_EQ(outcome ? *outcome : std::string(outcome.Err().Text()), expected);
  }
}

TEST(Wire, WritesNothingThatCouldStartAnotherLine) {
  std::string out;
  EXPECT_FALSE(AppendRequestLine(out, "GET", "/ HTTP/1.1\r\nX: y"));
  EXPECT_FALSE(AppendRequestLine(out, "GET /", "/"));
  AppendField(out, "Bad\r\nName", "x");
  // The suffix keeps the NUL inside the string. The outer line feed and space go; CR, LF and NUL
  // inside become one space each.
  AppendField(out, "Location", "\n/a\r\nSet-Cookie: b\0c "s);
  EXPECT_EQ(out, "Location: /a  Set-Cookie: b c\r\n");
}

}  // namespace
}  // namespace lumeris::http::wire
