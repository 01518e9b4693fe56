/*
 * Checks the mapping from record types to tables through engines of several dialects, mostly by
 * comparing rendered column definitions or names. The records at the top each combine several
 * rules, such as untagged keys, conversions, base classes and prefixed optional records. The tests
 * then follow them through AutoMapType, field access on beans, tag parsing, name mapping and table
 * naming.
 */
#include "base/text/strings.h"
#include "brelko/error.h"
#include "brelko/mapping/mapper.h"
#include "brelko/mapping/tag.h"
#include "brelko/testkit/engines.h"

namespace lumeris::brelko {
namespace {

using records::TypeOf;
using testing::ElementsAre;
using testkit::EngineWithDialect;

// Has its own conversion to and from the database, so its column is expected to be TEXT although
// it is described as an int32_t, which would otherwise give INT.
struct Flags {
  Result<std::optional<std::string>> ToDB() const { return std::string(); }
  Result<> FromDB(std::string_view) { return {}; }
  int32_t Bits = 0;
};
DESCRIBE_AS(Flags, int32_t);

// Version and Created carry no tag words, which shows that a name alone does not make a column
// automatic. HasACL is tagged because the snake mapper would call it has_a_c_l.
struct DashboardVersion {
  int64_t Id = 0;
  int64_t OrgId = 0;
  int64_t Version = 0;
  Time Created;
  std::optional<Flags> Data;
  bool HasACL = false;
  std::string Title;
  Bytes Icon;
  std::vector<std::string> Tags;
  std::optional<double> Score;
  std::string Hidden;
};
DESCRIBE(DashboardVersion, FIELD(Id), FIELD(OrgId), FIELD(Version, .machineInt = true), FIELD(Created), FIELD(Data),
         FIELD(HasACL, .orm = "has_acl"), FIELD(Title), FIELD(Icon), FIELD(Tags), FIELD(Score),
         FIELD(Hidden, .orm = "-"));

struct Place {
  int64_t Id = 0;
  std::string City;
};
DESCRIBE(Place, FIELD(Id), FIELD(City, .orm = "index(located)"));

// Brings together three ways of including Place: as a base class, as an optional with a prefix,
// and as a vector, which contributes no columns. The index name located is used by City and Street
// with different types.
struct Shop : Place {
  std::string Street;
  std::optional<Place> Depot;
  std::vector<Place> Branches;
  std::string Code;

