/*
 * Checks how the API's records read and write JSON and which errors their validation gives. Most
 * cases go through Rewritten, which parses a text into a record and writes that out again, so one
 * comparison covers both directions. Missing fields are no parse error, so the last test parses
 * first and then looks at what Validate returns.
 */
#include "alertmanager/api/v2/models/models.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"

namespace lumeris::alertmanager::models {
namespace {

template <class T>
std::string Rewritten(std::string_view json) {
  return MUST(json::Marshal(MUST(json::Unmarshal<T>(json))));
}

TEST(Models, AreFlatAndTellAbsentFromEmpty) {
  // Fields that weren't given come out as null and not as empty strings or lists.
  EXPECT_EQ(Rewritten<GettableSilence>("{}"),
            R"({"id":null,"status":null,"updatedAt":null,"comment":null,"createdBy":null,"endsAt":null,)"
            R"("matchers":null,"startsAt":null})");
  // The empty ID is left out, while the empty comment is kept. An empty startsAt becomes the Unix
  // epoch, but the absent endsAt stays null. A matcher's members are written in the record's
  // order, whatever order they came in.
  EXPECT_EQ(Rewritten<PostableSilence>(
                R"({"ID":"","comment":"","matchers":[{"name":"a","value":"b","isRegex":false}],"startsAt":""})"),
            R"({"comment":"","createdBy":null,"endsAt":null,)"
            R"("matchers":[{"isRegex":false,"name":"a","value":"b"}],"startsAt":"1970-01-01T00:00:00.000Z"})");
  // Here absent times are written as the first day of year 1 instead of null, and the empty
  // annotations and generatorURL are left out.
  EXPECT_EQ(Rewritten<PostableAlert>(R"({"annotations":{},"generatorURL":""})"),
            R"({"endsAt":"0001-01-01T00:00:00.000Z","startsAt":"0001-01-01T00:00:00.000Z","labels":null})");
  // Labels are sorted by name, so b, a becomes a, b. Within the status, the empty silencedBy stays
  // a list, while the absent inhibitedBy is null.
  EXPECT_EQ(
      Rewritten<GettableAlert>(R"({"receivers":[{"name":"r"}],"labels":{"b":"1","a":"2"},"status":{"silencedBy":[]}})"),
      R"({"annotations":null,"endsAt":null,"fingerprint":null,)"
      R"("receivers":[{"active":null,"integrations":null,"name":"r"}],"startsAt":null,)"
      R"("status":{"inhibitedBy":null,"silencedBy":[],"state":null},"updatedAt":null,"labels":{"a":"2","b":"1"}})");
}

TEST(Models, ReadTimesInAnyFormThatClientsUse) {
  // Each pair is the text read and the text written. Fractions are cut to milliseconds, not
  // rounded: .1239 becomes .123. Missing seconds and fractions become zeros, a missing offset
  // means UTC, and +0100 gains its colon.
  const std::vector<std::pair<std::string_view, std::string_view>> cases{
      {"2024-03-05T07:08:09.123456Z", "2024-03-05T07:08:09.123Z"},
      {"2024-03-05T07:08:09.1239+01:00", "2024-03-05T07:08:09.123+01:00"},
      {"2024-03-05T07:08:09.123+0100", "2024-03-05T07:08:09.123+01:00"},
      {"2024-03-05T07:08:09Z", "2024-03-05T07:08:09.000Z"},
      {"2024-03-05T07:08:09", "2024-03-05T07:08:09.000Z"},
      {"2024-03-05T07:08Z", "2024-03-05T07:08:00.000Z"},
      {"2024-03-05T07:08", "2024-03-05T07:08:00.000Z"},
      {"2024-03-05 07:08:09", "2024-03-05T07:08:09.000Z"},
  };
  for (const auto& [text, written] : cases) {
    EXPECT_EQ(Rewritten<DateTime>(json::Quote(text)), json::Quote(written)) << text;
  }
  // A date needs a time, and hour 24 is out of range.
  for (const std::string_view text : {"2024-03-05", "2024-03-05T24:08:09Z", "tomorrow"}) {
    EXPECT_FALSE(json::Unmarshal<DateTime>(json::Quote(text)).Ok()) << text;
  }
}

TEST(PostableSilence, SaysAllThatIsMissing) {
  // Present but empty strings pass; only absence counts. The heading repeats once per level: twice
  // for the silence, a third time for a matcher. A null matcher counts as one without any field,
  // yet after {"name":"a","value":"b"} it adds nothing, because the first bad matcher ends the
  // list.
  const std::vector<std::pair<std::string_view, std::string_view>> cases{
      {R"({"comment":"","createdBy":"","endsAt":"","startsAt":"","matchers":[{"isRegex":true,"name":"","value":""}]})",
       "(no error)"},
      {R"({"endsAt":"","startsAt":"","matchers":[{"isRegex":true,"name":"a","value":"b"}]})",
       "validation failure list:\nvalidation failure list:\ncomment in body is required\ncreatedBy in body is "
       "required"},
      {R"({"comment":"","createdBy":"","matchers":[]})",
       "validation failure list:\nvalidation failure list:\nendsAt in body is required\n"
       "matchers in body should have at least 1 items\nstartsAt in body is required"},
      {R"({"comment":"","createdBy":"","endsAt":"","startsAt":"","matchers":null})",
       "validation failure list:\nvalidation failure list:\nmatchers in body is required"},
      {R"({"comment":"","createdBy":"","endsAt":"","startsAt":"","matchers":[{"name":"a","value":"b"},null]})",
       "validation failure list:\nvalidation failure list:\nvalidation failure list:\nisRegex in body is required"},
      {R"({"comment":"","createdBy":"","endsAt":"","startsAt":"","matchers":[null]})",
       "validation failure list:\nvalidation failure list:\nvalidation failure list:\nisRegex in body is required\n"
       "name in body is required\nvalue in body is required"},
  };
  for (const auto& [posted, error] : cases) {
    EXPECT_EQ(testkit::ErrorText(MUST(json::Unmarshal<PostableSilence>(posted)).Validate()), error) << posted;
  }
}

}  // namespace
}  // namespace lumeris::alertmanager::models
