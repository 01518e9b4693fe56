/*
 * Checks that values survive the way through Encode and Decode, that damaged bytes are refused,
 * and that two versions of a record can read each other. The helpers wrap both functions so that a
 * test deals in values only.
 */
#include "pkg/infra/remotecache/remotecacheimpl/codec.h"

#include "base/testkit/expect.h"
#include "pkg/infra/remotecache/remotecacheimpl/testkit/sample.h"

namespace lumeris::remotecache {
namespace {

using testkit::Sample;

template <class Value>
std::string Encoded(const Value& value) {
  return MUST(Encode(records::ConstRef::To(value)));
}

template <class Value>
Result<Value> Decoded(std::string_view bytes) {
  Value value{};
  TRY(Decode(bytes, records::Ref::To(value)));
  return value;
}

// Values at the edges: the smallest and largest integers, a text with a zero byte, a time before
// 1970 west of Greenwich, and an optional that holds 0, which must not come back empty.
Sample Filled() {
  return {.Flag = true,
          .Small = -128,
          .Large = UINT64_MAX,
          .Fraction = -0.1,
          .Hidden = std::string("\0\xff", 2),
          .Data = {0, 255},
          .When = Time::FromUnix(-5, 7).In(Zone::Fixed(-3600)),
          .Pair = {1, -2},
          .Maybe = 0,
          .Lists = {{-1, {"a", ""}}, {2, {}}},
          .Document = json::Value::Object({{"a", 1}}),
          .Children = {Sample{}}};
}

TEST(CacheCodec, KeepsEveryKindOfField) {
  const Sample decoded = MUST(Decoded<Sample>(Encoded(Filled())));
  EXPECT_TRUE(decoded == Filled());
  EXPECT_EQ(decoded.When.Offset(), -3600);
  EXPECT_TRUE(decoded.Children.at(0).When.IsZero());
}

TEST(CacheCodec, RefusesWhatIsCutLongerTooDeepOrOfAnotherType) {
  const std::string whole = Encoded(Filled());
  // Each proper beginning has to fail, from the empty one to the one that lacks just the last
  // byte.
  for (size_t length = 0; length < whole.size(); length++) {
    EXPECT_FAILS(Decoded<Sample>(whole.substr(0, length)), "malformed cache item") << length;
  }
  EXPECT_FAILS(Decoded<Sample>(whole + "x"), "malformed cache item");
  EXPECT_FAILS(Decoded<int64_t>(whole), "cache item is not of type int64");

  Sample deep;
  // A level costs two steps of depth, the list and the record in it: 60 levels make 120, above the
  // limit of 100. Encoding them still works.
  for (int level = 0; level < 60; level++) {
    deep = Sample{.Children = {deep}};
  }
  EXPECT_FAILS(Decoded<Sample>(Encoded(deep)), "malformed cache item");
}

namespace older {
// Has the same name as the newer struct, since Decode insists on equal type names.
struct Token {
  std::string Dropped;
  int32_t Id = 0;
};
DESCRIBE(Token, FIELD(Dropped), FIELD(Id));
}  // namespace older

namespace newer {
struct Token {
  int64_t Id = 0;
  bool Added = true;
};
DESCRIBE(Token, FIELD(Id), FIELD(Added));
}  // namespace newer

TEST(CacheCodec, VersionsOfARecordReadEachOtherWhereTheValuesFit) {
  // Dropped is skipped, and -7 moves from 32 to 64 bits.
  const auto upgraded = MUST(Decoded<newer::Token>(Encoded(older::Token{"x", -7})));
  EXPECT_EQ(upgraded.Id, -7);
  EXPECT_TRUE(upgraded.Added);
  // The other way round the width shrinks, and INT64_MAX doesn't fit.
  EXPECT_FAILS(Decoded<older::Token>(Encoded(newer::Token{.Id = INT64_MAX})), "malformed cache item");
}

}  // namespace
}  // namespace lumeris::remotecache
