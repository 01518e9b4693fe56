/*
 * Builds small indexes from made-up records, searches them and compares the ids of the hits.
 * Dashboard and Folder make the records, IndexOf turns them into an index, and Found joins the ids
 * in the order of the hits, so the expected texts check the ranking along with the selection.
 * Later tests call FindMatches or DoSearchQuery directly, to see counts, facets, pages and frames.
 * The tests share no state.
 */
#include "pkg/services/searchV2/searchimpl/matching.h"

#include <set>

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/services/searchV2/searchimpl/loader.h"
#include "pkg/services/searchV2/searchimpl/result_frames.h"

namespace lumeris::searchV2 {
namespace {

DashboardRecord Dashboard(const std::string& uid, const std::string& title, const std::string& folder = "general",
                          std::vector<extract::PanelInfo> panels = {}) {
  // The row id follows from the uid alone, so a record made again under its uid counts as the same
  // row. Shifting a 64-bit hash by 2 keeps it below 2^62, so it is not negative.
  return {.ID = static_cast<int64_t>(std::hash<std::string>()(uid) >> 2),
          .UID = uid,
          .FolderUID = folder,
          .Slug = "slug",
          .Info = {.Title = title, .Panels = std::move(panels)}};
}

DashboardRecord Folder(const std::string& uid, const std::string& title) {
  DashboardRecord folder = Dashboard(uid, title);
  folder.IsFolder = true;
  return folder;
}

OrgIndex IndexOf(const std::vector<DashboardRecord>& records) {
  SegmentBuilder builder;
  for (const DashboardRecord& record : records) {
    builder.Add(ToEntity(record));
  }
  return OrgIndex(builder.Finish());
}

/// The ids of what somebody finds who may read all but "secret".
std::string Found(const OrgIndex& index, const DashboardQuery& query) {
  std::vector<std::string> readable = {"general"};
  // Entities marked as removed become readable too, so if one is missing from the result, the
  // search itself has passed over it and not this filter.
  for (const OrgIndex::Part& part : index.Parts()) {
    for (uint32_t entity = 0; entity < part.Segment->EntityCount(); ++entity) {
      readable.emplace_back(part.Segment->UID(entity));
    }
  }
  std::erase(readable, "secret");
  const Matches matches = FindMatches(index, ResourceFilter(readable), query);
  return text::Join(matches.Page, " ", [](const Hit& hit) { return hit.Segment->ID(hit.Entity, hit.Document); });
}

TEST(MatchingTest, FindsPartsOfNamesAndBeginningsOfWords) {
  const OrgIndex index =
      IndexOf({Dashboard("disk", "Disk-IO Latency"), Dashboard("cpu", "CPUUsage 95th"), Dashboard("why", "Why? (a.b)"),
               Dashboard("blank", "  "), Dashboard("ubung", "Übung"), Dashboard("secret", "Disk CPU Why Übung")});
  // Each query stands with the ids it must give, in order. Nothing and a single "*" find all that
  // is readable, sorted by name, whereas "**" is looked for as text.
  const std::pair<std::string, std::string> searches[] = {
      {"SK-I", "disk"},      // Anywhere, in any case.
      {"lat dis", "disk"},   // Words in another order,
      {"Lat io d", "disk"},  // of which each may be cut short,
      {"ency disk", ""},     // but only at its end.
      {"Latency", "disk"},   // Longer words
      {"IO Latencies", ""},  // are only looked for as they stand.
      {"usage cp", "cpu"},   // Words begin with capitals,
      {"th 9", "cpu"},       // and where digits end.
      {"?", "why"},          // Signs are signs.
      {"why?", "why"},
      {"whx?", ""},
      {"??", ""},
      {".", "why"},
      {"a b", "why"},
      {"übu", "ubung"},
      {" dis ", "disk"},
      {"  ", "cpu disk why ubung"},
      {"", "blank cpu disk why ubung"},
      {"*", "blank cpu disk why ubung"},
      {"**", ""},
  };
  for (const auto& [query, uids] : searches) {
    EXPECT_EQ(Found(index, {.Query = query}), uids) << query;
  }
}

TEST(MatchingTest, TakesLettersOfMoreThanOneByteForOne) {
  const OrgIndex index = IndexOf({Dashboard("berlin", "Δίσκοι Berlin"), Dashboard("athens", "Δίσκοι Αθήν")});
  EXPECT_EQ(Found(index, {.Query = "αθή δίσκοι"}), "athens");
  // In letters the word is 6 of 11 for athens and 6 of 13 for berlin. In UTF-8 bytes it would be
  // 12 of 21 and 12 of 19, which would turn the order round.
  EXPECT_EQ(Found(index, {.Query = "δίσκοι"}), "athens berlin");  // Of the shorter name it is the larger part.
}

TEST(MatchingTest, NarrowsSortsAndCounts) {
  const extract::PanelInfo graph{.ID = 1,
                                 .Title = "Load",
                                 .Type = "graph",
                                 .Datasource = {{"p1", "prometheus"}, {"p2", "prometheus"}},
                                 .Transformer = {"merge", "merge"}};
  // Neither this panel nor the row with id 3 is expected in any result; tagged#1 is the only panel
  // found.
  const extract::PanelInfo table{.ID = 10'000, .Title = "Load", .Type = "table"};
  DashboardRecord tagged = Dashboard("tagged", "Load average", "shop", {graph, table, {.ID = 3, .Type = "row"}});
  tagged.Info.Tags = {"eu", "b"};
  tagged.Info.Datasource = graph.Datasource;
  tagged.Created = Time::FromUnix(5);
  DashboardRecord other = Dashboard("other", "Unloaded", "gone");
  other.Info.Tags = {"eu"};
  other.Created = Time::FromUnix(9);
  const OrgIndex index = IndexOf(
      {Folder("", "General"), Folder("shop", "Shop"), tagged, other, Dashboard("secret", "Load", "shop", {graph})});

  // For "load" the shares are 4 of 4 letters in "Load", 4 of 8 in "Unloaded" and 4 of 12 in "Load
  // average". All tags must be there, but one of several kinds is enough. A list of uids also sets
  // the order of the hits. The sum of the two largest paging numbers would not fit into an int64;
  // such a page must just be empty.
  const std::pair<std::string, std::string> searches[] = {
      {R"({"query":"load"})", "tagged#1 other tagged"},  // By the share of the name.
      {R"({"tags":["eu"]})", "tagged other"},
      {R"({"tags":["eu","b","eu"]})", "tagged"},
      {R"({"tags":["eu","x"]})", ""},
      {R"({"kind":["panel"]})", "tagged#1"},
      {R"({"kind":["folder","dashboard"]})", "general tagged shop other"},
      {R"({"kind":["x"]})", ""},
      {R"({"panel_type":"graph"})", "tagged#1"},
      {R"({"ds_uid":"p2"})", "tagged#1 tagged"},
      {R"({"location":"shop"})", "tagged"},
      {R"({"location":"shop/tagged"})", "tagged#1"},
      {R"({"uid":["other","tagged#1","shop","secret","x"]})", "other tagged#1 shop"},
      {R"({"query":"load","from":1,"limit":1})", "other"},
      {R"({"query":"load","from":9223372036854775807,"limit":9223372036854775807})", ""},
      {R"({"sort":"name_sort"})", "general tagged#1 tagged shop other"},
      {R"({"sort":"-name_sort"})", "other shop tagged tagged#1 general"},
      {R"({"sort":"-created_at","kind":["dashboard","panel"]})", "other tagged tagged#1"},
      {R"({"sort":"_id"})", "general other shop tagged tagged#1"},
      {R"({"sort":"-_score","query":"load"})", "tagged#1 other tagged"},
  };
  for (const auto& [query, ids] : searches) {
    EXPECT_EQ(Found(index, MUST(json::Unmarshal<DashboardQuery>(query))), ids) << query;
  }

  // The count is 3 despite the limit: tagged, its panel and other. Facets count documents, not
  // occurrences: tagged and its panel each name prometheus twice, which makes 2. The limit of 1
  // cuts the tag b off.
  const Matches matches =
      FindMatches(index, ResourceFilter({"tagged", "other"}),
                  {.Facet = {{"tag", 1}, {"ds_type"}, {"transformer"}, {"name"}, {"tag"}, {"created_at"}}, .Limit = 1});
  EXPECT_EQ(matches.Count, 3);
  const auto counts = [](const Facet& facet) {
    return facet.Field + text::Join(facet.Values, "", [](const FacetValue& value) {
             return text::Format(" %s:%d", value.Value, value.Count);
           });
  };
  EXPECT_EQ(text::Join(matches.Facets, ", ", counts),
            "tag eu:2, ds_type prometheus:2, transformer merge:1, name, created_at");
  // No filter applies here, so the panel of "secret" counts beside tagged#1. The dashboard tagged
  // has the type too, but is no panel.
  EXPECT_EQ(CountPanels(index, Field::DsType, 50).at(0).Count, 2);
}

TEST(MatchingTest, PagesShowEachHitOnce) {
  std::vector<extract::PanelInfo> panels;  // Copied without a new number or title.
  for (const char* type : {"graph", "stat", "table", "text"}) {
    panels.push_back({.ID = 1, .Title = "Load", .Type = type});
  }
  const OrgIndex index = IndexOf({Dashboard("d", "Load", "general", panels)});
  // The dashboard, which has no panel type, and the four panels make five different entries. All
  // five share one name, so unless ties are broken alike in every search, a hit could come twice
  // and another be missed.
  std::set<std::string_view> types;
  for (int64_t from = 0; from < 5; ++from) {
    const Matches matches = FindMatches(index, ResourceFilter({"d"}), {.Query = "load", .Limit = 1, .From = from});
    const Hit& hit = matches.Page.at(0);
    types.insert(hit.Segment->FirstValue(hit.Document, Field::PanelType));
  }
  EXPECT_EQ(types.size(), 5);
}

TEST(MatchingTest, AnUpdatedIndexIsAsGoodAsANewOne) {
  std::map<std::string, DashboardRecord> records;
  // One uid begins with the other, so comparing only beginnings would remove too much below.
  OrgIndex updated = IndexOf({Folder("a", "Folder"), Folder("ab", "Folder")});
  for (int step = 0; step < 200; ++step) {
    const std::string uid = text::Format("d%d", step * 7 % 40);
    if (step % 5 == 4) {
      updated = updated.WithoutDashboard(uid);
      records.erase(uid);
    } else {
      records[uid] = Dashboard(uid, text::Format("Step %d", step), step % 3 == 0 ? "a" : "ab",
                               {{.ID = step % 4, .Title = "Panel", .Type = "graph"}});
      updated = updated.With(ToEntity(records[uid]));
    }
  }
  // There are at most 34 entities. If each part held at least twice as many as the next, five
  // parts would be the most, as 16+8+4+2+1 is 31 and a sixth would need 63 in all.
  EXPECT_LT(updated.Parts().size(), 8);
  updated = updated.WithoutFolder("a");

  std::vector<DashboardRecord> expected = {Folder("ab", "Folder")};
  for (const auto& [uid, record] : records) {
    if (record.FolderUID != "a") {
      expected.push_back(record);
    }
  }
  // The last 40 steps write 32 dashboards, 11 of them into "a", so 21 remain beside the folder
  // "ab".
  ASSERT_GT(expected.size(), 10);
  const OrgIndex rebuilt = IndexOf(expected);
  for (const DashboardQuery& query : {DashboardQuery{.Limit = 1000}, DashboardQuery{.Query = "p 1", .Limit = 1000},
                                      DashboardQuery{.Sort = "-name_sort", .Limit = 1000}}) {
    EXPECT_EQ(Found(updated, query), Found(rebuilt, query));
  }

  // The row id stays the same, so With must find the former state by it, not by the uid.
  DashboardRecord renamed = expected.back();
  renamed.UID = "renamed";
  EXPECT_EQ(Found(rebuilt.With(ToEntity(renamed)), {.UIDs = {expected.back().UID, "renamed"}}), "renamed");
}

TEST(MatchingTest, FramesTellWhereTheHitsAre) {
  DashboardRecord sales = Dashboard("sales", "Sales", "shop", {{.ID = 7, .Title = "Sales today", .Type = "stat"}});
  sales.Info.Tags = {"eu"};
  const OrgIndex index = IndexOf({Folder("", "General"), Folder("shop", "Shop"), sales});
  // The dashboard and its panel both fit. Falling names put "Sales today" first, and the limit
  // leaves only that on the page.
  const data::Frames frames = DoSearchQuery(
      index, ResourceFilter({"sales"}), {.Query = "sales", .Sort = "-name_sort", .Explain = true, .Limit = 1}, "/sub");
  ASSERT_EQ(frames.size(), 1);
  const json::Value frame = MUST(json::Parse(MUST(frames[0]->MarshalJSON())));
  const json::Value& custom = frame["schema"]["meta"]["custom"];
  EXPECT_EQ(MUST(json::Marshal(custom["locationInfo"])),
            R"({"sales":{"kind":"dashboard","name":"Sales","url":"/d/sales/slug"},)"
            R"("shop":{"kind":"folder","name":"Shop","url":"/dashboards/f/shop/slug"}})");
  EXPECT_EQ(custom["count"], json::Value(2));
  EXPECT_EQ(custom["sortBy"], json::Value("name_sort"));
  const json::Value& values = frame["data"]["values"];
  // The panel does not take over the dashboard's tag: its own cell is null, while having no
  // sources gives an empty list. The text stops before the score, whose digits are not fixed.
  EXPECT_THAT(MUST(json::Marshal(values)),
              testing::StartsWith(R"([["panel"],["sales#7"],["Sales today"],["stat"],)"
                                  R"(["/sub/d/sales/slug?viewPanel=7"],[null],[[]],["shop/sales"],[)"));
  // Columns 8 and 9 are the score and its explanation, whose parts must add up to it.
  double sum = 0;
  for (const json::Value& part : values.At(9).At(0)["children"].Items()) {
    sum += part["value"].AsDouble().value();
  }
  EXPECT_NEAR(sum, values.At(8).At(0).AsDouble().value(), 1e-6);
}

}  // namespace
}  // namespace lumeris::searchV2
