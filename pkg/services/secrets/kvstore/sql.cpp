/*
 * Stores secrets as encrypted Base64 text in rows found by organization, namespace and type. A
 * read takes the row from the database first, then its plain value from the decryption cache, or
 * from the secrets service if the cache doesn't know that very row. `Set`, `Del` and `Rename`
 * first go through `Check`, which leaves at most one row at the address, and then work on that
 * row. `SecretLog` logs a failure with the secret's address and hands the error back.
 */
#include "pkg/services/secrets/kvstore/sql.h"

#include <map>
#include <mutex>

#include "base/crypto/encoding.h"
#include "base/tasks/clock.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::secrets::kvstore {
namespace {

// Shared by `Set` and `Decrypt`; with another form, rows already in the table might no longer
// decode.
constexpr crypto::Base64 StoredForm = crypto::Base64::StandardUnpadded;
constexpr std::string_view AtAddress = "org_id = ? AND namespace = ? AND type = ?";

/// The plain values of rows, by their ids.
class DecryptionCache {
 public:
  std::optional<std::string> Find(const Item& row) const {
    const std::lock_guard lock(mutex);
    const auto found = entries.find(row.Id);
    // An entry counts only for the row exactly as it was read: if another writer has changed the
    // text or the time, the value is decrypted anew and `Keep` replaces the entry.
    if (found == entries.end() || found->second.Updated != row.Updated.Unix() || found->second.Stored != row.Value) {
      return std::nullopt;
    }
    return found->second.Plain;
  }

  void Keep(const Item& row, std::string_view plain) {
    const std::lock_guard lock(mutex);
    entries[row.Id] = {row.Updated.Unix(), row.Value, std::string(plain)};
  }

  void Forget(int64_t id) {
    const std::lock_guard lock(mutex);
    entries.erase(id);
  }

 private:
  struct CachedDecrypted {
    int64_t Updated = 0;
    std::string Stored;  ///< `Updated` alone can't tell two writes of one second apart.
    std::string Plain;
  };

  mutable std::mutex mutex;
  std::map<int64_t, CachedDecrypted> entries;
};

/// The log of one operation on one secret.
struct SecretLog {
  // A reference and views, not copies: the log must not outlive the arguments of its operation.
  const log::Logger& Logger;
  int64_t OrgId;
  std::string_view Namespace;
  std::string_view Type;

  void Debug(std::string_view message) const {
    Logger.Debug(message, "orgId", OrgId, "type", Type, "namespace", Namespace);
  }

  /// That a client has left is not worth a line.
  Error Failed(std::string_view message, const Error& error) const {
    if (!error.Is(ErrCanceled)) {
      Logger.Error(message, "orgId", OrgId, "type", Type, "namespace", Namespace, "err", error);
    }
    return error;
  }
};

/// No index keeps two simultaneous first writes from making a row each. The one with the lowest id counts: without an
/// order, PostgreSQL would give first the one that was not updated.
brelko::Session& RowsOf(db::DBSession& session, const SecretLog& secret) {
  return session.Where(AtAddress, secret.OrgId, secret.Namespace, secret.Type).Asc("id");
}

class SecretsKVStoreSQL final : public SecretsKVStore {
 public:
  SecretsKVStoreSQL(db::DB& db, Service& secrets, const tasks::Clock& clock, log::Logger logger)
      : db(db), secrets(secrets), clock(clock), logger(std::move(logger)) {}

  Result<std::optional<std::string>> Get(const Context& ctx, int64_t orgId, std::string_view space,
                                         std::string_view type) override {
    const SecretLog secret{logger, orgId, space, type};
    const auto read = [&](db::DBSession& session) { return RowsOf(session, secret).Get<Item>(); };
    const std::optional<Item> row =
        TRY_OR(db.FromSession(ctx, read), secret.Failed("error getting secret value", error));
    // A missing secret isn't an error: the caller gets an empty optional, whereas a secret whose
    // value is empty gives an optional that holds an empty text.
    std::optional<std::string> value;
    if (row) {
      value = TRY_OR(Decrypt(ctx, *row), secret.Failed("error decrypting secret value", error));
    } else {
      secret.Debug("secret value not found");
    }
    secret.Debug("got secret value");
    return value;
  }

  Result<> Set(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
               std::string_view value) override {
    const SecretLog secret{logger, orgId, space, type};
    // Encrypted before the session is asked for, so a failure here leaves the secret's row
    // untouched.
    const std::string stored = crypto::Base64Encode(
        TRY_OR(secrets.Encrypt(ctx, value, RootScope), secret.Failed("error encrypting secret value", error)),
        StoredForm);
    return db.WithTransactionalDbSession(ctx, [&](db::DBSession& session) -> Result<> {
      std::optional<Item> row = TRY(Check(session, secret));
      const Time now = clock.Now();
      if (!row) {
        Item item{0, orgId, std::string(space), std::string(type), stored, now, now};
        TRY_OR(session.Insert(item), secret.Failed("error inserting secret value", error));
        secret.Debug("secret value inserted");
      } else if (row->Value == stored) {
        secret.Debug("secret value not changed");
      } else {
        row->Value = stored;
        row->Updated = now;
        TRY_OR(session.ID(row->Id).Cols("value", "updated").Update(*row),
               secret.Failed("error updating secret value", error));
        // Kept before the commit. After a rollback the row has its old text again, which differs
        // from `Stored`, so `Find` passes the entry over.
        decrypted.Keep(*row, value);
        secret.Debug("secret value updated");
      }
      return {};
    });
  }

