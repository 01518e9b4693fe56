/*
 * Runs queries on Postgres, MySQL and SQLite databases and checks the frames that their rows
 * become. A test makes a `Source` for a driver, which opens the database and runs the setup, then
 * compares one line of text for each field, so that name, type and cells are checked together.
 * Tests of limits and errors take the frame or the failed result instead. Type mapping is checked
 * on the two servers, while the choice of converters, the row limit and dynamic typing are checked
 * on SQLite.
 */
#include "plugin-sdk/data/sqlutil/sqlutil.h"

#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::sqlutil {
namespace {

using testing::ElementsAreArray;
using testing::HasSubstr;
namespace types = data::types;

/// A database with what `setup` makes, and frames of what it answers.
class Source {
 public:
  // Members are initialized in the order of their declaration, so `db` is already open when the
  // body runs the setup. An empty setup is executed as well.
  explicit Source(std::string_view driver, std::string_view setup = "") : database(driver) {
    MUST(db->Exec(Context(), setup));
  }

  // A query that is refused at once ends in `MUST`. What fails while the rows are read or
  // converted comes back as the result, which the tests of errors rely on.
  Result<data::FramePtr> Frame(std::string_view query, const std::vector<Converter>& converters = {},
                               int64_t rowLimit = -1) {
    sql::Rows rows = MUST(db->Query(Context(), query));
    return FrameFromRows(rows, rowLimit, converters);
  }

  /// A line for each field.
  std::vector<std::string> Fields(std::string_view query, const std::vector<Converter>& converters = {}) {
    // A field reads as name, type and cells, as in "a []*int64 1 null". No limit is passed, so the
    // default of -1 reads all rows.
    const data::FramePtr frame = MUST(Frame(query, converters));
    std::vector<std::string> texts;
    for (const data::FieldPtr& field : frame->Fields) {
      texts.push_back(text::Format("%s %s %s", field->Name, field->Type(), data::testkit::CellsText(*field)));
    }
    return texts;
  }

