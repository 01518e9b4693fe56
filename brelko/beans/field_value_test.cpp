/*
 * Checks how fields are written to columns and read back, how keys are converted, which values
 * count as zero, and which conditions a bean gives. The fixture's MySQL engine has Berlin as its
 * database zone and UTC as its own, so mixing them up shifts a time by one or two hours. `Write`
 * and `Read` make a column from a tag and pass it to `Value2Interface` or `Bytes2Value`. The
 * condition tests map a whole record instead and compare the SQL text together with its arguments.
 */
#include "brelko/beans/field_value.h"

#include <cmath>

#include "base/testkit/manual_clock.h"
#include "base/text/numbers.h"
#include "brelko/beans/convert.h"
#include "brelko/beans/zero.h"
#include "brelko/error.h"
#include "brelko/mapping/tag.h"
#include "brelko/statement/engine_cond.h"
#include "brelko/testkit/engines.h"

namespace lumeris::brelko {
namespace {

using records::ConstRef;
using records::Ref;
using sql::Value;
using testing::HasSubstr;

constexpr errors::Named ErrBroken{"broken"};

// Converts itself in both directions. An empty one gives nothing to store, and the text `broken`
// fails on the way out.
struct Document {
  Result<std::optional<std::string>> ToDB() const {
    if (Text == "broken") {
      return ErrBroken;
    }
    return Text.empty() ? std::nullopt : std::optional(Text);
  }

  Result<> FromDB(std::string_view stored) {
    // Assigns before it judges, and refuses the empty text too; that lets a test show that the
    // decoder forgives this one failure.
    Text = stored;
    return stored.starts_with('{') ? Result<>() : ErrBroken;
  }

  std::string Text;
};
DESCRIBE(Document, FIELD(Text));

// Has a hook for writing only, so it is handled as a record and not as a self-converting type.
// Level 0 gives NULL, and a negative level fails although the value has been set.
struct Gauge {
  Result<> ToValue(Value& value) const {
    value = Level != 0 ? Value(Level) : Value();
    return Level < 0 ? ErrBroken : Result<>();
  }

  int Level = 0;
};
DESCRIBE(Gauge, FIELD(Level));

// Serves as the row of another table, with `Id` as its single primary key.
struct Owner {
  int64_t Id = 0;
  std::string Name;
};
DESCRIBE(Owner, FIELD(Id), FIELD(Name));

// Has no primary key, so it cannot stand for a related row. Its tag makes an empty list encode as
// `null`.
struct Keyless {
  std::vector<int> Numbers;
};
DESCRIBE(Keyless, FIELD(Numbers, .emptyAsNull = true));

enum class Colour { None, Red };

class FieldValueTest : public testing::Test {
 protected:
  FieldValueTest() {
    engine->SetTZDatabase(berlin);
    engine->SetTZLocation(Zone::UTC());
  }

  // The fixed name c is what the expected error texts mention.
  static Column Tagged(std::string_view tag) {
    Column column = MUST(ReadTag("F", SplitTag(tag))).Column;
    column.Name = "c";
    return column;
  }

  Result<Value> Write(std::string_view tag, const auto& field) {
    return Value2Interface(*engine, Tagged(tag), ConstRef::To(field));
  }

  // Starts from a zeroed field, so whatever differs from zero afterwards came from the stored text
  // or the loader. Cascading is off unless a loader is given.
  template <class T>
  Result<T> Read(std::string_view tag, std::string_view stored, const CascadeLoader& cascade = {}) {
    T field{};
    TRY(Bytes2Value(*engine, Tagged(tag), Ref::To(field), stored, cascade));
    return field;
  }