  Result<> Del(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type) override {
    const SecretLog secret{logger, orgId, space, type};
    return db.WithDbSession(ctx, [&](db::DBSession& session) -> Result<> {
      // No row means nothing to do, and success. Surplus rows are gone after `Check`, so deleting
      // the one that is left empties the address.
      if (const std::optional<Item> row = TRY(Check(session, secret))) {
        TRY_OR(Delete(session, row->Id), secret.Failed("error deleting secret value", error));
        secret.Debug("secret value deleted");
      }
      return {};
    });
  }

  Result<std::vector<Key>> Keys(const Context& ctx, int64_t orgId, std::string_view space,
                                std::string_view type) override {
    return db.FromSession(ctx, [&](db::DBSession& session) {
      session.Table(Item::TableName()).Where("namespace = ? AND type = ?", space, type);
      // For `AllOrganizations` the condition on `org_id` is left out, so that keys of every
      // organization match.
      if (orgId != AllOrganizations) {
        session.And("org_id = ?", orgId);
      }
      return session.Find<Key>();
    });
  }

  Result<> Rename(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
                  std::string_view newSpace) override {
    const SecretLog secret{logger, orgId, space, type};
    // One transaction, so that clearing the new address and moving the row there happen together
    // or not at all.
    return db.WithTransactionalDbSession(ctx, [&](db::DBSession& session) -> Result<> {
      if (std::optional<Item> row = TRY(Check(session, secret))) {
        // Set before `Move`, which searches for leftovers at the address that the row now bears.
        // `secret` keeps the old namespace for the log.
        row->Namespace = newSpace;
        row->Updated = clock.Now();
        TRY_OR(Move(session, *row), secret.Failed("error updating secret namespace", error));
        secret.Debug("secret namespace updated");
      }
      return {};
    });
  }

  Result<std::vector<Item>> GetAll(const Context& ctx) override {
    Result<std::vector<Item>> items = db.FromSession(ctx, [](db::DBSession& session) { return session.Find<Item>(); });
    if (!items) {
      logger.Error("error getting all the items", "err", items.Err());
      return items;
    }
    for (Item& item : *items) {
      // One secret that can't be decrypted doesn't spoil the rest: it is logged and stays in the
      // list.
      const Result<std::string> plain = Decrypt(ctx, item);
      if (!plain) {
        std::ignore = SecretLog{logger, item.OrgId, item.Namespace, item.Type}.Failed("error decrypting secret value",
                                                                                      plain.Err());
      }
      // `Undecryptable` tells such an item from a secret whose plain value is empty, since both
      // end with an empty `Value`. The stored text is overwritten last, because `Decrypt` and the
      // cache need it.
      item.Undecryptable = !plain.Ok();
      item.Value = plain.Or("");
    }
    return items;
  }

 private:
  Result<std::string> Decrypt(const Context& ctx, const Item& row) {
    if (std::optional<std::string> known = decrypted.Find(row)) {
      return std::move(*known);
    }
    // Only a successful decryption is kept, so one that failed is tried again at the next read.
    std::string plain = TRY(secrets.Decrypt(ctx, TRY(crypto::Base64Decode(row.Value, StoredForm))));
    decrypted.Keep(row, plain);
    return plain;
  }

  /// The row that a write is about, if there is one. Any others are deleted, lest they come to light in its place.
  Result<std::optional<Item>> Check(db::DBSession& session, const SecretLog& secret) {
    std::vector<Item> rows =
        TRY_OR(RowsOf(session, secret).Find<Item>(), secret.Failed("error checking secret value", error));
    // Deletes from the highest id down, so the row that counts stays first even if a deletion
    // fails midway: of the ids 4, 7 and 9, 9 goes first, then 7, and 4 is returned.
    for (; rows.size() > 1; rows.pop_back()) {
      TRY_OR(Delete(session, rows.back().Id), secret.Failed("error deleting secret value", error));
    }
    return rows.empty() ? std::nullopt : std::optional(std::move(rows.front()));
  }

  Result<> Delete(db::DBSession& session, int64_t id) {
    TRY(session.ID(id).Delete(Item{}));
    // Forgotten once the row's deletion has succeeded. Without this the plain value would stay in
    // memory, as entries don't expire.
    decrypted.Forget(id);
    return {};
  }

  /// Gives a row its new address, from which it first removes what was left there.
  Result<> Move(db::DBSession& session, const Item& row) {
    // MySQL ignores case, so the row may find itself.
    session.Where(AtAddress, row.OrgId, row.Namespace, row.Type).And("id <> ?", row.Id);
    for (const Item& leftOver : TRY(session.Find<Item>())) {
      TRY(Delete(session, leftOver.Id));
    }
    return session.ID(row.Id).Cols("namespace", "updated").Update(row).Status();
  }

  db::DB& db;
  Service& secrets;
  const tasks::Clock& clock;
  const log::Logger logger;
  DecryptionCache decrypted;
};

}  // namespace

// The store keeps references to `db`, `secrets` and `clock`, which must outlive it.
std::unique_ptr<SecretsKVStore> NewSQLSecretsKVStore(db::DB& db, Service& secrets, const tasks::Clock& clock,
                                                     log::Logger logger) {
  return std::make_unique<SecretsKVStoreSQL>(db, secrets, clock, std::move(logger));
}

}  // namespace lumeris::secrets::kvstore