 private:
  // Must stay before `db`, whose initializer opens this database. Members are destroyed in
  // reverse, so the connection goes first and the database after it.
  const sql::testkit::TestDatabase database;
  const std::unique_ptr<sql::DB> db = database.Open();
};

// The second row is NULL throughout, which shows that each type has a nullable field. A numeric
// becomes text, and so does a bytea. The zoned time 10:00+02 is the instant 08:00 in UTC, while
// the local one keeps its 10:00 and is taken as UTC.
TEST(FrameFromRowsTest, GivesColumnsTheTypesOfPostgres) {
  Source source("postgres");
  EXPECT_THAT(source.Fields("SELECT * FROM (VALUES "
                            "(1::int2, 2147483647, 1::int8, 7::oid, 0.1::float4, 0.1::float8, 1.5::numeric, 'a', true, "
                            "'2024-02-29 10:00'::timestamp, '2024-02-29 10:00+02'::timestamptz, 'ab'::bytea), "
                            "(null, null, null, null, null, null, null, null, null, null, null, null)) "
                            "t (small, int, big, oid, float4, float8, num, txt, flag, local, zoned, bytes)"),
              ElementsAreArray({
                  "small []*int16 1 null",
                  "int []*int32 2147483647 null",
                  "big []*int64 1 null",
                  "oid []*uint32 7 null",
                  "float4 []*float32 0.1 null",
                  "float8 []*float64 0.1 null",
                  "num []*string 1.5 null",
                  "txt []*string a null",
                  "flag []*bool true null",
                  "local []*time.Time 2024-02-29T10:00:00Z null",
                  "zoned []*time.Time 2024-02-29T08:00:00Z null",
                  "bytes []*string ab null",
              }));
}

// The numbers sit at the edges of their types: 16777215 is the largest unsigned MEDIUMINT, and
// 18446744073709551615 fits uint64 but not int64. A DECIMAL(5,2) comes as text with both decimals,
// so 1.5 reads 1.50. The columns declared NOT NULL are expected as nullable fields too.
TEST(FrameFromRowsTest, GivesColumnsTheTypesOfMySQL) {
  Source source(
      "mysql",
      "CREATE TABLE t (tiny TINYINT NOT NULL, medium MEDIUMINT UNSIGNED, big BIGINT UNSIGNED NOT NULL, "
      "name VARCHAR(9) NOT NULL, dec1 DECIMAL(5,2), data BLOB);"
      "INSERT INTO t VALUES (-1, 16777215, 18446744073709551615, 'a', 1.5, 'ab'), (2, NULL, 1, 'b', NULL, NULL)");
  EXPECT_THAT(source.Fields("SELECT * FROM t ORDER BY name"), ElementsAreArray({
                                                                  "tiny []*int8 -1 2",
                                                                  "medium []*uint32 16777215 null",
                                                                  "big []*uint64 18446744073709551615 1",
                                                                  "name []*string a b",
                                                                  "dec1 []*string 1.50 null",
                                                                  "data []*string ab null",
                                                              }));
  // The rollup adds a total row, -1 + 2 = 1, whose name is NULL although the table declares that
  // column NOT NULL. A field that cannot hold null would have no cell for it.
  EXPECT_THAT(source.Fields("SELECT name, SUM(tiny) AS sum FROM t GROUP BY name WITH ROLLUP"),
              ElementsAreArray({"name []*string a b null", "sum []*string -1 2 1"}));
}

/// Puts its own name into the cells, which thus show the converter that was chosen.
template <char Name>
constexpr FrameConverter Signed{types::NullableString,
                                [](const sql::Value& value, const sql::Column& column, data::Field& field) -> Result<> {
                                  // Gives "t:a:1" for the value 1 of column a under the name t. It
                                  // pushes text whatever the value is, so the nulls expected in
                                  // the tests mean that a NULL cell does not reach this function.
                                  field.Push(text::Format("%c:%s:%s", Name, column.Name, value.String()));
                                  return {};
                                }};

// The order of the list decides, not the kind of match: with `byType` before `byName`, column a
// goes to the type's converter although its name matches as well. A column that no converter names
// keeps the driver's type, as b does in the second case.
TEST(FrameFromRowsTest, TakesTheFirstConverterThatNamesTheColumn) {
  Source source("sqlite3", "CREATE TABLE t (a INTEGER, b VARCHAR(5)); INSERT INTO t VALUES (1, 'x'), (NULL, NULL)");
  const Converter byName{.InputColumnName = "a", .FrameConverter = Signed<'n'>};
  const Converter byType{.InputTypeName = "INTEGER", .FrameConverter = Signed<'t'>};
  // The pattern may match anywhere in the type's name: "TEG" finds INTEGER and "CHAR" finds
  // VARCHAR, so this one converter takes both columns.
  const Converter byPattern{.InputTypeRegex = regex::Regex::MustCompile("CHAR|TEG"), .FrameConverter = Signed<'p'>};
  // Has no name, type or pattern. It must be passed over, even when it stands first.
  const Converter ofNothing{.FrameConverter = Signed<'?'>};
  const std::tuple<std::vector<Converter>, std::string, std::string> cases[] = {
      {{}, "a []*int64 1 null", "b []*string x null"},
      {{byType, byName}, "a []*string t:a:1 null", "b []*string x null"},
      {{byPattern, byType}, "a []*string p:a:1 null", "b []*string p:b:x null"},
      {{ofNothing, byName, byPattern}, "a []*string n:a:1 null", "b []*string p:b:x null"},
      {{{.InputTypeName = "INTEGER", .FrameConverter = ConverterTo(types::NullableFloat64)}},
       "a []*float64 1 null",
       "b []*string x null"},
  };
  for (const auto& [converters, a, b] : cases) {
    EXPECT_THAT(source.Fields("SELECT a, b FROM t", converters), ElementsAreArray({a, b}));
  }
  // An expression has no declared type in SQLite, and the second column has an empty name too, so
  // an empty criterion compared as plain text would match them. Both become text fields instead.
  // The second line is an empty name, the type and two empty cells, hence its two trailing spaces.
  EXPECT_THAT(source.Fields("SELECT a + 1, '' AS \"\" FROM t", {ofNothing}),
              ElementsAreArray({"a + 1 []*string 2 null", " []*string  "}))
      << "columns without a type, and without a name";
}

// The table has three rows. A limit of 3 is reached but leaves nothing unread, so there is no
// notice, while 2 leaves one row and gives it. A limit of 0 still yields the field, with no cells.
TEST(FrameFromRowsTest, StopsAtTheLimitAndSaysSo) {
  Source source("sqlite3", "CREATE TABLE t (a INTEGER); INSERT INTO t VALUES (1), (2), (3)");
  const std::tuple<int64_t, int64_t, std::string_view> cases[] = {
      {-1, 3, ""},
      {3, 3, ""},
      {2, 2, "Results have been limited to 2 because the SQL row limit was reached"},
      {0, 0, "Results have been limited to 0 because the SQL row limit was reached"},
  };
  for (const auto& [limit, rows, notice] : cases) {
    const data::FramePtr frame = MUST(source.Frame("SELECT a FROM t", {}, limit));
    EXPECT_EQ(frame->Fields.at(0)->Len(), rows) << limit;
    // A frame without a notice may have no metadata at all, so the pointer is tested before it is
    // read.
    const std::vector<data::Notice> notices = frame->Meta ? frame->Meta->Notices : std::vector<data::Notice>();
    EXPECT_EQ(notices.empty() ? "" : notices.at(0).Text, notice);
    EXPECT_TRUE(notices.empty() || notices[0].Severity == data::NoticeSeverity::Warning);
  }
}

TEST(FrameFromRowsTest, RefusesWhatDoesNotFit) {
  Source source("postgres");
  // Selects by the type name INT4, which Postgres gives to plain integer literals. The empty
  // pattern and column name leave the other criteria unused.
  const auto to = [](data::FieldType type) { return std::vector{Converter{"INT4", {}, "", ConverterTo(type)}}; };
  EXPECT_FAILS(source.Frame("SELECT 1 AS a, 2 AS b, 3 AS a"),
               "duplicate column names are not allowed, found identical name \"a\" at column indices 0 and 2");
  // An int16 ends at 32767 and a uint64 starts at 0, so both values must be refused rather than
  // wrapped.
  EXPECT_FAILS(source.Frame("SELECT 40000", to(types::NullableInt16)), HasSubstr("out of range"));
  EXPECT_FAILS(source.Frame("SELECT -1", to(types::NullableUint64)), HasSubstr("out of range"));
  EXPECT_FAILS(source.Frame("SELECT null::int", to(types::Int32)), HasSubstr("NULL"));
  EXPECT_FAILS(source.Frame("SELECT 'infinity'::timestamp"), HasSubstr("infinity"));
  // The first row is fine, 1 / (2 - 1), and the second divides by 2 - 2. The error therefore
  // arises in the middle of reading, and must not pass for the end of the rows.
  EXPECT_FAILS(source.Frame("SELECT 1 / (2 - n) FROM generate_series(1, 3) n"), HasSubstr("division by zero"));
}

// Integers and floats share float64, so 7 and 2.5 fit one field even after a leading NULL.
// Booleans become text. The converter for BLOB is ignored, as dynamic mode looks converters up by
// column name only, so data reads "ab" and not "t:data:ab".
TEST(FrameFromRowsTest, TypesDynamicColumnsByTheirValues) {
  Source source("sqlite3",
                "CREATE TABLE t (late, mixed, at DATETIME, flag BOOLEAN, data BLOB, none TEXT);"
                "INSERT INTO t VALUES (NULL, 1, '2024-02-29 10:00:00', 1, x'6162', NULL), "
                "(7, 'x', NULL, NULL, NULL, NULL), (2.5, 3, NULL, 0, NULL, NULL)");
  const Converter dynamic{.Dynamic = true};
  const Converter byName{.InputColumnName = "late", .FrameConverter = Signed<'n'>};
  const Converter byType{.InputTypeName = "BLOB", .FrameConverter = Signed<'t'>};
  EXPECT_THAT(source.Fields("SELECT late, mixed, at, flag, data FROM t", {dynamic, byType}),
              ElementsAreArray({
                  "late []*float64 null 7 2.5",
                  "mixed []*string 1 x 3",
                  "at []*time.Time 2024-02-29T10:00:00Z null null",
                  "flag []*string true null false",
                  "data []*string ab null null",
              }));
  // A column with nothing but NULL becomes a text field, and a converter found by name still
  // applies.
  EXPECT_THAT(source.Fields("SELECT none, late FROM t", {dynamic, byName}),
              ElementsAreArray({"none []*string null null null", "late []*string null n:late:7 n:late:2.5"}));
  // The limit holds in dynamic mode as well.
  EXPECT_EQ(MUST(source.Frame("SELECT flag FROM t", {dynamic}, 2))->Rows(), 2);
  // The column that became text beside `late` above is expected to fail when it is queried alone:
  // its first value is the number 1, and "x" does not fit a numeric field.
  EXPECT_FAILS(source.Frame("SELECT mixed FROM t", {dynamic}),
               "expected int or float input but got type string for value \"x\"");
}

}  // namespace
}  // namespace lumeris::sqlutil
