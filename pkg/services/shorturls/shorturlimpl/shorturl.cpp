/*
 * Keeps short URLs in one table, each belonging to an organisation. Creating checks the path and
 * stores it under a generated uid, looking up needs that uid and the same organisation, and a
 * visit stamps the row. That stamp is what later saves a row from `DeleteStaleShortURLs`.
 */
#include "pkg/services/shorturls/shorturlimpl/shorturl.h"

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/util/shortid.h"

namespace lumeris::shorturls {
namespace {

using db::DBSession;
using models::ShortUrl;

class ShortURLService final : public Service {
 public:
  ShortURLService(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  Result<ShortUrl> CreateShortURL(const Context& ctx, const user::SignedInUser& user, std::string_view path) override {
    // Trimming comes before the checks, so " /d/abc" is refused as absolute and does not slip past
    // on its leading space.
    path = text::TrimSpace(path);
    if (path.starts_with('/')) {
      return models::ErrShortURLAbsolutePath.Errorf("expected relative path: %s", path);
    }
    // Looks for the three characters anywhere. "d/../../x" is refused, while "d/abc/home?x=..&y=1"
    // passes because no slash follows the dots.
    if (path.contains("../")) {
      return models::ErrShortURLInvalidPath.Errorf("path cannot contain '../': %s", path);
    }
    // `LastSeenAt` stays 0, which marks the row as never visited.
    ShortUrl created{.OrgId = user.OrgID,
                     .Uid = util::GenerateShortUID(),
                     .Path = std::string(path),
                     .CreatedBy = user.UserID,
                     .CreatedAt = clock.Now().Unix()};
    // The insert also writes the new row's id into `created`, so the object must be changeable and
    // is returned only afterwards.
    TRY_OR(db.WithDbSession(ctx, [&](DBSession& session) { return session.Insert(created).Status(); }),
           models::ErrShortURLInternal.Errorf("failed to insert shorturl: %w", error));
    return created;
  }

  Result<ShortUrl> GetShortURLByUID(const Context& ctx, const user::SignedInUser& user, std::string_view uid) override {
    std::optional<ShortUrl> found = TRY(db.FromSession(
        ctx, [&](DBSession& session) { return session.Get<ShortUrl>("org_id=? AND uid=?", user.OrgID, uid); }));
    if (!found) {
      return models::ErrShortURLNotFound.Errorf("short URL not found");
    }
    return std::move(*found);
  }

  Result<> UpdateLastSeenAt(const Context& ctx, const ShortUrl& shortURL) override {
    // Only the field set here is written; the update skips those left at their defaults, so path,
    // uid and creator survive.
    const ShortUrl visited{.LastSeenAt = clock.Now().Unix()};
    return db.WithTransactionalDbSession(
        ctx, [&](DBSession& session) { return session.ID(shortURL.Id).Update(visited).Status(); });
  }

  Result<int64_t> DeleteStaleShortURLs(const Context& ctx, const models::DeleteShortUrlCommand& command) override {
    // The limit is inclusive. With a limit of second 1000, an unvisited row from 1000 goes and one
    // from 1001 stays, as does a visited row of any age.
    constexpr std::string_view DeleteSQL =
        "DELETE FROM short_url WHERE created_at <= ? AND (last_seen_at IS NULL OR last_seen_at = 0)";
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<int64_t> {
      return TRY(session.Exec(DeleteSQL, command.OlderThan.Unix())).RowsAffected;
    });
  }

 private:
  db::DB& db;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock) {
  return std::make_unique<ShortURLService>(db, clock);
}

}  // namespace lumeris::shorturls
