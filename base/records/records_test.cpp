/*
 * Describes a few small structs and checks that their members can be found, grown and set through
 * the descriptions alone. The tests write through a Ref and then read the real struct, so a wrong
 * offset or base-class conversion shows up as a mismatch. The last test feeds incomplete and
 * reordered member lists to the check behind the descriptions.
 */
#include "base/records/records.h"

#include <gtest/gtest.h>

#include <map>

namespace lumeris::records {
namespace {

struct Role {
  std::string Name;
  bool IsZero() const { return Name == "None"; }
};
DESCRIBE_AS(Role, std::string);

enum class Level : int8_t { Low, High };

struct Stamp {
  int64_t Created = 0;
  bool Dirty = false;
};
DESCRIBE(Stamp, FIELD(Created), FIELD(Dirty));

struct Owner {
  std::string Login;
};
DESCRIBE(Owner, FIELD(Login));

struct Greeting {
  std::string_view word;

  // Each T gets its own constant table, built from T::Word. It is static, so the pointer outlives
  // the call.
  template <class T>
  static const void* For() {
    static constexpr Greeting table{T::Word};
    return &table;
  }
};

struct Folder : Stamp, Owner {
  static constexpr std::string_view Word = "hello";

  Level Rank = Level::Low;
  Role Access;
  Duration Age{};
  std::vector<Folder> Children;
  std::map<std::string, int> Counts;
  std::optional<bool> Pinned;
  std::shared_ptr<Owner> Deputy;

  static std::string TableName() { return "folders"; }
};
DESCRIBE_WITH(Folder, FACETS(Greeting), EMBEDDED(Stamp), EMBEDDED(Owner, .orm = "extends"), FIELD(Rank, .json = "rank"),
              FIELD(Access), FIELD(Age), FIELD(Children, .emptyAsNull = true), FIELD(Counts), FIELD(Pinned),
              FIELD(Deputy));

// Looks only at the record's own entries. A base class is one of them, under its type's name, so
// an inherited member takes two steps: "Owner", then "Login".
Ref FieldOf(Ref record, std::string_view name) {
  for (const Field& field : record.type->fields) {
    if (field.name == name) {
      return record[field];
    }
  }
  errors::Fail("no field %q", name);
}

TEST(Records, FieldsReachMembersAndBaseClasses) {
  Folder folder;
  const Ref ref = Ref::To(folder);
  EXPECT_TRUE(IsZeroValue(ref));

  *static_cast<std::string*>(FieldOf(FieldOf(ref, "Owner"), "Login").value) = "ada";
  EXPECT_EQ(folder.Login, "ada");
  EXPECT_FALSE(IsZeroValue(ref));

  const Ref children = FieldOf(ref, "Children");
  // `append` returns the new element's address, which `element()` gives its type. For Children
  // that is Folder's own description again, at the same address.
  const Ref child(children.type->element(), children.type->append(children.value));
  EXPECT_EQ(child.type, ref.type);
  ASSERT_TRUE(SetInteger(FieldOf(child, "Age"), 5));
  EXPECT_EQ(folder.Children.at(0).Age, 5ns);

  const Ref counts = FieldOf(ref, "Counts");
  const std::string key = "panels";
  ASSERT_TRUE(SetInteger({counts.type->element(), counts.type->insert(counts.value, &key)}, 3));
  EXPECT_EQ(folder.Counts.at("panels"), 3);

  // Appending gives an optional its default value. Pinned then holds false, yet is no longer zero,
  // because being present is what counts.
  for (const char* name : {"Pinned", "Deputy"}) {
    const Ref optional = FieldOf(ref, name);
    optional.type->append(optional.value);
    EXPECT_FALSE(IsZeroValue(optional)) << name;
  }
  EXPECT_EQ(folder.Pinned, false);
  EXPECT_NE(folder.Deputy, nullptr);
}

TEST(Records, IntegersThatDoNotFitAreRefused) {
  Level level = Level::High;
  // An int8_t ends at 127, so 128 is refused and the old value stays.
  EXPECT_FALSE(SetInteger(Ref::To(level), 128));
  EXPECT_EQ(level, Level::High);

  uint64_t wide = 0;
  EXPECT_FALSE(SetInteger(Ref::To(wide), -1));
  EXPECT_TRUE(SetUnsigned(Ref::To(wide), UINT64_MAX));
  // The 64 bits are read as signed, so the largest unsigned value comes back as -1.
  EXPECT_EQ(GetInteger(Ref::To(wide)), -1);
}

TEST(Records, HooksAndFacetsAreFound) {
  const Type& folder = TypeOf<Folder>();
  EXPECT_EQ(folder.hooks.TableName(Box(folder).Get().value), "folders");
  EXPECT_EQ(folder.FindFacet<Greeting>()->word, "hello");
  EXPECT_EQ(TypeOf<Owner>().FindFacet<Greeting>(), nullptr);

  const Role none{"None"};
  EXPECT_EQ(TypeOf<Role>().kind, Kind::Text);
  EXPECT_TRUE(TypeOf<Role>().hooks.IsZero(&none));
  EXPECT_EQ(TypeName(TypeOf<std::map<std::string, std::vector<std::optional<Role>>>>()), "map[string][]*Role");
}

TEST(Records, AForgottenOrMisplacedMemberIsNoticed) {
  using Described = Stamp;
  EXPECT_TRUE(detail::Covers<Stamp>(detail::MakeSlots(FIELD(Created), FIELD(Dirty))));
  EXPECT_FALSE(detail::Covers<Stamp>(detail::MakeSlots(FIELD(Created))));
  // The same members in another order than the struct declares them are refused too.
  EXPECT_FALSE(detail::Covers<Stamp>(detail::MakeSlots(FIELD(Dirty), FIELD(Created))));
}

}  // namespace
}  // namespace lumeris::records
