/*
 * Tests ReadDashboard from document text to summary, without a database. Most tests share the
 * constant Lookup; SourcesOfPanel puts a single panel into a document with template variables and
 * returns its data sources as text, which the table of cases compares. Other tests cover the
 * marshalled summary, the limit on replaced variables, and what is kept when the document is
 * broken.
 */
#include "pkg/services/searchV2/extract/dashboard.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/testkit/expect.h"

namespace lumeris::extract {
namespace {

// The default is p2, while m1 merely has the name "default". This shows whether the word is looked
// up as a name before it is taken for the default.
const dslookup::DatasourceLookup Lookup({{.UID = "p1", .Type = "prometheus", .Name = "Metrics"},
                                         {.UID = "p2", .Type = "prometheus", .Name = "More metrics", .IsDefault = true},
                                         {.UID = "m1", .Type = "mysql", .Name = "default"}});

std::string Sources(std::vector<dslookup::DataSourceRef> references) {
  // Sorted by uid because the order of the references isn't promised; the parameter is a copy, so
  // the caller's list stays as it was. The text looks like "m1:mysql p1:prometheus".
  std::ranges::sort(references, {}, &dslookup::DataSourceRef::UID);
  std::string text;
  for (const dslookup::DataSourceRef& reference : references) {
    text += (text.empty() ? "" : " ") + reference.UID + ":" + reference.Type;
  }
  return text;
}

std::string SourcesOfPanel(std::string_view panel, const dslookup::DatasourceLookup& lookup = Lookup) {
  // The variables stand after the panels, so a reference to one can't be resolved while its panel
  // is being read. "every" also has its type last, and "host" isn't a data source variable,
  // although its value is the uid of one.
  const std::string document = R"({"panels":[)" + std::string(panel) + R"(],"templating":{"list":[
      {"name":"every","current":{"value":"$__all"},"query":"prometheus","type":"datasource"},
      {"name":"some","type":"datasource","query":"mysql","current":{"value":["default","p1","Metrics","gone"]}},
      {"name":"none","type":"datasource","query":"mysql","current":{"value":"No data sources found"}},
      {"name":"host","type":"query","query":{"a":1},"current":{"value":"p1"}}]}})";
  const ReadDashboardResult read = ReadDashboard(document, lookup);
  EXPECT_OK(read.Outcome);
  // With a single panel, the dashboard's list must equal that of the panel.
  EXPECT_EQ(Sources(read.Info.Datasource), Sources(read.Info.Panels.at(0).Datasource));
  return Sources(read.Info.Panels.at(0).Datasource);
}

TEST(ReadDashboardTest, SummarisesTheDocument) {
  // Mixes in values that must be passed over without a failure: a null description, a numeric
  // "to", a refresh of false and the unknown key "rows". The inner panel 3 must keep "$ds" as
  // written, and the row around it must get no default.
  const ReadDashboardResult read = ReadDashboard(R"({
    "id": 7, "uid": "x", "title": "Disks", "description": null, "tags": ["a", "b"], "timezone": "utc", "version": 3,
    "time": {"from": "now-1h", "to": 5}, "links": [{}, {"a": [1]}], "refresh": false, "editable": false,
    "schemaVersion": "36", "annotations": {"list": [{"a": 1}]}, "rows": [{"panels": [{"id": 9}]}],
    "templating": {"list": [{"name": "host"}], "other": 1},
    "panels": [
      {"id": 1, "title": "T", "description": "D", "type": "graph", "pluginVersion": "1.2", "datasource": "Metrics",
       "transformations": [{"id": "reduce", "options": {}}, {"id": "merge"}]},
      {"id": 2, "type": "row", "collapsed": true, "panels": [{"id": 3, "datasource": {"uid": "$ds"}}, {"id": 4}]}]
  })",
                                                 Lookup);
  EXPECT_OK(read.Outcome);
  EXPECT_EQ(MUST(json::Marshal(read.Info)),
            R"({"id":7,"title":"Disks","tags":["a","b"],"templateVars":["host"],)"
            R"("datasource":[{"uid":"p1","type":"prometheus"}],"panels":[)"
            R"({"id":1,"title":"T","description":"D","type":"graph","pluginVersion":"1.2",)"
            R"("datasource":[{"uid":"p1","type":"prometheus"}],"transformer":["reduce","merge"]},)"
            R"({"id":2,"title":"","type":"row","collapsed":[)"
            R"({"id":3,"title":"","datasource":[{"uid":"$ds"}]},{"id":4,"title":""}]}],)"
            R"("schemaVersion":36,"linkCount":2,"timeFrom":"now-1h","timeTo":"","timezone":"utc","readOnly":true})");
}

