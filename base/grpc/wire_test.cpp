/*
 * Checks the message reader, the timeout text and the status fields against fixed examples. The
 * reader gets the same frames in pieces of several sizes. Timeouts and errors are written out and
 * read back, so that both directions have to agree.
 */
#include "base/grpc/wire.h"

#include <malloc.h>

#include "base/context/context.h"
#include "base/testkit/expect.h"

namespace lumeris::grpc::wire {
namespace {

using namespace std::string_literals;

TEST(MessageReader, FindsTheSameMessagesHoweverTheInputIsCut) {
  // Three frames: length 2 with "ab", length 0, and length 0x0100, which is 256 and just fits the
  // reader's limit.
  const std::string input = "\0\0\0\0\2ab\0\0\0\0\0\0\0\0\1\0"s + std::string(256, 'x');
  for (const size_t step : {1, 2, 6, 1000}) {
    MessageReader reader(256);
    for (size_t at = 0; at < input.size(); at += step) {
      ASSERT_OK(reader.Feed(input.substr(at, step)));
    }
    EXPECT_OK(reader.Finish());
    EXPECT_EQ(reader.Take(), "ab");
    EXPECT_EQ(reader.Take(), "");
    // Only the last frame is left: 5 bytes of prefix and 256 of body.
    EXPECT_EQ(reader.Held(), 261U);
    EXPECT_EQ(reader.Take(), std::string(256, 'x'));
    EXPECT_EQ(reader.Take(), std::nullopt);
  }
}

TEST(MessageReader, TakesNoMemoryForWhatIsOnlyAnnounced) {
  // glibc counts separately mapped large blocks in `hblkhd`, where room for the announced
  // 0x7fffffff bytes would show up.
  const size_t mapped = mallinfo2().hblkhd;
  MessageReader reader(protobuf::MaxSize);
  ASSERT_OK(reader.Feed("\0\x7f\xff\xff\xff"s + std::string(1000, 'x')));
  EXPECT_LT(mallinfo2().hblkhd, mapped + (1 << 20));
}

TEST(Timeout, IsRoundedUpToEightDigits) {
  // 100ms + 1ns would be 100000001n, which has nine digits, so it becomes microseconds, rounded up
  // to 100001u. The longest duration is just under 2562048 hours, so parsing that text must stop
  // at the maximum instead of overflowing.
  for (const auto& [timeout, text] : {std::pair<Duration, std::string>{-1s, "1n"},
                                      {99'999'999ns, "99999999n"},
                                      {100ms + 1ns, "100001u"},
                                      {60min, "3600000m"},
                                      {100 * 60min, "360000S"},
                                      {Duration::max(), "2562048H"}}) {
    EXPECT_EQ(FormatTimeout(timeout), text);
    EXPECT_GE(MUST(ParseTimeout(text)), timeout);
  }
  EXPECT_EQ(MUST(ParseTimeout("2M")), 2min);
  for (const char* bad : {"", "S", "1", "1s", "-1S", "100000000S"}) {
    EXPECT_FALSE(ParseTimeout(bad).Ok()) << bad;
  }
}

TEST(Status, TravelsWithTheCodeAndTextOfAnyError) {
  const std::pair<Error, std::string> cases[] = {
      {Status(Code::NotFound, " 5%\r\nü\xff "), "gRPC status 5 (NOT_FOUND):  5%\r\nü\uFFFD "},
      {Status(Code::OK, "still an error"), "gRPC status 2 (UNKNOWN): still an error"},
      {errors::New("plain"), "gRPC status 2 (UNKNOWN): plain"},
      {errors::New("late", ErrDeadlineExceeded), "gRPC status 4 (DEADLINE_EXCEEDED): late"},
      {errors::New("outer", Status(Code::Aborted, "inner")), "gRPC status 10 (ABORTED): outer"},
  };
  for (const auto& [error, arrived] : cases) {
    http::Header fields;
    AddStatus(fields, error);
    // The field must be printable ASCII without a space at either end, although the first text has
    // both spaces and a line break.
    EXPECT_THAT(std::string(fields.Get("Grpc-Message")), testing::MatchesRegex("[!-~][ -~]*[!-~]"));
    EXPECT_FAILS(StatusOf(fields).value(), arrived);
  }
}

}  // namespace
}  // namespace lumeris::grpc::wire
