/*
 * Takes one repository through saving, finding, deleting and updating. The steps build on each
 * other, so their order matters.
 */
#include "pkg/services/annotations/annotationstest/repository.h"

#include "base/testkit/expect.h"

namespace lumeris::annotationstest {
namespace {

TEST(FakeAnnotationsRepo, KeepsAnnotationsInMemory) {
  FakeAnnotationsRepo repository;
  EXPECT_EQ(MUST(repository.Save({}, {.DashboardId = 3, .PanelId = 4})).Id, 1);
  EXPECT_EQ(MUST(repository.Save({}, {.DashboardId = 5})).Id, 2);
  EXPECT_EQ(MUST(repository.Save({}, {.Id = 9, .Text = "a"})).Id, 9);
  // Each row holds the id asked for, then the id and dashboard expected; 7 was never saved.
  for (const auto& [asked, found, dashboardID] : {std::tuple(2, 2, 5), {7, 1, 0}}) {
    const auto answer = MUST(repository.Find({}, {.AnnotationId = asked}));
    ASSERT_EQ(answer.size(), 1);
    EXPECT_EQ(std::tie(answer[0].Id, answer[0].DashboardId), std::tie(found, dashboardID));
  }

  // Only annotation 1 is on this panel, and the organisation isn't compared, so 2 and 9 remain.
  MUST(repository.Delete({}, {.OrgId = 77, .DashboardId = 3, .PanelId = 4}));
  MUST(repository.Update({}, {.Id = 9, .Text = "b"}));
  EXPECT_EQ(repository.Len(), 2);
  // Still the saved text, as the update has no effect.
  EXPECT_EQ(repository.Items().at(9).Text, "a");
  MUST(repository.Delete({}, {.Id = 9}));
  EXPECT_EQ(repository.Len(), 1);
}

}  // namespace
}  // namespace lumeris::annotationstest