  std::string TableName() const { return "stores"; }
};
DESCRIBE(Shop, EMBEDDED(Place), FIELD(Street, .orm = "unique(located)"), FIELD(Depot, .orm = "extends('depot_')"),
         FIELD(Branches, .orm = "extends"), FIELD(Code, .orm = "pk index unique"));

// An int64_t by declaration, but machineInt keeps it from becoming the implicit key.
struct NarrowId {
  int64_t Id = 0;
};
DESCRIBE(NarrowId, FIELD(Id, .machineInt = true));

struct BlobKey {
  std::string Key;
};
DESCRIBE(BlobKey, FIELD(Key, .orm = "pk blob"));

std::vector<std::string> Definitions(const Engine& engine, const Table& table) {
  std::vector<std::string> definitions;
  for (const Column& column : table.Columns()) {
    // A definition ends in a space, which is trimmed to keep the expected texts readable.
    definitions.emplace_back(text::TrimSpace(column.String(engine.Dialect())));
  }
  return definitions;
}

TEST(MappingTest, UntaggedFieldsGetNamesTypesAndTheKey) {
  const auto engine = EngineWithDialect("mysql");
  const TablePtr table = MUST(engine->AutoMapType(TypeOf<DashboardVersion>()));
  EXPECT_EQ(table->Name, "dashboard_version");
  EXPECT_THAT(
      Definitions(*engine, *table),
      ElementsAre("`id` BIGINT(20) PRIMARY KEY AUTO_INCREMENT NOT NULL", "`org_id` BIGINT(20) NULL",
                  "`version` INT NULL", "`created` DATETIME NULL", "`data` TEXT NULL", "`has_acl` TINYINT(1) NULL",
                  "`title` VARCHAR(255) NULL", "`icon` BLOB NULL", "`tags` TEXT NULL", "`score` DOUBLE NULL"));
  EXPECT_EQ(table->VersionColumn(), nullptr);
  EXPECT_TRUE(table->Created.empty());
  EXPECT_TRUE(MUST(engine->AutoMapType(TypeOf<NarrowId>()))->PrimaryKeys.empty());

  // The description is kept for each type, so a second call returns the same pointer until
  // UnMapType drops it.
  EXPECT_EQ(MUST(engine->AutoMapType(TypeOf<DashboardVersion>())), table);
  engine->UnMapType(TypeOf<DashboardVersion>());
  // The variable table still owns the old description, so the new one cannot reappear at the same
  // address and the comparison means something.
  EXPECT_NE(MUST(engine->AutoMapType(TypeOf<DashboardVersion>())), table);
  EXPECT_FAILS(engine->AutoMapType(TypeOf<int>()), ErrUnSupportedType);
}

TEST(MappingTest, FlattensBaseClassesAndExtendedRecords) {
  const auto engine = EngineWithDialect("sqlite3");
  const TablePtr table = MUST(engine->AutoMapType(TypeOf<Shop>()));
  EXPECT_EQ(table->Name, "stores");
  // Depot is the inner key under the field's own name, without the prefix; the plain id comes from
  // the base class.
  EXPECT_THAT(table->ColumnsSeq(), ElementsAre("id", "city", "street", "Depot", "depot_city", "code"));
  // The base class keeps its key and Code adds another, while the key of Depot was demoted.
  EXPECT_THAT(table->PrimaryKeys, ElementsAre("id", "code"));
  EXPECT_FALSE(table->GetColumn("DEPOT")->IsAutoIncrement);
  // City is mapped first and makes located a plain index. Street's unique does not change that,
  // hence the IDX_ prefix below.
  EXPECT_THAT(table->Indexes.at("located").Cols, ElementsAre("city", "street", "depot_city"));
  EXPECT_EQ(table->Indexes.at("located").XName("s.\"stores\""), "IDX_stores_located");
  EXPECT_EQ(table->Indexes.at("code").XName("stores"), "UQE_stores_code");

  Shop shop;
  shop.Id = 4;
  shop.Code = "x";
  // The values follow the order of PrimaryKeys: id, then code.
  EXPECT_EQ(engine->IDOf(shop), (PK{4, "x"}));

  // Reading leaves an absent record alone, writing makes it.
  const Column& depotCity = *table->GetColumn("depot_city");
  EXPECT_EQ(depotCity.FieldName, "Depot.City");
  // Read through a const reference, the absent Depot yields the path's zero value and stays
  // absent, as the next check confirms.
  EXPECT_TRUE(records::IsZeroValue(depotCity.Field.In(records::ConstRef::To(shop))));
  EXPECT_FALSE(shop.Depot);
  *static_cast<std::string*>(depotCity.Field.In(records::Ref::To(shop)).value) = "Ghent";
  EXPECT_EQ(shop.Depot.value().City, "Ghent");

  const TablePtr places = MUST(engine->AutoMapType(TypeOf<Place>()));
  // This column was mapped for Place but the bean is a Shop, so the field is looked up by name and
  // found in the base class, at the very address of shop.City.
  EXPECT_EQ(MUST(places->GetColumn("city")->ValueOf(records::Ref::To(shop))).value, &shop.City);
  // Dereferencing Depot relies on the write above having created it. Place has no Street, so the
  // lookup by name fails.
  EXPECT_FAILS(table->GetColumn("street")->ValueOf(records::Ref::To(*shop.Depot)), "field Street is not valid");
}

TEST(MappingTest, KeyOfAnUnsuitableColumnIsLogged) {
  const auto engine = EngineWithDialect("sqlite3");
  const auto log = std::make_shared<testkit::CapturedLogger>();
  engine->SetLogger(log);
  // A blob key cannot be turned into key values: the caller gets an empty key, and the reason
  // appears only in the log.
  EXPECT_TRUE(engine->IDOf(BlobKey{"k"}).empty());
  EXPECT_THAT(log->Take(), ElementsAre("not supported"));
}

TEST(MappingTest, TagWords) {
  const auto engine = EngineWithDialect("mysql");
  // The second text is either the definition or the error message. A quoted 'x y' stays one word,
  // the later of two names wins (a b gives b), a dash that is not first is a name, and version
  // replaces a default of 7 with 1.
  const std::pair<const char*, const char*> cases[] = {
      {"  pk autoincr   'id' int", "`id` INT PRIMARY KEY AUTO_INCREMENT NOT NULL "},
      {"a varchar(64) not null default 'x y'", "`a` VARCHAR(64) DEFAULT 'x y' NOT NULL "},
      {"'created' DECIMAL(10,2) default(0) notnull", "`created` DECIMAL(10,2) DEFAULT 0 NOT NULL "},
      {"a b int pk null", "`b` INT PRIMARY KEY NULL "},
      {"a int default 7 version", "`a` INT DEFAULT 1 NULL "},
      {"a enum('z','a','m')", "`a` ENUM('z','a','m') NULL "},
      {"'a' - bigserial", "`-` BIGINT(20) PRIMARY KEY AUTO_INCREMENT NOT NULL "},
      {"(x)", "( could not be the first character"},
      {"varchar(64", "field F tag varchar(64 cannot match ) character"},
      {"decimal(10,x)", R"(parsing "x": invalid syntax)"},
      {"local(Nowhere/Land)", "unknown time zone Nowhere/Land"},
  };
  for (const auto& [written, expected] : cases) {
    const Result<Tag> tag = ReadTag("F", SplitTag(written));
    EXPECT_EQ(tag ? tag->Column.String(engine->Dialect()) : tag.Err().Text(), expected) << written;
  }

  // Spaces within quotes and parentheses do not split words, so the comment arrives whole as a b.
  const Column column = MUST(ReadTag("F", SplitTag("<- created local(Asia/Tokyo) comment('a b')"))).Column;
  EXPECT_EQ(column.MapType, MapType::OnlyFromDB);
  EXPECT_TRUE(column.IsCreated);
  EXPECT_EQ(column.TimeZone->Name(), "Asia/Tokyo");
  EXPECT_EQ(column.Comment, "a b");
}

TEST(MappingTest, SnakeCase) {
  const CacheMapper mapper(std::make_shared<SnakeMapper>());
  // The pairs are checked in both directions. Ü is not ASCII, so it neither changes case nor
  // starts a word.
  for (const auto& [field, column] :
       {std::pair{"OrgId", "org_id"}, {"ID", "i_d"}, {"HasACL", "has_a_c_l"}, {"V2Ü", "v2Ü"}}) {
    EXPECT_EQ(mapper.Obj2Table(field), column);
    EXPECT_EQ(mapper.Table2Obj(column), field);
  }
}

TEST(MappingTest, TableNames) {
  const auto engine = EngineWithDialect("postgres");
  // The second argument asks for the schema, but none is set yet, so the name stays bare.
  EXPECT_EQ(engine->TableName("user", true), "user");
  EXPECT_EQ(engine->TableName({Shop{}, "s"}), R"("stores" AS "s")");
  engine->SetSchema("s");
  // Even with a schema set, it is left out unless asked for.
  EXPECT_EQ(engine->TableName(Place{}), "place");
  EXPECT_EQ(engine->TableName(Place{}, true), "s.place");
  EXPECT_EQ(engine->TableName({"user", "u"}, true), R"("s"."user" AS "u")");
  // A name that already has a schema, or a subquery, is passed through unchanged.
  EXPECT_EQ(engine->TableName("other.user", true), "other.user");
  EXPECT_EQ(engine->TableName("(SELECT 1)", true), "(SELECT 1)");
}

}  // namespace
}  // namespace lumeris::brelko
