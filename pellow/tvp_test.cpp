/*
 * Sends lists of records as table parameters to a test server and checks what arrives, both as
 * readable text and byte by byte. Send executes a procedure with one table and returns that
 * parameter as the server received it, keeping the declaration beside it. The last test needs no
 * answer from the server, since its tables are refused while they are encoded.
 */
#include "pellow/tvp.h"

#include "base/testkit/expect.h"
#include "pellow/driver.h"
#include "pellow/testkit/server.h"

namespace lumeris::pellow {

// Pairs plain and optional members, so that one default record shows both empty values and nulls.
struct Everything {
  uint8_t Small = 0;
  std::optional<uint32_t> MaybeSmall;
  double Real = 0;
  std::optional<bool> MaybeFlag;
  std::string Text;
  std::optional<std::string> MaybeText;
  lumeris::Bytes Binary;
  Time At;
  VarChar Narrow;
  CivilDate Day;
};
RECORD(Everything);
DESCRIBE(Everything, FIELD(Small), FIELD(MaybeSmall), FIELD(Real), FIELD(MaybeFlag), FIELD(Text), FIELD(MaybeText),
         FIELD(Binary), FIELD(At), FIELD(Narrow), FIELD(Day));

// Covers the ways in which the tags combine. A is left out by tvp and C by json; B stays, because
// its tvp tag outweighs the json one, and D has no tags.
struct Tagged {
  int64_t A = 1;
  int64_t B = 2;
  int64_t C = 3;
  int64_t D = 4;
};
RECORD(Tagged);
DESCRIBE(Tagged, FIELD(A, .json = "a", .tvp = "-"), FIELD(B, .json = "-", .tvp = "b"), FIELD(C, .json = "-"), FIELD(D));

struct Hidden {
  int64_t A = 0;
};
RECORD(Hidden);
DESCRIBE(Hidden, FIELD(A, .tvp = "-"));

struct Nested {
  Hidden Inner;
};
RECORD(Nested);
DESCRIBE(Nested, FIELD(Inner));

namespace {

using namespace testkit;
using ::testing::ElementsAre;

class TVPTest : public ::testing::Test {
 protected:
  template <class Record>
  Parameter Send(std::string typeName, const std::vector<Record>& rows) {
    server.Expect("exec p @p1", DoneToken());
    MUST(conn->Exec(ctx, "exec p @p1", {TVP(std::move(typeName), rows)}));
    const Request request = server.NextRequest();
    // The text at 1 declares the parameters of the statement, and the table itself follows at 2.
    declaration = request.Parameters.at(1).Text;
    return request.Parameters.at(2);
  }

  const Context ctx;
  Server server;
  // Declared after the server, whose connection string it needs while the members are initialized.
  const std::unique_ptr<Conn> conn = MUST(Driver().OpenConnection(ctx, server.ConnectionString()));
  std::string declaration;
};

TEST_F(TVPTest, RecordsAreRows) {
  Everything full{255, 7, 0.5, true, "ä", "b", {1, 2}, MUST(Time::Parse(layouts::RFC3339, "2024-02-29T13:14:15Z"))};
  full.Narrow = VarChar("n");
  full.Day = CivilDate({.Year = 2024, .Month = 2, .Day = 29});
  // The second record is all defaults: optional members arrive as null, the others as zero or
  // empty. Whole numbers are sent as bigint whatever their size in the record.
  EXPECT_EQ(Send<Everything>("dbo.[my rows]", {full, {}}).Text,
            "@p1 dbo.my rows (bigint, bigint, float, bit, nvarchar(max), nvarchar(max), varbinary(max), "
            "datetimeoffset(7), varchar(max), date) = (255, 7, 0.5, 1, ä, b, 0x0102, 2024-02-29 13:14:15 Z, n, "
            "2024-02-29), (0, null, 0, null, , null, 0x, 0001-01-01 00:00:00 Z, , 0001-01-01)");
  // The declaration keeps the brackets that the type's name in the parameter loses. Its 26 is the
  // length of the text from @p1 to READONLY.
  EXPECT_EQ(declaration, "nvarchar(26) = @p1 dbo.[my rows] READONLY");
}

TEST_F(TVPTest, TagsLeaveMembersOut) {
  // Six zero bytes, then the type 0x26 with size 8, then an empty name.
  const std::string column("\0\0\0\0\0\0\x26\x08\0", 9);
  // The names of database and schema are empty, P is one UTF-16 unit, and the count of columns is
  // 2.
  const std::string head = "\xF3" + std::string("\0\0\1P\0\2\0", 7) + column + column + '\0';
  // After the row's mark come two cells of 8 bytes with the values 2 and 4, the defaults of B and
  // D.
  const std::string row("\1\x08\2\0\0\0\0\0\0\0\x08\4\0\0\0\0\0\0\0", 19);
  EXPECT_EQ(Send<Tagged>("P", {{}}).Type, head + row + '\0');
  EXPECT_EQ(Send<Tagged>("P", {}).Type, head + '\0');
}

TEST_F(TVPTest, RefusesWhatIsNoTable) {
  const std::vector<Tagged> rows(1);
  const std::vector<Hidden> hidden(1);
  const std::vector<int> numbers(1);
  const std::vector<Nested> nested(1);
  // The 0 in the last message is the position of the column, not of a row.
  const std::pair<TVP, std::string> cases[] = {
      {TVP("", rows), "TypeName must not be empty"},
      {TVP("my rows", rows), "TypeName must not be empty"},
      {TVP("a.b.c", rows), "wrong tvp name"},
      {TVP("a", numbers), "TVP must be slice type"},
      {TVP("a", hidden), "all fields mustn't skip"},
      {TVP("a", nested), "failed to convert tvp parameter row 0 col {A:0}: mssql: unknown type for Hidden"},
  };
  for (const auto& [table, failure] : cases) {
    EXPECT_FAILS(conn->Exec(ctx, "exec p @p1", {table}), failure);
  }
}

}  // namespace
}  // namespace lumeris::pellow
