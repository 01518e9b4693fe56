/*
 * Runs the reader over small texts and compares records, error messages and line numbers. Trickle
 * makes the reader assemble lines and their ends over many reads, whereas the other tests use a
 * StringReader.
 */
#include "base/csv/reader.h"

#include "base/testkit/expect.h"

namespace lumeris::csv {
namespace {

/// Hands out a byte at a time.
class Trickle final : public io::Reader {
 public:
  explicit Trickle(std::string_view text) : text(text) {}

  // Returns 0 at the end, which the reader takes for the end of input. The buffer must have room
  // for at least one byte, since its first is written even then.
  Result<size_t> Read(std::span<char> buffer) override {
    buffer[0] = text.empty() ? '\0' : text.front();
    const size_t count = text.empty() ? 0 : 1;
    text.remove_prefix(count);
    return count;
  }

 private:
  std::string_view text;
};

TEST(CsvReader, ReadsRecords) {
  const struct {
    std::string_view Text;
    std::vector<Record> Records;
  } cases[] = {
      {"", {}},
      {"\n\r\n", {}},
      {"a, b \n1,2", {{"a", " b "}, {"1", "2"}}},
      {"a,\r\n\r\n,\r\n", {{"a", ""}, {"", ""}}},
      {"\"\",\"a,\"\"b\"\"\"\n", {{"", "a,\"b\""}}},
      {"\"one\r\n\ntwo\",x\ny", {{"one\r\n\ntwo", "x"}, {"y"}}},
  };
  for (const auto& [text, records] : cases) {
    Trickle source(text);
    Reader reader(source);
    std::vector<Record> read;
    Result<Record> record = reader.Read();
    for (; record.Ok(); record = reader.Read()) {
      read.push_back(*record);
    }
    // The loop ends at any error, so this check keeps a parse error from passing as a short list
    // of records.
    EXPECT_FAILS(record, io::ErrEOF);
    EXPECT_EQ(read, records) << text;
  }
}

TEST(CsvReader, TellsWhereAQuoteIsMisplaced) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"\nab,c\"d", "parse error on line 2, column 5: a quote in a field that does not begin with one"},
      {"a, \"b\"", "parse error on line 1, column 4: a quote in a field that does not begin with one"},
      {"\"a\nb\" ,c", "parse error on line 2, column 3: a quoted field goes on after its end"},
      {"\"a\nb", "parse error on line 2, column 2: a quoted field does not end"},
  };
  for (const auto& [text, error] : cases) {
    io::StringReader source{std::string(text)};
    EXPECT_FAILS(Reader(source).Read(), std::string(error));
  }
}

TEST(CsvReader, KnowsTheLineOfARecord) {
  io::StringReader source("a\n\n\"b\nc\"\nd");
  Reader reader(source);
  for (const int64_t line : {1, 3, 5}) {
    MUST(reader.Read());
    EXPECT_EQ(reader.Line(), line);
  }
}

}  // namespace
}  // namespace lumeris::csv
