/*
 * Checks how files are matched with dashboards and how their saves are grouped, with cases written
 * as short texts. Small parsers turn each text into files and dashboards, FindDashboards or
 * PlanSaves runs on them, and in the two tables the result is written back in the same notation,
 * so that a case compares texts. Files and plans hold plain pointers, so dashboards must stay
 * where they are once a file points to them, and both must outlive the results that are read.
 */
#include "pkg/services/provisioning/dashboards/decisions.h"

#include <gmock/gmock.h>

#include <list>

#include "base/text/strings.h"

namespace lumeris::provisioning::dashboards {
namespace {

// "a:u1:A" is the file a with the uid u1, the title "A" and the content "A". The content "A/2" has the same title. Of
// "a" alone nothing is known. "1=a:u1:A" is the dashboard 1, which has that uid and was last saved from such a file.
// "1*=a:u1:Mine" was last saved by a person.

std::string PathOf(const std::string& name) {
  // "/old/a" stays as it is and so lies outside "/d", the directory that the test gives to
  // FindDashboards, while "a" becomes "/d/a". The cases about a moved directory rest on this.
  return name.starts_with('/') ? name : "/d/" + name;
}

// "b:u1:B/2" gives the checksum "B/2" and the title "B", so content can change while the title
// stays. "a::A" has an empty uid, so Split has to keep empty parts. A spec has one part or three,
// for the third is read without a check. The folder stays 0, so titles alone tell identities apart
// here.
DashboardFile ParseFile(const std::string& spec) {
  const std::vector<std::string> parts = text::Split(spec, ":");
  if (parts.size() == 1) {
    // Without a checksum IsReadable() is false, which leaves only the path to match by.
    return {.Path = PathOf(parts[0])};
  }
  return {.Path = PathOf(parts[0]), .CheckSum = parts[2], .UID = parts[1], .Title = text::Split(parts[2], "/")[0]};
}

// What follows "=" is read like a file, so "1=a:u1:A" and the file "a:u1:A" agree in path and
// checksum, and IsSaved() holds once they are matched. For the file "a:u1:A/2" it doesn't, though
// the title is the same.
ProvisionedDashboardData ParseDashboard(const std::string& spec) {
  const std::vector<std::string> parts = text::Split(spec, "=");
  const DashboardFile file = ParseFile(parts[1]);
  ProvisionedDashboardData dashboard;
  // The conversion stops at the first character that is no digit, so "1*" gives 1 as well.
  dashboard.Id = dashboard.DashboardId = std::stoi(parts[0]);
  dashboard.ExternalId = file.Path;
  dashboard.CheckSum = file.CheckSum;
  dashboard.Uid = file.UID;
  dashboard.Title = file.Title;
  dashboard.UpdatedBy = parts[0].ends_with('*') ? 7 : -1;
  return dashboard;
}

// Take the dashboards "1=a:u1:A 2=b:u2:B" and the files "a:u9:X b:u1:A". The file b has to get 1
// by its uid, although its path belongs to 2. No dashboard has u9, so a gets 2, which b has left,
// and nothing is gone: "a=2 b=1".
TEST(DecisionsTest, FindTheDashboardOfEachFile) {
  const struct {
    std::string_view Case;
    std::string_view Dashboards;
    std::string_view Files;
    std::string_view Found;  ///< "a=1": the file a has the dashboard 1. "gone=1": the dashboard 1 has no file.
  } cases[] = {
      {"another title", "1=a:u1:A", "a:u1:B", "a=1"},
      {"a uid that no dashboard has", "1=a:u1:A", "a:u9:A/2", "a=1"},
      {"a new file", "1=a:u1:A", "a:u1:A b:u2:B", "a=1 b="},

      {"files change names", "1=a:u1:A 2=b:u2:B", "a:u2:B b:u1:A", "a=2 b=1"},
      {"and are edited", "1=a:u1:A 2=b:u2:B 3=c:u3:C", "a:u3:X b:u1:Y c:u2:Z", "a=3 b=1 c=2"},
      {"a new file comes before the others", "1=a:u1:A 2=b:u2:B", "a:u9:New b:u1:A c:u2:B", "a= b=1 c=2"},
      {"a file takes over the uid of another one", "1=a:u1:A 2=b:u2:B", "a:u9:X b:u1:A", "a=2 b=1"},
      {"and that one is unchanged, but has no uid", "1=a:u1:A 2=b:u2:B", "a::A b:u1:X", "a=2 b=1"},
      {"two files have one uid", "1=a:u1:A 2=b:u2:B", "a:u1:A b:u1:B/2", "a=1 b=2"},
      {"a copy from a browser has the uid, the original none", "1=a:u1:A", "a::A b:u1:A", "a=1 b="},

      {"files without uids change names", "1=a:u1:A 2=b:u2:B 3=c:u3:C", "a::C b::A c::B", "a=3 b=1 c=2"},
      {"a new copy, and the original is edited", "1=a:u1:A", "a::X b::A", "a=1 b="},
      {"a copy in place of a file, and the original is edited", "1=a:u1:A 2=b:u2:B", "a::A/2 b::A", "a=1 b=2"},

      {"a file that can't be read", "1=a:u1:A", "a b:u1:A", "a=1 b="},
      {"a file is gone", "1=a:u1:A 2=b:u2:B", "b:u2:B c:u1:A", "b=2 c= gone=1"},

      {"the directory has moved", "1=/old/a:u1:A 2=/old/x/a:u2:B", "a:u1:A x/a:u2:B", "a=1 x/a=2"},
      {"and was changed", "1=/old/a:u1:A 2=/old/b:u2:B 3=/old/c:u3:C", "a::X b:u3:C c:u9:New", "a=1 b=3 c= gone=2"},
      {"and a file has another uid, but the same title", "1=/old/a:u1:A 2=/old/b:u2:B", "a:u9:a/2 b:u9:X",
       "a=1 b= gone=2"},
      {"and a file gets its first uid, but a person has renamed the dashboard", "1*=/old/a:u1:Mine", "a:u9:A", "a=1"},
      {"and a file takes the place of one that is gone, which a person has saved", "1*=/old/a:u1:A 2=/old/b:u2:B",
       "a:u2:B", "a= gone=1 gone=2"},
      {"and files change names, one without a uid", "1=/old/a:u1:A 2=/old/b:u2:B", "a::B b:u1:A", "a=2 b=1"},
      {"and a file has the uid of an unchanged one", "1=/old/a:u1:A 2=/old/b:u2:B", "a::A b:u1:X", "a=2 b=1"},
      {"and both", "1=/old/a:u1:A 2=/old/b:u2:B 3=/old/c:u3:C", "a::A b:u3:C/2 c:u1:X", "a=2 b=3 c=1"},
      {"and several old files end alike", "1=/old/x/a:u1:A 2=/old/a:u2:B", "a::A", "a=2 gone=1"},

      {"a file that has replaced a person's dashboard", "1=a:u1:A 2=a:u2:Mine", "a:u1:Mine", "a=2"},
      {"and moves with the directory", "1=/old/a:u1:A 2=/old/a:u2:Mine", "a:u1:Mine", "a=1 gone=2"},
      {"and changes names, too", "1=/old/a:u1:A 2=/old/a:u2:Mine 3=/old/b:u3:B", "a:u3:B b:u1:Mine", "a=3 b=1 gone=2"},
      {"and changes", "1=a:u1:A 2=a:u2:Mine", "a:u1:X", "a=1"},
      {"and changes without a uid", "1=a:u1:A 2=a:u2:Mine", "a::X", "a=2"},
  };
  for (const auto& test : cases) {
    std::vector<ProvisionedDashboardData> dashboards;
    for (const std::string& spec : text::Split(test.Dashboards, " ")) {
      dashboards.push_back(ParseDashboard(spec));
    }
    DashboardFiles files;
    for (const std::string& spec : text::Split(test.Files, " ")) {
      const DashboardFile file = ParseFile(spec);
      files[file.Path] = file;
    }
    // From here on the files point into the vector, so it must not grow any more.
    const std::vector<int64_t> gone = FindDashboards("/d", dashboards, files);
    std::vector<std::string> found;
    // The map is sorted by path, so the expected text lists files in that order, whatever their
    // order in the spec. Lost dashboards follow in the order in which they are returned. The three
    // characters cut off are "/d/", so a file of a case must lie in that directory.
    for (const auto& [path, file] : files) {
      const std::string id = file.Dashboard != nullptr ? std::to_string(file.Dashboard->DashboardId) : "";
      found.push_back(path.substr(3) + "=" + id);
    }
    for (const int64_t id : gone) {
      found.push_back(text::Format("gone=%d", id));
    }
    EXPECT_EQ(text::Join(found, " "), test.Found) << test.Case;
  }
}

// "1/B" is the title "B" in the folder 1, and "B" alone is in the folder 0. The zero is a long
// long because both branches must yield the same pair type.
std::pair<int64_t, std::string> ParseTitle(std::string_view spec) {
  const auto [folder, title, isInFolder] = text::Cut(spec, "/");
  return isInFolder ? std::pair(std::stoll(std::string(folder)), std::string(title))
                    : std::pair(0LL, std::string(spec));
}

TEST(DecisionsTest, PlanHowFilesGetTheirTitles) {
  const struct {
    std::string_view Case;
    /// "a:A>B": the dashboard of the file a has the title "A" and is to get "B". Changed files have a star. A title can
    /// begin with the id of its folder.
    std::string_view Files;
    // In the ring, a waits for b, b for c, and c for a, which gives "c+b+a". The first of them can
    // start only because the walk gives the dashboards of a group temporary titles before it saves
    // them.
    std::string_view Groups;    ///< "b+a c": b and a are saved in one transaction, then c.
    std::string_view Refusals;  ///< "a:b": b keeps the title that a wants.
  } cases[] = {
      {"nothing has changed", "a:A>A b:X>B", "", ""},
      {"the title is free", "a*:A>B b*:>C", "a b", ""},
      {"it keeps its title", "a*:A>a b:B>B", "a", ""},
      {"the title is free in its folder", "a*:A>1/B b:B>B", "a", ""},

      {"a row", "a*:B>C b*:A>B c*:C>D", "c+a+b", ""},
      {"a ring", "a*:A>B b*:B>C c*:C>A", "c+b+a", ""},
      {"a title was given by hand to a file that hasn't changed", "a*:A>B b:B>C", "b+a", ""},
      {"two were exchanged by hand", "a*:B>A b:A>B", "b+a", ""},
      {"a new file wants the title", "a:X>A b*:>X", "a+b", ""},
      {"two files want one title", "a*:A>C b*:B>C c*:C>D", "c+a b", ""},
      {"two files want one title of a ring", "a*:A>B b*:B>C c*:C>B", "c+b a", ""},

      {"another file keeps the title", "a*:A>B b:B>B", "", "a:b"},
      {"another file can't be read", "a*:A>B b:B>?", "", "a:b"},
      {"a row waits for such a file", "a*:A>B b*:B>C c:C>C", "", "a:b b:c"},
  };
  for (const auto& test : cases) {
    // A list, since its elements stay in place as more are added. In a vector, the pointers taken
    // for earlier files could dangle.
    std::list<ProvisionedDashboardData> dashboards;
    DashboardFiles files;
    for (const std::string& spec : text::Split(test.Files, " ")) {
      const auto [name, titles, hasTitles] = text::Cut(spec, ":");
      const auto [present, wanted, isWanted] = text::Cut(titles, ">");
      const std::string path(text::TrimSuffix(name, "*"));
      DashboardFile& file = files[path];
      file = {.Path = path};
      if (wanted != "?") {
        // For "?" the checksum stays empty, so the file is unreadable and nobody knows which title
        // it will want.
        file.CheckSum = "now";
        std::tie(file.FolderID, file.Title) = ParseTitle(wanted);
      }
      if (!present.empty()) {
        ProvisionedDashboardData& dashboard = dashboards.emplace_back();
        dashboard.ExternalId = path;
        // Without a star, name and path are equal and both checksums are "now", so the file counts
        // as saved. With one, "before" differs from "now", and HasChanged() holds. A file without
        // a dashboard has changed in any case if it is readable.
        dashboard.CheckSum = name == path ? "now" : "before";
        std::tie(dashboard.FolderId, dashboard.Title) = ParseTitle(present);
        file.Dashboard = &dashboard;
      }
    }
    const SavePlan plan = PlanSaves(files);
    std::vector<std::string> groups;
    for (const SavePlan::Group& group : plan.Groups) {
      std::vector<std::string> names;
      for (const DashboardFile* file : group) {
        names.push_back(file->Path);
      }
      groups.push_back(text::Join(names, "+"));
    }
    std::vector<std::string> refusals;
    for (const SavePlan::Refusal& refusal : plan.Refusals) {
      refusals.push_back(refusal.File->Path + ":" + refusal.TitleOwner->Path);
    }
    EXPECT_EQ(text::Join(groups, " "), test.Groups) << test.Case;
    EXPECT_EQ(text::Join(refusals, " "), test.Refusals) << test.Case;
  }
}

// Each file wants the title of the next one's dashboard: the first has "0" and wants "1". Only
// "401", wanted by the last, is free, so the row of 401 files has to be saved from its end.
TEST(DecisionsTest, DivideLongRows) {
  constexpr int Count = 2 * SavePlan::LongestRow + 1;
  std::vector<ProvisionedDashboardData> dashboards(Count);
  DashboardFiles files;
  for (int i = 0; i < Count; ++i) {
    dashboards[i].Title = std::to_string(i);
    const std::string path = std::to_string(1000 + i);
    // These dashboards have no path or checksum, so every file counts as changed.
    files[path] = {.Path = path, .CheckSum = "now", .Title = std::to_string(i + 1), .Dashboard = &dashboards[i]};
  }
  std::vector<size_t> sizes;
  int expected = Count;
  for (const SavePlan::Group& group : PlanSaves(files).Groups) {
    sizes.push_back(group.size());
    for (const DashboardFile* file : group) {
      // The number runs on from group to group, so this also checks the order of the groups: 401
      // to 202, 201 to 2, then 1.
      EXPECT_EQ(file->Title, std::to_string(expected--));
    }
  }
  EXPECT_THAT(sizes, testing::ElementsAre(SavePlan::LongestRow, SavePlan::LongestRow, 1));
}

}  // namespace
}  // namespace lumeris::provisioning::dashboards
