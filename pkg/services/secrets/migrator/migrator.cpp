/*
 * Rewrites the stored secrets of the listed tables row by row, either under current data keys or,
 * to roll back, directly under the secret key. Rows are listed outside a transaction, then each is
 * locked, compared and rewritten in one of its own, so a failure is reported and the rest goes on.
 * A complete roll-back is followed by deleting the retired keys that no payload names. That needs
 * its order: rotate, rewrite, list the retired keys, then search for those in use.
 */
#include "pkg/services/secrets/migrator/migrator.h"

#include <algorithm>
#include <set>

#include "base/os/error.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/text/utf8.h"
#include "pkg/services/encryption/encryption.h"
#include "pkg/services/kmsproviders/defaultprovider/provider.h"
#include "pkg/services/secrets/migrator/report.h"
#include "pkg/services/secrets/store.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::secrets::migrator {
namespace {

using KeyIDs = std::set<std::string>;

struct Row {
  int64_t ID = 0;
  std::string Stored;
};

/// Those rows of the session's statement that hold something.
Result<std::vector<Row>> ReadRows(brelko::Session& session, const Source& source) {
  // Conditions already set on the session apply to this query, which is how RewriteRow reads and
  // locks a single row with the same function.
  session.Table(source.Table).Select(text::Format("id, %s as secret", source.Column));
  std::vector<Row> rows;
  for (std::vector<std::string>& cells : TRY(session.QuerySliceString())) {
    if (!IsEmpty(source.Form, cells.at(1))) {
      const int64_t id = TRY(text::ParseInt(cells.at(0)));
      rows.push_back({id, std::move(cells.at(1))});
    }
  }
  return rows;
}

Result<> WriteRow(db::DBSession& session, const Source& source, const Row& row, const Time& now) {
  // A raw column must be bound as bytes; the other forms are texts.
  const sql::Value stored = source.Form == Form::Raw ? sql::Value(ToBytes(row.Stored)) : sql::Value(row.Stored);
  if (source.HasUpdatedColumn) {
    const std::string update =
        text::Format("UPDATE %s SET %s = ?, updated = ? WHERE id = ?", source.Table, source.Column);
    return session.Exec(update, stored, now, row.ID).Status();
  }
  const std::string update = text::Format("UPDATE %s SET %s = ? WHERE id = ?", source.Table, source.Column);
  return session.Exec(update, stored, row.ID).Status();
}

/// Adds the data keys that the payloads in `stored` name.
Result<> NoteKeys(Form form, std::string_view stored, KeyIDs& keys) {
  // Borrows the walk that rewriting uses: each payload is handed back unchanged, and the resulting
  // text is dropped.
  const auto note = [&](std::string_view payload, const std::string&) -> Result<std::string> {
    if (Envelope::Marks(payload)) {
      // An envelope that can't be parsed fails the whole search, since the key it needs would
      // otherwise count as unused.
      keys.insert(TRY(Envelope::Parse(payload)).KeyID);
    }
    return std::string(payload);
  };
  return ReplacePayloads(form, stored, note).Status();
}

/// Tells a secret from the random bytes that decryption with a wrong key makes without an error. All secrets are texts,
/// but not all in UTF-8: provisioning files take some from variables and files, which may be in Latin-1.
bool IsText(std::string_view decrypted) {
  // Latin-1 "café" has 3 printable bytes of 4, and 4 * 3 >= 3 * 4 lets it pass. Among random bytes
  // about 95 in 256 are printable, far below three quarters. Texts in other scripts pass as valid
  // UTF-8, and so does an empty one.
  const auto printable = std::ranges::count_if(decrypted, [](char byte) { return byte >= ' ' && byte <= '~'; });
  return text::IsValidUtf8(decrypted) || 4 * static_cast<size_t>(printable) >= 3 * decrypted.size();
}

void WarnThatKeysStay() {
  Logger().Warn("Some errors happened, not cleaning up data keys table...");
}

class SecretsMigrator final : public Migrator {
 public:
  explicit SecretsMigrator(Dependencies dependencies) : services(std::move(dependencies)) {}

