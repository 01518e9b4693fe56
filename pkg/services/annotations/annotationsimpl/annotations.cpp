/*
 * Stores annotations in an SQL database and reads them back. The tags are kept twice, as a list in
 * the annotation's row and as links in annotation_tag, which FindTags counts, so both have to be
 * written in one transaction. A Save outside a transaction is first offered to a batcher that
 * inserts several entries together; otherwise, and for an Update, WriteWithTags opens a
 * transaction and repeats it after a clash over a unique constraint. Times are in milliseconds,
 * and 0 stands for one that wasn't given.
 */
#include "pkg/services/annotations/annotationsimpl/annotations.h"

#include <algorithm>
#include <set>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/annotations/annotationsimpl/search.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/transaction_batcher.h"
#include "pkg/services/tag/tag.h"
#include "pkg/setting/cfg.h"

namespace lumeris::annotations {
namespace {

using db::DBSession;

struct AnnotationTag {
  int64_t AnnotationId = 0;
  int64_t TagId = 0;
};
DESCRIBE(AnnotationTag, FIELD(AnnotationId), FIELD(TagId));

// What TextsAt reads of an annotation. AlertId is 0 where it belongs to no alert.
struct RuleText {
  int64_t AlertId = 0;
  std::string Text;
};
DESCRIBE(RuleText, FIELD(AlertId), FIELD(Text));

struct CountedTag {
  std::string Key;
  std::string Value;
  int64_t Count = 0;
};
DESCRIBE(CountedTag, FIELD(Key), FIELD(Value), FIELD(Count));

/// An annotation that is being stored.
struct Entry {
  // Both references lead to variables of Save, so an entry must not be used once that call has
  // returned.
  const Item& Given;
  const std::vector<tag::Tag>& Tags;
  Item Stored{};
};

// Joins key and value with a colon, as in "env:prod". A tag without a value is its key alone.
std::vector<std::string> TextsOf(const std::vector<tag::Tag>& tags) {
  std::vector<std::string> texts;
  for (const tag::Tag& tag : tags) {
    texts.push_back(tag.Value.empty() ? tag.Key : text::Concat(tag.Key, ":", tag.Value));
  }
  return texts;
}

// Takes a missing end from the start or a missing start from the end, then swaps the two if need
// be: 9 and 0 become 9 and 9, while 9 and 5 become 5 and 9. Fails only if both are 0.
Result<> PutTimesInOrder(Item& item) {
  if (item.Epoch == 0 && item.EpochEnd == 0) {
    return ErrAnnotationTimeRangeMissing;
  }
  item.EpochEnd = item.EpochEnd != 0 ? item.EpochEnd : item.Epoch;
  item.Epoch = item.Epoch != 0 ? item.Epoch : item.EpochEnd;
  if (item.EpochEnd < item.Epoch) {
    std::swap(item.Epoch, item.EpochEnd);
  }
  return {};
}

class AnnotationRepository final : public Repository {
 public:
  AnnotationRepository(db::DB& db, const setting::Cfg& cfg, tag::Service& tags, const tasks::Clock& clock)
      : db(db), cfg(cfg), tags(tags), clock(clock) {}

  Result<Item> Save(const Context& ctx, Item item) override {
    // The list is written anew from the parsed tags, so that it agrees with the links: " a : b "
    // and "a:b" end up as one "a:b".
    const std::vector<tag::Tag> pairs = tag::ParseTagPairs(item.Tags.value_or(std::vector<std::string>()));
    item.Tags = TextsOf(pairs);
    item.Created = item.Updated = clock.Now().UnixMilli();
    // A missing start is the present even if there is an end: with an end of 7, the annotation
    // runs from 7 until now, after the swap.
    item.Epoch = item.Epoch != 0 ? item.Epoch : item.Created;
    TRY(PutTimesInOrder(item));
    // Checked before the batcher sees the entry, so that bad tags fail this call alone and not a
    // transaction shared with others.
    TRY(CheckLength(*item.Tags));
    TRY(CheckPairs(pairs));

    Entry entry{item, pairs};
    // Within a caller's transaction the entry must be written there, to stand or fall with the
    // rest. When the batcher answers false, the entry is written by itself below.
    if (sqlstore::CarriedTransaction(ctx) == nullptr && TRY(saveBatcher.Add(ctx, entry))) {
      return std::move(entry.Stored);
    }
    TRY(WriteWithTags(ctx, [&](const Context& within, DBSession& session) { return Insert(within, session, entry); }));
    return std::move(entry.Stored);
  }

