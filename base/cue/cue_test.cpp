#include "base/cue/cue.h"

#include "base/testkit/expect.h"

namespace lumeris::cue {
namespace {

struct Case {
  std::string_view Schema;  ///< with a definition #D
  std::string_view Document;
  std::string_view Errors;  ///< none if the document fits
};

constexpr Case Cases[] = {
    {"#D: {title?: string}", R"({"title":"a"})", ""},
    {"#D: {title?: string}", R"({"title":5})", "#D.title: conflicting values string and 5"},
    {"#D: {title?: string}", R"({"name":5})", "#D.name: field not allowed"},
    {"#D: {a: uint8 & <13}", R"({"a":20})", "#D.a: conflicting values <13 and 20"},
    {"#D: {a: uint8 & <13}", R"({"a":-1})", "#D.a: conflicting values uint8 and -1"},
    {R"(#D: {a: *"dark" | "light"})", R"({"a":5})", R"(#D.a: conflicting values "dark" | "light" and 5)"},
    {"#A: {x: {y: int}}\n#D: {#A, x: {z: int}}", R"({"x":{"y":1,"z":2}})", ""},
    {"#A: {x: {y: int}}\n#D: {#A, x: {z: int}}", R"({"x":{"w":1}})", "#D.x.w: field not allowed"},
    {"#A: {x: int}\n#D: {a: {#A, b: {c: int}}}", R"({"a":{"x":1,"b":{"c":1,"d":1}}})", "#D.a.b.d: field not allowed"},
    {"#T: {c?: #T, v?: int}\n#D: #T", R"({"c":{"c":{"v":"a"}}})", "#D.c.c.v: conflicting values int and \"a\""},
    {"#P: {type: string, a?: int}\n#R: {type: \"row\", b?: int}\n#D: {p?: [...(#P|#R)]}",
     R"({"p":[{"type":"row","b":1},{"type":"row","a":1},{"type":"x","b":1},{"type":"row","b":"x"}]})",
     "#D.p.2.b: field not allowed\n#D.p.3.b: conflicting values int and \"x\""},
    {"#D: {a: [...int]}", R"({"a":[1,"x"]})", "#D.a.1: conflicting values int and \"x\""},
    {"#D: {a: [int, int]}", R"({"a":[1]})", "#D.a: conflicting values [int, int] and [1]"},
    {"#D: {[=~\"^a\"]: int, b: string}", R"({"b":"x","ab":"s","c":1})",
     "#D.ab: conflicting values int and \"s\"\n#D.c: field not allowed"},
    {"#D: {a: int, b: a}", R"({"a":1,"b":2})", "#D.b: conflicting values 1 and 2"},
    {"#D: {a?: _}", R"({"a":{"x":1,"x":2}})", "#D.a.x: conflicting values 1 and 2"},
    {"#D: {a: int, if a > 3 {b: string}}", R"({"a":4,"b":2})", "#D.b: conflicting values string and 2"},
    {"#D: {a: int, if a > 3 {b: string}}", R"({"a":3,"b":2})", "#D.b: field not allowed"},
};

std::string ErrorsOf(const Result<>& result) {
  return result.Ok() ? "" : result.Err().Text().data();
}

TEST(CueTest, Documents) {
  const Context context;
  for (const Case& one : Cases) {
    SCOPED_TRACE(one.Schema);
    SCOPED_TRACE(one.Document);
    const Value schema = MUST(context.Compile("schema.cue", one.Schema));
    const Value document = MUST(context.ReadJSON("doc.json", one.Document));
    ASSERT_OK(schema.Validate());
    EXPECT_EQ(ErrorsOf(schema.Lookup("#D").Check(document)), one.Errors);
    EXPECT_EQ(schema.Lookup("#D").Unify(document).Validate().Ok(), one.Errors.empty())
        << ErrorsOf(schema.Lookup("#D").Unify(document).Validate());
  }
}

}  // namespace
}  // namespace lumeris::cue