  // Returns an error just when the providers can't be loaded; failures in tables and rows are
  // logged and give false.
  Result<bool> ReEncryptSecrets(const Context& ctx) override {
    TRY(services.Secrets.InitProvidersIfNeeded(services.Features, Logger()));
    return RewriteAll(ctx, Direction::ReEncrypt);
  }

  Result<bool> RollBackSecrets(const Context& ctx) override {
    TRY(services.Secrets.InitProvidersIfNeeded(services.Features, Logger()));
    // From here on this server encrypts with none of the keys that are to be deleted.
    if (!services.Secrets.RotateDataKeys(ctx)) {
      return false;
    }
    // After an incomplete roll-back some payloads still need their data keys, so the deletion
    // isn't even tried.
    if (!RewriteAll(ctx, Direction::RollBack)) {
      WarnThatKeysStay();
      return false;
    }
    const Result<bool> allDeleted = DeleteUnusedKeys(ctx);
    if (!allDeleted.Ok()) {
      Logger().Warn("Error while cleaning up data keys table...", "error", allDeleted.Err());
    } else if (!*allDeleted) {
      WarnThatKeysStay();
    }
    // An error in the clean-up and keys left over both give false, although the secrets themselves
    // are rolled back by then.
    return allDeleted.Or(false);
  }

 private:
  bool RewriteAll(const Context& ctx, Direction direction) const {
    bool succeeded = true;
    for (const Source& source : Sources) {
      // Not a short-circuiting and: the sources after a failed one are still rewritten.
      succeeded &= RewriteSource(ctx, source, direction);
      // A context that ends after the last source has succeeded cut nothing short, so it is not
      // reported as a stop.
      if (ctx.IsDone() && !succeeded) {
        Logger().Warn(direction == Direction::ReEncrypt ? "Re-encryption was stopped before its end. Repeat it"
                                                        : "Roll-back was stopped before its end. Repeat it",
                      "reason", ctx.Check().Err());
        return false;
      }
    }
    return succeeded;
  }

  Result<std::vector<Row>> ReadSource(const Context& ctx, const Source& source) const {
    // The session ends with this function, before the transactions for the rows begin.
    db::DBSession session = services.DB.NewSession(ctx);
    return ReadRows(session, source);
  }

  bool RewriteSource(const Context& ctx, const Source& source, Direction direction) const {
    const Report report(source, direction);
    const Result<std::vector<Row>> rows = ReadSource(ctx, source);
    if (!rows) {
      // When the context has ended, the table isn't to blame; RewriteAll logs the stop instead.
      if (!ctx.IsDone()) {
        report.Unreadable();
      }
      return false;
    }
    bool succeeded = true;
    for (const Row& row : *rows) {
      // With a transaction for each row, a failure undoes that row alone, and a stopped run keeps
      // what it has finished.
      const Result<> rewritten = services.DB.InTransaction(
          ctx, [&](const Context& transaction) { return RewriteRow(transaction, source, row, direction); });
      if (!rewritten && ctx.IsDone()) {
        return false;
      }
      if (!rewritten) {
        report.RowFailed(row.ID, rewritten.Err());
        succeeded = false;
      }
    }
    report.Finished(succeeded);
    return succeeded;
  }

  Result<> RewriteRow(const Context& transaction, const Source& source, const Row& row, Direction direction) const {
    db::DBSession& session = *db::CarriedTransaction(transaction);
    const std::vector<Row> current = TRY(ReadRows(session.Where("id = ?", row.ID).ForUpdate(), source));
    // The row was deleted, emptied or changed since it was listed. It is left alone and counts as
    // done, because writing would put an old secret over a newer one.
    if (current.empty() || current.front().Stored != row.Stored) {
      return {};
    }
    const auto rewrite = [&](std::string_view payload, const std::string& key) -> Result<std::string> {
      const std::string plain =
          TRY_OR(services.Secrets.Decrypt(transaction, payload), errors::Of(StepError{Step::Decrypt, error, key}));
      // Decryption without authentication can succeed with a wrong key and give random bytes.
      // Encrypting those again would destroy a secret that the right key could still open.
      if (!IsText(plain)) {
        const Error error =
            errors::New("secret_key is probably not the one that this was stored with, so it stays as it was");
        return errors::Of(StepError{Step::Decrypt, error, key});
      }
      return TRY_OR(Encrypt(transaction, plain, direction), errors::Of(StepError{Step::Encrypt, error, key}));
    };
    std::string rewritten = TRY(ReplacePayloads(source.Form, row.Stored, rewrite));
    // Reached when all payloads of the row have been rewritten, so a row that holds several is
    // changed as a whole or not at all.
    return WriteRow(session, source, {row.ID, std::move(rewritten)}, services.Clock.Now());
  }