  Result<> Update(const Context& ctx, const Item& item) override {
    const std::vector<tag::Tag> pairs = tag::ParseTagPairs(item.Tags.value_or(std::vector<std::string>()));
    return WriteWithTags(ctx, [&](const Context& within, DBSession& session) -> Result<> {
      // Asking for the organisation as well makes a foreign id look like one that doesn't exist.
      std::optional<Item> row = TRY(session.Get<Item>("id=? AND org_id=?", item.Id, item.OrgId));
      if (!row) {
        return errors::New("annotation not found");
      }
      row->Updated = clock.Now().UnixMilli();
      row->Text = item.Text;
      // The given times are merged with the stored ones before they are put in order: a start of
      // 30 for an annotation from 10 to 20 gives 20 to 30.
      row->Epoch = item.Epoch != 0 ? item.Epoch : row->Epoch;
      row->EpochEnd = item.EpochEnd != 0 ? item.EpochEnd : row->EpochEnd;
      TRY(PutTimesInOrder(*row));
      if (item.Tags) {
        TRY(CheckLength(*item.Tags));
        TRY(CheckPairs(pairs));
        // Stored as given, not tidied: "x" and "x " both stay in the list, though they lead to one
        // link.
        row->Tags = item.Tags;
        // Adds to the columns that the update below writes. Columns not named in either place keep
        // their values.
        session.Cols("tags");
      }
      TRY(session.ID(row->Id).Cols("epoch", "text", "epoch_end", "updated").Update(*row));
      if (!item.Tags) {
        return {};
      }
      // Link only adds, so the old links have to go first, even those of tags that stay.
      TRY(session.Exec("DELETE FROM annotation_tag WHERE annotation_id = ?", row->Id));
      return Link(within, session, row->Id, pairs);
    });
  }

  Result<> Delete(const Context& ctx, const DeleteParams& params) override {
    logger.FromContext(ctx).Info("delete", "orgId", params.OrgId);
    // An id outweighs the dashboard and panel. Without one, a dashboard and panel of 0 choose the
    // annotations that are on neither.
    const auto [condition, values] = params.Id != 0
                                         ? std::pair("id = ? AND org_id = ?", sql::Values{params.Id, params.OrgId})
                                         : std::pair("dashboard_id = ? AND panel_id = ? AND org_id = ?",
                                                     sql::Values{params.DashboardId, params.PanelId, params.OrgId});
    const std::string chosen = text::Concat(" FROM annotation WHERE ", condition);
    return db.WithTransactionalDbSession(ctx, [&, &values = values](DBSession& session) -> Result<> {
      // The links are found through their annotations, so they must go while those are still
      // there.
      TRY(session.Exec("DELETE FROM annotation_tag WHERE annotation_id IN (SELECT id" + chosen + ")", values));
      return session.Exec("DELETE" + chosen, values).Status();
    });
  }

  Result<std::vector<ItemDTO>> Find(const Context& ctx, const ItemQuery& query) override {
    return db.FromReadTransaction(ctx, [&](DBSession& session) -> Result<std::vector<ItemDTO>> {
      const auto statement = TRY(SearchStatement(session, query, cfg.RBACEnabled));
      return session.SQL(statement.Text, statement.Args).Find<ItemDTO>();
    });
  }

  Result<TextsByRule> TextsAt(const Context& ctx, int64_t orgID, int64_t epoch) override {
    // Without `epoch_end`, no index would lead there.
    const auto rows = TRY(db.FromSession(ctx, [&](DBSession& session) {
      return session
          .SQL("SELECT alert_id, text FROM annotation WHERE org_id = ? AND epoch_end = ? AND epoch = ?", orgID, epoch,
               epoch)
          .Find<RuleText>();
    }));
    TextsByRule texts;
    for (const RuleText& row : rows) {
      // Equal texts of a rule collapse into one, but a rule can have several different texts.
      texts.emplace(row.AlertId, row.Text);
    }
    return texts;
  }

  Result<FindTagsResult> FindTags(const Context& ctx, const TagsQuery& query) override {
    const migrator::Dialect& dialect = db.GetDialect();
    const std::string key = "tag." + dialect.Quote("key");
    const std::string value = "tag." + dialect.Quote("value");
    const std::string like = dialect.LikeStr();
    // Counted before the tags are looked up, so that nobody reads what other organisations have.
    const std::string statement = text::Concat(
        "SELECT ", key, ", ", value,
        ", counted.count FROM (SELECT tag_id, count(*) AS count FROM annotation INNER JOIN annotation_tag "
        "ON annotation.id = annotation_tag.annotation_id WHERE annotation.org_id = ? GROUP BY tag_id) "
        "AS counted INNER JOIN tag ON tag.id = counted.tag_id WHERE ",
        key, " ", like, " ? OR ", value, " ", like, " ? ORDER BY ", key, ",", value, LimitOf(dialect, query.Limit));
    // Compared with the key and with the value, each by itself, not with the joined form
    // "env:prod".
    const std::string pattern = dialect.SearchPattern("%" + query.Tag + "%");
    const auto counted = TRY(db.FromSession(ctx, [&](DBSession& session) {
      return session.SQL(statement, query.OrgID, pattern, pattern).Find<CountedTag>();
    }));

    FindTagsResult found;
    for (const CountedTag& tag : counted) {
      found.Tags.push_back({TextsOf({{.Key = tag.Key, .Value = tag.Value}}).front(), tag.Count});
    }
    return found;
  }