  const Zone& berlin = *MUST(Zone::Load("Europe/Berlin"));
  std::unique_ptr<Engine> engine = testkit::EngineWithDialect("mysql");
};

TEST_F(FieldValueTest, WritesFieldsInTheirStoredForms) {
  EXPECT_EQ(MUST(Write("int", std::optional<int>())), Value());
  EXPECT_EQ(MUST(Write("int", std::optional<int>(5))), Value(5));
  // The bits are kept, and 64 set bits are -1 as a signed integer.
  EXPECT_EQ(MUST(Write("bigint", UINT64_MAX)), Value(-1));
  EXPECT_EQ(MUST(Write("blob", ToBytes("ab"))), Value::FromBytes("ab"));
  EXPECT_EQ(MUST(Write("text", ToBytes("ab"))), Value("\"YWI=\""));
  EXPECT_EQ(MUST(Write("text", std::map<std::string, int>{{"<", 1}})), Value(R"({"\u003c":1})"));
  EXPECT_EQ(MUST(Write("blob", std::vector<int>{1})), Value::FromBytes("[1]"));
  EXPECT_FAILS(Write("int", std::vector<int>{1}), ErrUnSupportedType);
  // The same record is a whole document in a JSON column and only its key in a bigint column.
  EXPECT_EQ(MUST(Write("json", Owner{7, "n"})), Value(R"({"Id":7,"Name":"n"})"));
  EXPECT_EQ(MUST(Write("bigint", Owner{7, "n"})), Value(7));
  EXPECT_FAILS(Write("text", Keyless{}), "no primary key for col c");
  EXPECT_EQ(MUST(Write("int", Gauge{3})), Value(3));

  const Keyless empty;
  // Takes the mapped column, because one made from the tag text alone would not carry the field's
  // `emptyAsNull`.
  const Column numbers = MUST(engine->AutoMapType(records::TypeOf<Keyless>()))->Columns().at(0);
  EXPECT_EQ(MUST(Value2Interface(*engine, numbers, ConstRef::To(empty.Numbers))), Value("null"));
}

TEST_F(FieldValueTest, SelfConvertingFieldsReadBackWhatTheyWrote) {
  EXPECT_EQ(MUST(Write("blob", Document{"{}"})), Value::FromBytes("{}"));
  EXPECT_EQ(MUST(Write("text", Document{"{}"})), Value("{}"));
  EXPECT_FAILS(Write("text", Document{"broken"}), ErrBroken);
  // An empty document is asked and gives nothing, which a text column stores as the empty text. An
  // absent optional has no document to ask and is NULL.
  EXPECT_EQ(MUST(Write("text", Document{})), Value(""));
  EXPECT_EQ(MUST(Write("text", std::optional<Document>())), Value());
  EXPECT_OK(Read<Document>("text", ""));
  EXPECT_EQ(MUST(Read<std::optional<Document>>("text", "{}")).value().Text, "{}");
  EXPECT_FAILS(Read<Document>("text", "x"), ErrBroken);
}

TEST_F(FieldValueTest, ReadsNumbersAndRefusesThoseThatDoNotFit) {
  for (const auto& [stored, number] : {std::pair{"010", 8}, {"0x1f", 31}, {"TRUE", 1}, {"-12", -12}, {"0", 0}}) {
    EXPECT_EQ(MUST(Read<int64_t>("int", stored)), number);
  }
  // The leading zero selects octal, in which 9 is no digit.
  EXPECT_FAILS(Read<int64_t>("int", "09"), R"(arg c as int: parsing "09": invalid syntax)");
  EXPECT_FAILS(Read<std::optional<int64_t>>("int", "true"), text::ErrSyntax);
  // The stored text is one raw byte of value 5, not the character 5.
  EXPECT_EQ(MUST(Read<int>("bit", "\5")), 5);
  EXPECT_FAILS(Read<int8_t>("int", "300"), text::ErrRange);
  EXPECT_FAILS(Read<uint32_t>("int", "-1"), text::ErrRange);
  EXPECT_FAILS(Read<std::optional<uint8_t>>("int", "256"), text::ErrRange);
  EXPECT_FAILS(Read<float>("double", "1e300"), text::ErrRange);
  // Both texts stand for the same 64 bits: the signed form that `PlainValue` binds, and the
  // unsigned decimal.
  EXPECT_EQ(MUST(Read<uint64_t>("bigint", "-1")), UINT64_MAX);
  EXPECT_EQ(MUST(Read<uint64_t>("bigint", "18446744073709551615")), UINT64_MAX);

  EXPECT_TRUE(MUST(Read<bool>("bool", "\1")));
  EXPECT_FALSE(MUST(Read<bool>("bool", "False")));
  EXPECT_FAILS(Read<bool>("bool", "yes"), HasSubstr("arg c as bool: "));
  // A plain boolean would read the empty text as false.
  EXPECT_FAILS(Read<std::optional<bool>>("bool", ""), text::ErrSyntax);
}

TEST_F(FieldValueTest, AFailedReadLeavesTheFieldAlone) {
  std::vector<int> list{1};
  // The empty text changes nothing and succeeds. The next read fails only at its second element,
  // and the list must not have taken the 2.
  EXPECT_OK(Bytes2Value(*engine, Tagged("text"), Ref::To(list), "", {}));
  EXPECT_FALSE(Bytes2Value(*engine, Tagged("text"), Ref::To(list), R"([2, "x"])", {}).Ok());
  EXPECT_EQ(list, std::vector{1});

  std::optional<int8_t> id = 1;
  // An int8 ends at 127, so 300 does not fit, and the failure must neither clear nor change the
  // value that is present.
  EXPECT_FAILS(Int64ToIntValue(300, Ref::To(id)), text::ErrRange);
  EXPECT_EQ(id, 1);
}

TEST_F(FieldValueTest, LoadsRelatedRecordsByKey) {
  // Sets the name whatever the key is, but reports a row only for key 7.
  const CascadeLoader cascade = [](Ref related, const Value& key) -> Result<bool> {
    static_cast<Owner*>(related.value)->Name = "found";
    return key == Value(7);
  };
  EXPECT_EQ(MUST(Read<Owner>("bigint", "7", cascade)).Name, "found");
  EXPECT_EQ(MUST(Read<std::shared_ptr<Owner>>("bigint", "7", cascade))->Name, "found");
  // A zero key means no related row, so the optional stays absent and the loader is not called.
  EXPECT_FALSE(MUST(Read<std::optional<Owner>>("bigint", "0", cascade)));
  EXPECT_FAILS(Read<Owner>("bigint", "8", cascade), "cascade obj is not exist");
  // Must fail before the loader runs, since the loader treats the record as an `Owner`.
  EXPECT_FAILS(Read<Keyless>("bigint", "8", cascade), "unsupported non or composited primary key cascade");
  // Without a loader a plain record keeps its defaults, while an optional one is refused.
  EXPECT_EQ(MUST(Read<Owner>("bigint", "7")).Name, "");
  EXPECT_FAILS(Read<std::optional<Owner>>("bigint", "7"), "unsupported struct type in Scan: *Owner");
}

TEST_F(FieldValueTest, WritesTimesByColumnTypeAndZone) {
  // In Berlin, two hours ahead in summer, this is 01:08:09 on 6 July, so a wrong zone shows in the
  // date as well.
  const Time time = Time::FromCivil({2024, 7, 5, 23, 8, 9, 123456789}, Zone::UTC());
  // A zone in the tag overrides the database's: Tokyo is nine hours ahead of UTC, hence 08:08:09.
  // A `bigint` column gets Unix seconds, whereas an `integer` one gets the time value itself.
  const std::pair<const char*, Value> cases[] = {
      {"datetime", "2024-07-06 01:08:09"},
      {"varchar utc", "2024-07-05 23:08:09"},
      {"timestamp local(Asia/Tokyo)", "2024-07-06 08:08:09"},
      {"date", "2024-07-06"},
      {"time", "01:08:09"},
      {"timestampz", "2024-07-06T01:08:09.123456789+02:00"},
      {"bigint", 1720220889},
      {"integer", time},
  };
  for (const auto& [tag, stored] : cases) {
    EXPECT_EQ(MUST(Write(tag, time)), stored) << tag;
  }
  // Half a second before 1970 rounds down to -1, not towards zero.
  EXPECT_EQ(MUST(Write("bigint", Time::FromUnixMilli(-500))), Value(-1));
  // The zero time is NULL where the column allows it. A NOT NULL column gets the empty text, which
  // reads back as the zero time.
  EXPECT_EQ(MUST(Write("datetime", Time())), Value());
  EXPECT_EQ(MUST(Write("bigint notnull", Time())), Value(""));
  // This dialect writes seven digits of the fraction, so 123456789 is cut to 1234567. The new
  // engine does not share the fixture's Berlin zone.
  EXPECT_EQ(testkit::EngineWithDialect("mssql")->FormatTime({"TIMESTAMPZ"}, time),
            Value("2024-07-05T23:08:09.1234567Z"));

  lumeris::testkit::ManualClock clock(time);
  engine->SetClock(clock);
  // `Stored` is Berlin time without a fraction, as the column holds it; `Shown` is the same moment
  // in the engine's UTC with all nanoseconds.
  const Engine::Now now = engine->NowTime(Tagged("datetime"));
  EXPECT_EQ(now.Stored, Value("2024-07-06 01:08:09"));
  EXPECT_EQ(now.Shown.String(), "2024-07-05 23:08:09.123456789 +0000 UTC");
}

TEST_F(FieldValueTest, ReadsStoredTimes) {
  // Each row holds a tag, the stored text and the expected moment in UTC. Berlin is one hour ahead
  // in March and two in July, so 07:08:09 becomes 06:08:09 or 05:08:09. Text with its own offset
  // overrides the column's zone. A bare date is midnight in Berlin, which is 23:00 of the previous
  // day in UTC.
  const char* cases[][3] = {
      {"datetime", " 2024-03-05 07:08:09 ", "2024-03-05T06:08:09Z"},
      {"datetime", "2024-07-05 07:08:09.5", "2024-07-05T05:08:09.5Z"},
      {"datetime utc", "2024-03-05 07:08:09", "2024-03-05T07:08:09Z"},
      {"datetime", "2024-03-05T07:08:09Z", "2024-03-05T07:08:09Z"},
      {"datetime", "2024-03-05 07:08:09.123 +03:00", "2024-03-05T04:08:09.123Z"},
      {"datetime", "2024-03-05 07:08:09+03:00", "2024-03-05T04:08:09Z"},
      {"datetime", "2024-03-05", "2024-03-04T23:00:00Z"},
      {"datetime", "1700000000", "2023-11-14T22:13:20Z"},
      {"datetime", "0000-00-00 00:00:00", "0001-01-01T00:00:00Z"},
      {"datetime", "", "0001-01-01T00:00:00Z"},
      {"time utc", "1 07:08:09", "2006-01-02T07:08:09Z"},
  };
  for (const auto& [tag, stored, expected] : cases) {
    EXPECT_EQ(MUST(Read<Time>(tag, stored)).Format(layouts::RFC3339Nano), expected) << stored;
  }
  // A clock time alone is accepted only in a TIME column.
  EXPECT_FAILS(Read<Time>("datetime", "07:08:09"), "unsupported time format 07:08:09");
  // Month 13 has the right length and punctuation, so a layout is chosen and the parser refuses
  // it; its reason follows the colon.
  EXPECT_FAILS(Read<Time>("datetime", "2024-13-05 07:08:09"),
               HasSubstr("unsupported time format 2024-13-05 07:08:09: "));
}

TEST(ConvertTest, Keys) {
  EXPECT_EQ(MUST(Str2PK("42", records::TypeOf<uint8_t>())), Value(42));
  EXPECT_FAILS(Str2PK("300", records::TypeOf<int8_t>()), text::ErrRange);
  EXPECT_FAILS(Str2PK("12x", records::TypeOf<int64_t>()), R"(convert 12x as int64: parsing "12x": invalid syntax)");
  // Only integers and text can be keys, so a double is refused before the text is parsed.
  EXPECT_FAILS(Str2PK("1", records::TypeOf<double>()), "unsupported convert type");
  EXPECT_EQ(MUST(AsKind(Value::FromBytes("42"))), Value(42));
  EXPECT_FAILS(AsKind(1.5), "unsupported primary key type: float64, 1.5");
}

TEST(ZeroTest, TellsTheFourKindsOfZeroApart) {
  const auto isZero = [](const auto& value) { return IsZero(ConstRef::To(value)); };
  EXPECT_TRUE(isZero(std::string()) && isZero(0) && isZero(-0.0) && isZero(false) && isZero(Time()));
  // `IsZero` does not count an absent optional, empty bytes or an enum's zero, and NaN does not
  // equal 0. Negative zero does, so it passes above.
  EXPECT_FALSE(isZero(NAN) || isZero(Colour::None) || isZero(std::optional<int>()) || isZero(Bytes()));
  // Here absence is the optional's zero, so one that holds 0 is not zero.
  EXPECT_TRUE(brelko::IsZeroValue(ConstRef::To(std::optional<int>())));
  EXPECT_FALSE(brelko::IsZeroValue(ConstRef::To(std::optional<int>(0))));
  EXPECT_TRUE(IsStructZero(ConstRef::To(Owner{})));
  // The empty list is enough to keep this record from counting as zero.
  EXPECT_FALSE(IsStructZero(ConstRef::To(Keyless{})));
  EXPECT_TRUE(IsArrayValueZero(ConstRef::To(std::vector{0, 0})));
  EXPECT_FALSE(IsArrayValueZero(ConstRef::To(std::vector{0, 1})));
}

// Gathers fields that conditions treat differently, among them an optional, an enum, a related
// record, a JSON column and a deletion mark.
struct Item {
  int64_t Id = 0;
  std::string Name;
  bool Active = false;
  std::optional<int> Rank;
  Colour Shade = Colour::None;
  std::vector<double> Weights;
  Document Body;
  Gauge Fill;
  Owner Holder;
  std::string Extra;
  Time Removed;
};
DESCRIBE(Item, FIELD(Id), FIELD(Name, .orm = "text"), FIELD(Active), FIELD(Rank), FIELD(Shade), FIELD(Weights),
         FIELD(Body), FIELD(Fill), FIELD(Holder, .orm = "bigint"), FIELD(Extra, .orm = "json"),
         FIELD(Removed, .orm = "deleted"));

// Gives the SQL followed by its arguments, or `error: ` and the failure, so one string comparison
// covers a case. The table is that of `Item` even if the bean is an `Owner`, so the deletion mark
// still applies.
std::string Conditions(std::string_view dbType, const auto& bean, const CondOptions& options) {
  const auto engine = testkit::EngineWithDialect(dbType);
  const TablePtr table = MUST(engine->AutoMapType(records::TypeOf<Item>()));
  const Result<builder::Cond> cond = BuildConds(*engine, *table, ConstRef::To(bean), options);
  if (!cond) {
    return "error: " + std::string(cond.Err().Text());
  }
  const builder::Fragment written = MUST(cond->ToSQL());
  return text::Format("%s %v", written.Text, written.Args);
}

TEST(BeanConditionsTest, SetFieldsMakeConditions) {
  // The upper case shows that column names are matched without regard to case.
  const std::string must[] = {"ACTIVE", "name"};
  // All three fields are set, yet none makes a condition; only the space before the empty argument
  // list remains.
  EXPECT_EQ(Conditions("mysql", Item{.Active = true, .Body = {"{}"}, .Extra = "1"}, {.Unscoped = true}), " []");
  // The optional rank counts as set although it holds 0. Red is bound as 1, and the holder as its
  // key 7.
  EXPECT_EQ(Conditions("mysql", Item{.Rank = 0, .Shade = Colour::Red, .Weights = {1}, .Fill = {2}, .Holder = {7}},
                       {.Unscoped = true}),
            "`rank`=? AND `shade`=? AND `weights`=? AND `fill`=? AND `holder`=? [0 1 [1] 2 7]");
  EXPECT_EQ(Conditions("mysql", Item{}, {.AllUseBool = true, .Unscoped = true}), "`active`=? [false]");
  // Naming a column brings it in even at zero. The empty name is the nothing before the space in
  // `[ false]`.
  EXPECT_EQ(Conditions("mysql", Item{}, {.Unscoped = true, .MustColumns = must}), "`name`=? AND `active`=? [ false]");
  // Absent or empty fields stay out even when all columns are asked for, while the zero `Removed`
  // is bound as NULL.
  EXPECT_EQ(Conditions("mysql", Item{}, {.UseAllCols = true, .Unscoped = true}),
            "`id`=? AND `name`=? AND `active`=? AND `shade`=? AND `removed`=? [0  false 0 <nil>]");
}

TEST(BeanConditionsTest, HidesDeletedRows) {
  // A row counts as not deleted if its mark is the zero time or NULL, so the zero time follows the
  // id as a second argument.
  EXPECT_EQ(Conditions("mysql", Item{.Id = 1}, {}),
            "`id`=? AND (removed=? OR removed IS NULL) [1 0001-01-01 00:00:00]");
  EXPECT_EQ(Conditions("mysql", Item{.Id = 1}, {.Qualifier = "i"}),
            "`i`.`id`=? AND (`i`.`removed`=? OR `i`.`removed` IS NULL) [1 0001-01-01 00:00:00]");
  EXPECT_EQ(Conditions("mysql", Owner{.Name = "n"}, {}),
            "`name`=? AND (removed=? OR removed IS NULL) [n 0001-01-01 00:00:00]");
  // SQL Server cannot compare a `text` column with `=`, so the set name is left out, and the mark
  // is tested for NULL alone.
  EXPECT_EQ(Conditions("mssql", Item{.Id = 1, .Name = "n"}, {}), R"("id"=? AND (removed IS NULL) [1])");
}

TEST(BeanConditionsTest, AFieldThatCannotBeEncodedIsAnError) {
  EXPECT_EQ(Conditions("mysql", Item{.Fill = {-1}}, {}), "error: broken");
  // JSON has no form for NaN, so encoding the list fails. Only the prefix is compared, because the
  // rest is the codec's wording.
  EXPECT_THAT(Conditions("mysql", Item{.Weights = {NAN}}, {}), testing::StartsWith("error: "));
}

}  // namespace
}  // namespace lumeris::brelko
