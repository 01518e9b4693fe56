/*
 * Turns key/value pairs into stored tags within one session: a pair is looked up first and
 * inserted only when no row has it. The caller gets its list back in the same order with the ids
 * filled in.
 */
#include "pkg/services/tag/tagimpl/tag.h"

#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::tag {
namespace {

Result<Tag> FindOrInsert(db::DBSession& session, const Tag& wanted) {
  const migrator::Dialect& dialect = session.GetDialect();
  // The column names go through the dialect's quoting because KEY is a reserved word in MySQL.
  const std::string samePair = text::Format("%s=? AND %s=?", dialect.Quote("key"), dialect.Quote("value"));
  if (auto stored = TRY(session.Get<Tag>(samePair, wanted.Key, wanted.Value))) {
    return std::move(*stored);
  }
  Tag added{.Key = wanted.Key, .Value = wanted.Value};
  TRY(session.Insert(added));
  return added;
}

class TagService final : public Service {
 public:
  explicit TagService(db::DB& db) : db(db) {}

  Result<std::vector<Tag>> EnsureTagsExist(const Context& ctx, std::vector<Tag> tags) override {
    TRY(db.WithDbSession(ctx, [&](db::DBSession& session) -> Result<> {
      for (Tag& tag : tags) {
        // Only the id is taken over, and the one that came in is overwritten unread. A pair
        // repeated in the list finds the row that its first occurrence inserted.
        tag.Id = TRY(FindOrInsert(session, tag)).Id;
      }
      return {};
    }));
    return tags;
  }

 private:
  db::DB& db;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db) {
  return std::make_unique<TagService>(db);
}

}  // namespace lumeris::tag