 private:
  /// Counts the tags as a list in JSON without escapes.
  Result<> CheckLength(const std::vector<std::string>& texts) const {
    // An empty list is two brackets. Otherwise each text adds its bytes, two quotes and a comma,
    // and the 1 is for the brackets less the comma that the last text lacks: "ab" and "c" make 1 +
    // 5 + 4 = 10.
    int64_t length = texts.empty() ? 2 : 1;
    for (const std::string& written : texts) {
      length += std::ssize(written) + 3;
    }
    if (length > cfg.AnnotationMaximumTagsLength) {
      return ErrAnnotationTagLimit.Errorf(
          "tags length (%d) exceeds the maximum allowed (%d): modify the configuration to increase it", length,
          cfg.AnnotationMaximumTagsLength);
    }
    return {};
  }

  /// SQLite holds longer tags, and may have stored some.
  Result<> CheckPairs(const std::vector<tag::Tag>& pairs) const {
    constexpr size_t MaxCharacters = 100;
    const auto fits = [](const tag::Tag& tag) {
      return text::RuneCount(tag.Key) <= MaxCharacters && text::RuneCount(tag.Value) <= MaxCharacters;
    };
    if (db.GetDialect().DriverName() == migrator::SQLite || std::ranges::all_of(pairs, fits)) {
      return {};
    }
    return ErrAnnotationTagTooLong.Errorf("a tag exceeds %d characters", MaxCharacters);
  }

  /// A transaction that runs again after somebody else has added one of the tags at the same moment.
  Result<> WriteWithTags(const Context& ctx, const std::function<Result<>(const Context&, DBSession&)>& work) {
    constexpr int MaxRetries = 5;
    for (int retry = 0;; ++retry) {
      Result<> done = db.InTransaction(
          ctx, [&](const Context& within) { return work(within, *sqlstore::CarriedTransaction(within)); });
      // Six attempts at most. Within a caller's transaction there is just one, since only whoever
      // began that transaction can begin it anew.
      if (done || retry == MaxRetries || sqlstore::CarriedTransaction(ctx) != nullptr ||
          !db.GetDialect().IsUniqueConstraintViolation(done.Err())) {
        return done;
      }
    }
  }

  Result<> Insert(const Context& ctx, DBSession& session, Entry& entry) {
    // Starts from what was given each time, because a repeated attempt must not carry over the id
    // of a row that was rolled back.
    entry.Stored = entry.Given;
    TRY(session.Insert(entry.Stored));
    return Link(ctx, session, entry.Stored.Id, entry.Tags);
  }

  // The first failure undoes the whole batch. Unlike WriteWithTags, this makes no second attempt.
  Result<> InsertAll(const Context& ctx, const std::vector<Entry*>& entries) {
    return db.InTransaction(ctx, [&](const Context& within) -> Result<> {
      for (Entry* entry : entries) {
        TRY(Insert(within, *sqlstore::CarriedTransaction(within), *entry));
      }
      return {};
    });
  }

  Result<> Link(const Context& ctx, DBSession& session, int64_t annotationID, const std::vector<tag::Tag>& pairs) {
    // Tags that differ only in their letter case are one on MySQL.
    std::set<int64_t> linked;
    std::vector<AnnotationTag> links;
    for (const tag::Tag& tag : TRY(tags.EnsureTagsExist(ctx, pairs))) {
      if (linked.insert(tag.Id).second) {
        links.push_back({annotationID, tag.Id});
      }
    }
    return session.InsertMulti(links).Status();
  }

  // The repository owns none of these four, so they must outlive it. The settings are read during
  // each call, so a change to them takes effect at once.
  db::DB& db;
  const setting::Cfg& cfg;
  tag::Service& tags;
  const tasks::Clock& clock;
  const log::Logger logger = log::New("annotations");
  // Declared last, so that it is destroyed before the members that its function reaches through
  // `this`.
  sqlstore::TransactionBatcher<Entry> saveBatcher{
      [this](const Context& ctx, const std::vector<Entry*>& entries) { return InsertAll(ctx, entries); }};
};

}  // namespace

std::unique_ptr<Repository> ProvideRepository(db::DB& db, const setting::Cfg& cfg, tag::Service& tags,
                                              const tasks::Clock& clock) {
  return std::make_unique<AnnotationRepository>(db, cfg, tags, clock);
}

}  // namespace lumeris::annotations
