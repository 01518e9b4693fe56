/*
 * Stores images of alerts under random tokens and lets them expire. The reads treat an expired
 * image like a missing one, so it vanishes for callers on time even if DeleteExpiredImages removes
 * its row much later. Saving inserts or updates depending on the ID.
 */
#include <algorithm>

#include "base/crypto/random.h"
#include "base/tasks/clock.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::ngalert::store {
namespace {

using db::DBSession;
using models::Image;

// Counted from the first save: an image created at 10:00 is found until 10:00 on the next day.
constexpr Duration Lifetime = 24h;

}  // namespace

Result<Image> DBstore::GetImage(const Context& ctx, std::string_view token) {
  std::optional<Image> found = TRY_OR(
      db.FromSession(
          ctx,
          [&](DBSession& session) { return session.Get<Image>("token = ? AND expires_at > ?", token, clock.Now()); }),
      errors::Format("failed to get image: %w", error));
  return found ? Result<Image>(std::move(*found)) : models::ErrImageMissing;
}

Result<FoundImages> DBstore::GetImages(const Context& ctx, const std::vector<std::string>& tokens) {
  FoundImages found;
  // Read once, so that all batches judge expiry by the same moment.
  const Time now = clock.Now();
  TRY(db.WithDbSession(ctx, [&](DBSession& session) {
    // The batches add to this list one after another, so it has to be empty whenever the callback
    // starts.
    found.Images.clear();
    return sqlstore::Batch(tokens, [&](const std::vector<std::string>& batch) {
      return session.In("token", batch).Where("expires_at > ?", now).Find(found.Images);
    });
  }));
  found.Complete = found.Images.size() >= tokens.size();
  if (!found.Complete) {
    // Keeps the order of `tokens`. The list stays empty if everything was found.
    std::ranges::copy_if(tokens, std::back_inserter(found.MissingTokens), [&](const std::string& token) {
      return std::ranges::find(found.Images, token, &Image::Token) == found.Images.end();
    });
  }
  return found;
}

Result<Image> DBstore::SaveImage(const Context& ctx, Image image) {
  return db.FromTransaction(ctx, [&](DBSession& session) -> Result<Image> {
    // The callback works on its own copy. If it were run again, it would still start from the ID
    // the caller passed and not take a rolled back insertion for an existing image.
    Image saved = image;
    if (saved.ID == 0) {
      // Whatever token and times the caller has set are overwritten. An update keeps those that
      // were passed, and so doesn't prolong the image's life by itself.
      saved.Token = crypto::NewUuid();
      saved.CreatedAt = clock.Now().UTC();
      saved.ExpiresAt = saved.CreatedAt + Lifetime;
      TRY_OR(session.Insert(saved), errors::Format("failed to insert image: %w", error));
      return saved;
    }
    // An update that matches no row isn't an error for the database, so a missing image has to be
    // noticed beforehand.
    if (!TRY_OR(session.Where("id = ?", saved.ID).Exist(Image{}),
                errors::Format("failed to check if image exists: %v", error))) {
      return models::ErrImageMissing;
    }
    TRY_OR(session.ID(saved.ID).Update(saved), errors::Format("failed to update image: %v", error));
    return saved;
  });
}

Result<int64_t> DBstore::DeleteExpiredImages(const Context& ctx) {
  return TRY_OR(
      db.FromTransaction(
          ctx,
          [&](DBSession& session) -> Result<int64_t> {
            // The reads ask for a later expiry than now and this for an earlier one, so an image
            // that expires this very moment is no longer found but not deleted yet.
            return TRY(session.Exec("DELETE FROM alert_image WHERE expires_at < ?", clock.Now())).RowsAffected;
          }),
      errors::Format("failed to delete expired images: %w", error));
}

}  // namespace lumeris::ngalert::store
