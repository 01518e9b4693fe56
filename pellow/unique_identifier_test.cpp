/*
 * Checks Scan and String together through a table of column values. Each value is scanned into a
 * new identifier, and the printed form or the text of the error is compared with the expected
 * string.
 */
#include "pellow/unique_identifier.h"

#include "base/testkit/expect.h"

namespace lumeris::pellow {
namespace {

// Folds success and failure into one string, so that both kinds of case fit in the same table.
std::string Scanned(const sql::Value& value) {
  UniqueIdentifier id;
  const Result<> scanned = id.Scan(value);
  return scanned.Ok() ? id.String() : std::string(scanned.Err().Text());
}

TEST(UniqueIdentifierTest, ScansWhatServersSendAndTexts) {
  // No byte here is zero, as a std::string made from a literal ends at the first zero byte.
  const std::string sent = "\x33\x22\x11\x44\x55\x66\x77\x88\x99\xAA\xBB\xCC\xDD\xEE\xFF\x10";
  // The 32 digits without dashes fail on their length. The 36 digits pass that check and fail
  // after decoding, as they make 18 bytes.
  const std::pair<sql::Value, std::string> cases[] = {
      {sql::Value::FromBytes(sent), "44112233-6655-8877-99AA-BBCCDDEEFF10"},
      {"44112233-6655-8877-99aa-bbccddeeff10", "44112233-6655-8877-99AA-BBCCDDEEFF10"},
      {sql::Value::FromBytes(sent + "\x11"), "mssql: invalid UniqueIdentifier length"},
      {"44112233665588779900AABBCCDDEEFF", "mssql: invalid UniqueIdentifier string length"},
      {"441122336655887799aabbccddeeff101122", "mssql: invalid UniqueIdentifier text"},
      {"4411223x-6655-8877-99aa-bbccddeeff10", "mssql: invalid UniqueIdentifier text"},
      {7, "mssql: cannot convert int64 to UniqueIdentifier"},
      {nullptr, "mssql: cannot convert NULL to UniqueIdentifier"},
  };
  for (const auto& [value, expected] : cases) {
    EXPECT_EQ(Scanned(value), expected) << value.String();
  }
}

}  // namespace
}  // namespace lumeris::pellow
