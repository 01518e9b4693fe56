/*
 * Tests short URLs on the console's own service and clock: what is stored and for whom, which
 * paths are refused, and which rows the clean-up removes. Time moves only when a test advances the
 * clock, so timestamps can be compared exactly.
 */
#include "pkg/server/testkit/console.h"
#include "pkg/services/cleanup/cleanup.h"
#include "pkg/services/shorturls/service.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::shorturls {
namespace {

class ShortURLsTest : public testkit::ConsoleTest {
 protected:
  Service& shortURLs = *console.Services().ShortURLs;
  const user::SignedInUser ann{.UserID = 7, .OrgID = 1};
  // The same user id as `ann`, so that only the organisation can explain a different result.
  const user::SignedInUser outsider{.UserID = 7, .OrgID = 2};
};
ON_ALL_DATABASES(ShortURLsTest);

TEST_P(ShortURLsTest, ArePathsOfAnOrganisation) {
  const models::ShortUrl made = MUST(shortURLs.CreateShortURL(ctx, ann, "\t d/abc/home?x=..&y=1 \n"));
  const models::ShortUrl found = MUST(shortURLs.GetShortURLByUID(ctx, ann, made.Uid));
  EXPECT_EQ(found.Path, "d/abc/home?x=..&y=1");
  EXPECT_EQ(std::tie(found.Id, found.OrgId, found.CreatedBy, found.LastSeenAt), std::tuple(made.Id, 1, 7, 0));
  EXPECT_EQ(found.CreatedAt, console.Clock.Now().Unix());
  EXPECT_FAILS(shortURLs.GetShortURLByUID(ctx, outsider, made.Uid), models::ErrShortURLNotFound);
  // A path of nothing but white space is accepted and stored as empty.
  EXPECT_EQ(MUST(shortURLs.CreateShortURL(ctx, ann, "  ")).Path, "");

  const std::pair<std::string_view, Error> refusals[] = {
      {" /d/abc", models::ErrShortURLAbsolutePath},
      {"//example.org", models::ErrShortURLAbsolutePath},
      {"d/../../x", models::ErrShortURLInvalidPath},
  };
  for (const auto& [path, refusal] : refusals) {
    EXPECT_FAILS(shortURLs.CreateShortURL(ctx, ann, path), refusal);
  }
}

TEST_P(ShortURLsTest, AreForgottenAfterAWeekWithoutAVisit) {
  const models::ShortUrl stale = MUST(shortURLs.CreateShortURL(ctx, ann, "stale"));
  const models::ShortUrl visited = MUST(shortURLs.CreateShortURL(ctx, ann, "visited"));
  console.Clock.Advance(48h);
  const models::ShortUrl recent = MUST(shortURLs.CreateShortURL(ctx, ann, "recent"));
  MUST(shortURLs.UpdateLastSeenAt(ctx, visited));
  // At the clean-up, "stale" and "visited" are 2 + 6 = 8 days old and "recent" is 6. Only "stale"
  // is both over a week old and unvisited.
  console.Clock.Advance(6 * 24h);

  console.Services().CleanUp->Clean(ctx);
  EXPECT_FAILS(shortURLs.GetShortURLByUID(ctx, ann, stale.Uid), models::ErrShortURLNotFound);
  EXPECT_OK(shortURLs.GetShortURLByUID(ctx, ann, recent.Uid));
  const models::ShortUrl kept = MUST(shortURLs.GetShortURLByUID(ctx, ann, visited.Uid));
  // The clock stood still between creating "recent" and the visit, so both have the same second.
  EXPECT_EQ(kept.LastSeenAt, recent.CreatedAt);
  // Noting the visit must not have blanked the other columns.
  EXPECT_EQ(kept.Path, "visited");
}

}  // namespace
}  // namespace lumeris::shorturls