TEST(ReadDashboardTest, FindsTheDataSourcesOfPanels) {
  struct Case {
    std::string_view Panel;
    std::string_view Sources;
  };
  // An unknown reference is dropped, so "gone" beside a query on m1 gives only m1. A panel that
  // ends up without a reference gets the default p2, as with "${none}", but a row or a panel with
  // just a marker stays empty.
  const Case cases[] = {
      {R"({"type":"graph"})", "p2:prometheus"},
      {R"({"type":"row"})", ""},
      {R"({"datasource":null})", "p2:prometheus"},
      {R"({"datasource":{"type":"mysql"}})", "p2:prometheus"},
      {R"({"datasource":"gone","targets":[{"datasource":{"uid":"m1"},"refId":"A"}]})", "m1:mysql"},
      {R"({"datasource":"-- Mixed --","targets":[{"datasource":"p1"},{"datasource":{"uid":"m1"}},{"datasource":"p1"}]})",
       "m1:mysql p1:prometheus"},
      {R"({"datasource":{"uid":"-- Dashboard --"}})", ""},
      {R"({"datasource":"-- Lumeris --","targets":{"a":{"datasource":"-- Zephrin --"}}})", "zephrin:datasource"},
      {R"({"datasource":"$every"})", "p1:prometheus p2:prometheus"},
      {R"({"datasource":{"uid":"${some}"}})", "m1:mysql p1:prometheus"},
      {R"({"datasource":"${none}"})", "p2:prometheus"},
      {R"({"datasource":"$host","targets":[{"datasource":"m1"}]})", "m1:mysql"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(SourcesOfPanel(c.Panel), c.Sources) << c.Panel;
  }
  // Without rows the built-in data source is the default, so even an empty panel refers to it.
  EXPECT_EQ(SourcesOfPanel("{}", dslookup::DatasourceLookup({})), "zephrin:datasource");
}

TEST(ReadDashboardTest, LetsNoVariableFillTheMemory) {
  // None of the 1000 rows is a default, so panels that get nothing from the variable fall back to
  // "zephrin".
  std::vector<dslookup::DatasourceQueryResult> rows;
  while (rows.size() < 1000) {
    rows.push_back({.UID = std::to_string(rows.size()), .Type = "mysql"});
  }
  std::string panels = R"({"datasource":"$every"})";
  for (int i = 1; i < 2000; ++i) {
    panels += R"(,{"datasource":"$every"})";
  }
  const ReadDashboardResult read =
      ReadDashboard(R"({"templating":{"list":[{"name":"every","type":"datasource","query":"mysql","current":)"
                    R"({"value":"$__all"}}]},"panels":[)" +
                        panels + "]}",
                    dslookup::DatasourceLookup(rows));
  size_t count = 0;
  for (const PanelInfo& panel : read.Info.Panels) {
    count += panel.Datasource.size();
  }
  // The first 1000 of the 2000 panels take 1000 data sources each and reach the limit of 1,000,000
  // exactly. The other 1000 get one default each, which makes 1,001,000 in all, and 1000 distinct
  // uids plus the default make 1001.
  EXPECT_EQ(read.Info.Datasource.size(), 1001);  // With the default, which stands in for the rest.
  EXPECT_EQ(count, 1'001'000);
}

TEST(ReadDashboardTest, KeepsWhatStoodBeforeAFault) {
  // In turn: a value of the wrong kind, a text that breaks off inside a panel, a number for a
  // boolean, and a bracket that doesn't match. The title and tags come before each fault and must
  // survive it.
  for (const char* fault : {R"("id":"seven"})", R"("panels":[{"id":1},{"id":)", R"("editable":1})", "]"}) {
    const ReadDashboardResult read = ReadDashboard(R"({"title":"Disks","tags":["a"],)" + std::string(fault), Lookup);
    EXPECT_FALSE(read.Outcome.Ok()) << fault;
    EXPECT_EQ(read.Info.Title, "Disks");
    EXPECT_EQ(read.Info.Tags.size(), 1);
    // Matters for "editable":1, which must not count as false.
    EXPECT_FALSE(read.Info.ReadOnly);
  }
  EXPECT_OK(ReadDashboard("{}", Lookup).Outcome);
}

}  // namespace
}  // namespace lumeris::extract
