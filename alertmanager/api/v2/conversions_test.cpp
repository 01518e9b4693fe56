/*
 * Tests the conversions mostly through JSON, so the models' key names, key order and date format
 * are pinned along with the converted values. Silences start either as posted text, taken through
 * Posted, or as stored records built by hand. Times are set relative to the fixed Now, which keeps
 * the computed states independent of the clock.
 */
#include "alertmanager/api/v2/conversions.h"

#include "alertmanager/labels/matcher.h"
#include "alertmanager/silence/silencepb/silence.h"
#include "alertmanager/types/alert.h"
#include "alertmanager/types/marker.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"

namespace lumeris::alertmanager::v2 {
namespace {

const Time Now = MUST(Time::Parse(layouts::RFC3339, "2024-03-05T12:00:00Z"));

// Takes the steps of a request in their needed order: parse, validate, convert. The conversion
// dereferences members whose presence only the validation establishes.
silencepb::Silence Posted(std::string_view json) {
  const auto posted = MUST(json::Unmarshal<models::PostableSilence>(json));
  MUST(posted.Validate());
  return PostableSilenceToProto(posted);
}

TEST(Conversions, ShowASilenceAsItWasPosted) {
  // The four matchers cover each row of the table. The first two leave out isEqual, which must
  // count as true and be written out when shown.
  silencepb::Silence silence = Posted(R"({"id":"1","comment":"c","createdBy":"me","startsAt":"2024-03-05T11:00:00Z",
      "endsAt":"2024-03-05T12:00:01Z","matchers":[
      {"name":"a","value":"1","isRegex":false},
      {"name":"b","value":"2","isRegex":true},
      {"name":"c","value":"3","isRegex":false,"isEqual":false},
      {"name":"d","value":"4","isRegex":true,"isEqual":false}]})");
  EXPECT_EQ(silence.Matchers[0].Type, silencepb::MatcherType::EQUAL);
  EXPECT_EQ(silence.Matchers[1].Type, silencepb::MatcherType::REGEXP);
  EXPECT_EQ(silence.Matchers[2].Type, silencepb::MatcherType::NOT_EQUAL);
  EXPECT_EQ(silence.Matchers[3].Type, silencepb::MatcherType::NOT_REGEXP);

  // The conversion from the posted form does not set this time.
  silence.UpdatedAt = Now;
  // The silence ends one second after Now, so it is still active here.
  EXPECT_EQ(MUST(json::Marshal(MUST(GettableSilenceFromProto(silence, Now)))),
            R"({"id":"1","status":{"state":"active"},"updatedAt":"2024-03-05T12:00:00.000Z","comment":"c",)"
            R"("createdBy":"me","endsAt":"2024-03-05T12:00:01.000Z","matchers":[)"
            R"({"isEqual":true,"isRegex":false,"name":"a","value":"1"},)"
            R"({"isEqual":true,"isRegex":true,"name":"b","value":"2"},)"
            R"({"isEqual":false,"isRegex":false,"name":"c","value":"3"},)"
            R"({"isEqual":false,"isRegex":true,"name":"d","value":"4"}],"startsAt":"2024-03-05T11:00:00.000Z"})");
  // The end itself no longer belongs to the silence: at exactly 12:00:01 it has expired.
  EXPECT_EQ(MUST(GettableSilenceFromProto(silence, Now + 1s)).Status->State, "expired");

  // 7 has no row in the table, so the second matcher, named b, makes the conversion fail.
  silence.Matchers[1].Type = silencepb::MatcherType(7);
  EXPECT_FAILS(GettableSilenceFromProto(silence, Now),
               std::string("unknown matcher type for matcher 'b' in silence '1'"));
}

TEST(Conversions, FilterSilencesByTheTextOfTheirMatchers) {
  // Empty texts pass the validation, which asks only for presence, and an empty date is read as
  // the Unix epoch.
  const silencepb::Silence silence = Posted(R"({"comment":"","createdBy":"","startsAt":"","endsAt":"","matchers":[
      {"name":"job","value":"api.*","isRegex":true}, {"name":"area","value":"eu","isRegex":false}]})");
  const auto passes = [&](std::string_view filter) {
    return CheckSilenceMatchesFilterLabels(silence, MUST(labels::ParseMatchers(filter)));
  };
  EXPECT_TRUE(passes("{}"));
  // The order of the filter's matchers need not be that of the silence.
  EXPECT_TRUE(passes("area=eu,job=~api.*"));
  // As a regular expression "api" might be compared with other texts; here it merely differs from
  // "api.*". The next two have the right text but the wrong type.
  EXPECT_FALSE(passes("job=~api"));
  EXPECT_FALSE(passes("job=api.*"));
  EXPECT_FALSE(passes("job!~api.*"));
  // One matcher that is missing from the silence is enough to fail, though the other is found.
  EXPECT_FALSE(passes("area=eu,host=a"));
}

TEST(Conversions, SortSilencesByWhatComesNext) {
  models::GettableSilences silences;
  const auto add = [&](std::string id, Duration start, Duration end) {
    silencepb::Silence silence;
    silence.Id = std::move(id);
    silence.StartsAt = Now + start;
    silence.EndsAt = Now + end;
    silences.push_back(MUST(GettableSilenceFromProto(silence, Now)));
  };
  // Added in exactly the reverse of the expected order. The times also tell the sort keys apart:
  // "pending earlier" starts first but ends last, so ordering pending silences by their end would
  // fail, and "active shorter" began later than "active longer", so ordering active ones by their
  // start would too.
  add("expired earlier", -3h, -2h);
  add("expired later", -4h, -1h);
  add("pending later", 2h, 3h);
  add("pending earlier", 1h, 4h);
  add("active longer", -2h, 2h);
  add("active shorter", -1h, 1h);
  SortSilences(silences);
  std::vector<std::string> ids;
  for (const models::GettableSilence& silence : silences) {
    ids.push_back(*silence.ID);
  }
  EXPECT_THAT(ids, testing::ElementsAre("active shorter", "active longer", "pending earlier", "pending later",
                                        "expired later", "expired earlier"));
}

TEST(Conversions, ShowAnAlertWithItsStatus) {
  types::Alert alert;
  alert.Labels = {{"alertname", "test"}};
  alert.StartsAt = Now;
  alert.EndsAt = Now + 1h;
  alert.UpdatedAt = Now + 1s;
  alert.GeneratorURL = "http://rules/1";
  types::AlertStatus status;
  status.State = types::AlertState::Suppressed;
  status.SilencedBy = {"s"};
  // An empty list in the status is written as [], while the receivers' absent members become null.
  // The members of the inlined alert, generatorURL and labels, follow the outer ones.
  EXPECT_EQ(MUST(json::Marshal(AlertToOpenAPIAlert(alert, status, {"a", "b"}))),
            R"({"annotations":{},"endsAt":"2024-03-05T13:00:00.000Z","fingerprint":"1f56cb8f931d1bd4",)"
            R"("receivers":[{"active":null,"integrations":null,"name":"a"},)"
            R"({"active":null,"integrations":null,"name":"b"}],"startsAt":"2024-03-05T12:00:00.000Z",)"
            R"("status":{"inhibitedBy":[],"silencedBy":["s"],"state":"suppressed"},)"
            R"("updatedAt":"2024-03-05T12:00:01.000Z","generatorURL":"http://rules/1",)"
            R"("labels":{"alertname":"test"}})");
}

}  // namespace
}  // namespace lumeris::alertmanager::v2