  Result<std::string> Encrypt(const Context& transaction, std::string_view plain, Direction direction) const {
    // A roll-back goes past the secrets service, which may still make envelopes, and encrypts with
    // the secret key outright.
    return direction == Direction::ReEncrypt
               ? services.Secrets.Encrypt(transaction, plain, RootScope)
               : services.Encryption.Encrypt(transaction, plain, defaultprovider::SecretKey(services.Settings));
  }

  /// Deletes the retired keys that no payload names, and returns whether that was all of them.
  Result<bool> DeleteUnusedKeys(const Context& ctx) const {
    db::DBSession session = services.DB.NewSession(ctx);
    // Before the search for payloads: a key that is retired during it may be used where it has already looked.
    const std::vector<DataKey> retired =
        TRY(session.Where("active = ?", session.GetDialect().BooleanStr(false)).Find<DataKey>());
    if (retired.empty()) {
      return true;
    }
    const std::optional<KeyIDs> inUse = KeysInUse(ctx);
    // If a place could not be searched, its keys are unknown, so nothing is deleted.
    if (!inUse) {
      return false;
    }
    std::vector<std::string> unused;
    for (const DataKey& key : retired) {
      if (!inUse->contains(key.Id)) {
        unused.push_back(key.Id);
      }
    }
    if (!unused.empty()) {
      // The name column holds what DataKey calls Id.
      TRY(session.In("name", unused).Delete(DataKey{}));
    }
    // Tells whether retired keys remain: with three retired and one still in use, two are deleted
    // and the result is false.
    return unused.size() == retired.size();
  }

  /// Nothing, after a warning, when some place can't be read.
  std::optional<KeyIDs> KeysInUse(const Context& ctx) const {
    std::optional<KeyIDs> keys = KeysOfWriteConfigs();
    if (!keys) {
      return std::nullopt;
    }
    for (const Source& source : Sources) {
      if (const Result<> noted = NoteKeysOfSource(ctx, source, *keys); !noted) {
        Logger().Warn("Could not tell which data keys are in use", "table", source.Table, "error", noted.Err());
        return std::nullopt;
      }
    }
    return keys;
  }

  Result<> NoteKeysOfSource(const Context& ctx, const Source& source, KeyIDs& keys) const {
    for (const Row& row : TRY(ReadSource(ctx, source))) {
      TRY(NoteKeys(source.Form, row.Stored, keys));
    }
    return {};
  }

  std::optional<KeyIDs> KeysOfWriteConfigs() const {
    const std::string file = path::Join(services.DataPath, "pipeline", "write-configs.json");
    KeyIDs keys;
    const Result<std::string> content = os::ReadFile(file);
    // Without this file there are no payloads in it, so its absence is an empty answer and not a
    // failure.
    if (content.Is(os::ErrNotExist)) {
      return keys;
    }
    // A file that can't be read and one whose payloads can't be parsed end alike, with a warning
    // and no answer, which keeps the keys.
    if (const Result<> noted = content ? NoteKeys(Form::WriteConfigs, *content, keys) : content.Status(); !noted) {
      Logger().Warn("Could not tell which data keys are in use", "file", file, "error", noted.Err());
      return std::nullopt;
    }
    if (!keys.empty()) {
      Logger().Warn("The secrets in this file are not rolled back, so their data keys stay", "file", file);
    }
    return keys;
  }

  const Dependencies services;
};

}  // namespace

std::unique_ptr<Migrator> ProvideSecretsMigrator(Dependencies dependencies) {
  return std::make_unique<SecretsMigrator>(std::move(dependencies));
}

}  // namespace lumeris::secrets::migrator
