/*
 * Reads a ten-byte text through both wrappers, with buffers larger and smaller than the text, and
 * checks the bytes given, the errors and the reported count.
 */
#include "pkg/infra/httpclient/readers.h"

#include "base/testkit/expect.h"

namespace lumeris::httpclient {
namespace {

TEST(MaxBytesReader, GivesWhatIsAllowedAndThenFailsForGood) {
  const struct {
    int64_t limit;
    size_t bufferSize;
    bool fits;
  } cases[] = {{10, 64, true}, {10, 5, true}, {INT64_MAX, 64, true}, {9, 64, false}, {9, 3, false}, {9, 1, false}};
  // With a limit of 9, the buffer of 64 crosses it within one read, while those of 3 and 1 reach
  // it exactly and fail on the next.
  for (const auto& example : cases) {
    const auto reader = MaxBytesReader(std::make_unique<io::StringReader>("0123456789"), example.limit);
    std::string buffer(example.bufferSize, ' ');
    std::string read;
    Result<size_t> count;
    // Ends at 0 bytes or at an error, and `count` keeps which of them it was.
    while ((count = reader->Read(buffer)) && *count > 0) {
      read.append(buffer, 0, *count);
    }
    EXPECT_EQ(read, example.fits ? "0123456789" : "012345678");
    if (example.fits) {
      EXPECT_OK(count);
    } else {
      EXPECT_FAILS(count, ErrResponseBodyTooLarge);
      // One more read proves that the failure lasts.
      EXPECT_FAILS(reader->Read(buffer), "error: http: response body too large, response limit is set to: 9");
    }
  }
}

TEST(CountBytesReader, ReportsWhatWasReadWhenItGoes) {
  std::vector<int64_t> reports;
  auto reader = CountBytesReader(std::make_unique<io::StringReader>("0123456789"),
                                 [&](int64_t count) { reports.push_back(count); });
  std::string buffer(3, ' ');
  ASSERT_OK(reader->Read(buffer));
  ASSERT_OK(reader->Read(buffer));
  // Destroying the reader triggers the report: two reads of 3 bytes make 6, with 4 left unread.
  reader.reset();
  EXPECT_THAT(reports, testing::ElementsAre(6));
}

}  // namespace
}  // namespace lumeris::httpclient
