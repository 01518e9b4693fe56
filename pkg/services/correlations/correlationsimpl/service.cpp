/*
 * Reads and changes the links between data sources on behalf of an organisation. The rows carry no
 * organisation, so a call that names a source together with an organisation first looks the source
 * up there, and reads also join both ends with that organisation's data sources. Changes to a
 * single row address it by uid and source uid. When a data source is deleted, an event from the
 * bus removes the rows that no organisation can use any more.
 */
#include "pkg/services/correlations/correlationsimpl/service.h"

#include "base/text/strings.h"
#include "pkg/bus/bus.h"
#include "pkg/events/events.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/util/shortid.h"

namespace lumeris::correlations {
namespace {

using datasources::DataSource;
using db::DBSession;

// Finds a row in whatever organisation, so callers check the source in theirs first.
constexpr std::string_view ByAddress = "uid = ? AND source_uid = ?";

/// The correlations both of whose data sources an organisation has, with its id as the first two arguments.
constexpr std::string_view VisibleSQL =
    "SELECT correlation.* FROM correlation"
    " INNER JOIN data_source AS dss ON correlation.source_uid = dss.uid AND dss.org_id = ?"
    " INNER JOIN data_source AS dst ON correlation.target_uid = dst.uid AND dst.org_id = ?";

/// Spares those whose data sources still exist together in some organisation.
constexpr std::string_view DeleteOrphansSQL =
    "DELETE FROM correlation WHERE (source_uid = ? OR target_uid = ?) AND NOT EXISTS"
    " (SELECT 1 FROM data_source AS dss INNER JOIN data_source AS dst ON dst.org_id = dss.org_id"
    " WHERE dss.uid = correlation.source_uid AND dst.uid = correlation.target_uid)";

/// Returns `missing` for a data source that isn't there, and any other failure as it is.
Error OrMissing(const Error& failure, const Error& missing) {
  // Only these two kinds are translated, so that a failing database isn't reported as a missing
  // data source.
  return failure.Is(datasources::DataSourceNotFoundError) || failure.Is(datasources::DataSourceIdentifierMissingError)
             ? missing
             : failure;
}

class CorrelationsService final : public Service {
 public:
  CorrelationsService(db::DB& db, datasources::DataSourceService& dataSources) : db(db), dataSources(dataSources) {}

  Result<Correlation> CreateCorrelation(const Context& ctx, const CreateCorrelationCommand& command) override {
    // Made outside the transaction, so a repeated run of the body inserts the same uid that is
    // returned at the end.
    Correlation created{.UID = util::GenerateShortUID(),
                        .SourceUID = command.SourceUID,
                        .TargetUID = command.TargetUID,
                        .Label = command.Label,
                        .Description = command.Description};
    // The look-ups and the insert get `transaction`, not `ctx`, to run as one unit. The source is
    // checked first, so when both ends are missing the caller hears about the source.
    TRY(db.InTransaction(ctx, [&](const Context& transaction) -> Result<> {
      const DataSource source = TRY(SourceOf(transaction, command.SourceUID, command.OrgId));
      // `WritableSource` would refuse without regard to `SkipReadOnlyCheck`, hence the check by
      // hand.
      if (source.ReadOnly && !command.SkipReadOnlyCheck) {
        return ErrSourceDataSourceReadOnly;
      }
      // The target only has to exist; it may be read only.
      TRY_OR(dataSources.GetDataSource(transaction, {.Uid = command.TargetUID, .OrgId = command.OrgId}),
             OrMissing(error, ErrTargetDataSourceDoesNotExists));
      return db.WithDbSession(transaction, [&](DBSession& session) { return session.Insert(created).Status(); });
    }));
    return created;
  }

  Result<Correlation> UpdateCorrelation(const Context& ctx, const UpdateCorrelationCommand& command) override {
    std::optional<Correlation> updated;
    TRY(db.InTransaction(ctx, [&](const Context& transaction) -> Result<> {
      // Comes before the check for an empty command, so a missing or read-only source is reported
      // even if there is nothing to change.
      TRY(WritableSource(transaction, command.SourceUID, command.OrgId));
      std::vector<std::string> columns;
      // Presence decides, not content. A label of "" with no description gives the columns
      // {"label"}: the label is emptied and the description stays.
      if (command.Label) {
        columns.emplace_back("label");
      }
      if (command.Description) {
        columns.emplace_back("description");
      }
      if (columns.empty()) {
        return ErrUpdateCorrelationEmptyParams;
      }
      // The "" for an absent field is a mere filler, which isn't written because its column isn't
      // listed.
      const Correlation changes{.Label = command.Label.value_or(""), .Description = command.Description.value_or("")};
      return db.WithDbSession(transaction, [&](DBSession& session) -> Result<> {
        TRY(session.Where(ByAddress, command.UID, command.SourceUID).Cols(columns).Update(changes));
        // MySQL counts only rows that really change, so that number doesn't tell whether there is one.
        updated = TRY(session.Get<Correlation>(ByAddress, command.UID, command.SourceUID));
        return {};
      });
    }));
    // Still empty if no row has this uid and source, which becomes `ErrCorrelationNotFound`.
    return Found(std::move(updated));
  }

  Result<> DeleteCorrelation(const Context& ctx, const DeleteCorrelationCommand& command) override {
    TRY(WritableSource(ctx, command.SourceUID, command.OrgId));
    const int64_t deleted = TRY(db.FromSession(ctx, [&](DBSession& session) {
      return session.Where(ByAddress, command.UID, command.SourceUID).Delete(Correlation{});
    }));
    // Here the count can be relied on, since a deleted row counts whatever it contained.
    return deleted > 0 ? Result<>() : ErrCorrelationNotFound;
  }

  Result<Correlation> GetCorrelation(const Context& ctx, const GetCorrelationQuery& query) override {
    // Tells a missing source from a missing correlation; the query alone would find nothing in
    // either case.
    TRY(SourceOf(ctx, query.SourceUID, query.OrgId));
    std::vector<Correlation> found = TRY(Visible(
        ctx, query.OrgId, " WHERE correlation.uid = ? AND correlation.source_uid = ?", query.UID, query.SourceUID));
    // An empty result must become nullopt before the first element is touched.
    return Found(found.empty() ? std::nullopt : std::optional(std::move(found[0])));
  }

  Result<std::vector<Correlation>> GetCorrelationsBySourceUID(const Context& ctx,
                                                              const GetCorrelationsBySourceUIDQuery& query) override {
    TRY(SourceOf(ctx, query.SourceUID, query.OrgId));
    return Visible(ctx, query.OrgId, " WHERE correlation.source_uid = ?", query.SourceUID);
  }

  Result<std::vector<Correlation>> GetCorrelations(const Context& ctx, const GetCorrelationsQuery& query) override {
    // No source is named, so there is none to check: an organisation without data sources gets an
    // empty list.
    return Visible(ctx, query.OrgId, "");
  }

  Result<> DeleteCorrelationsBySourceUID(const Context& ctx,
                                         const DeleteCorrelationsBySourceUIDCommand& command) override {
    return Execute(ctx, "DELETE FROM correlation WHERE source_uid = ?", command.SourceUID);
  }

  Result<> DeleteCorrelationsByTargetUID(const Context& ctx,
                                         const DeleteCorrelationsByTargetUIDCommand& command) override {
    return Execute(ctx, "DELETE FROM correlation WHERE target_uid = ?", command.TargetUID);
  }

  // Needs the data source to be gone from its table already, or the sub-query would still find it
  // and spare the rows. Say "a" is deleted in organisation 1 and a row links "a" to "b": it stays
  // if organisation 2 has both, and goes if that has only "a". The uid is passed twice, as source
  // and as target.
  Result<> HandleDatasourceDeletion(const Context& ctx, const events::DataSourceDeleted& event) const {
    // The data source is gone, so nobody would come back for what a caller who hangs up left undone.
    return Execute(ctx.Detached(), DeleteOrphansSQL, event.UID, event.UID);
  }

 private:
  Result<DataSource> SourceOf(const Context& ctx, const std::string& uid, int64_t orgID) const {
    return TRY_OR(dataSources.GetDataSource(ctx, {.Uid = uid, .OrgId = orgID}),
                  OrMissing(error, ErrSourceDataSourceDoesNotExists));
  }

  Result<> WritableSource(const Context& ctx, const std::string& uid, int64_t orgID) const {
    // TRY hands on a failed look-up first, so "read only" is said just of a source that exists.
    return TRY(SourceOf(ctx, uid, orgID)).ReadOnly ? ErrSourceDataSourceReadOnly : Result<>();
  }

  static Result<Correlation> Found(std::optional<Correlation> correlation) {
    if (!correlation) {
      return ErrCorrelationNotFound;
    }
    return std::move(*correlation);
  }

  // `condition` is glued to the end of the SELECT, so it must be empty or begin with a space. Its
  // arguments follow the two organisation ids, in the order of the question marks. It has to write
  // `correlation.uid` in full, because the joined tables have a uid too.
  Result<std::vector<Correlation>> Visible(const Context& ctx, int64_t orgID, std::string_view condition,
                                           const auto&... args) const {
    return db.FromSession(ctx, [&](DBSession& session) {
      return session.SQL(text::Concat(VisibleSQL, condition), orgID, orgID, args...).template Find<Correlation>();
    });
  }

  /// In a transaction, because that is repeated after a deadlock. Servers that provision at the same time cause some.
  Result<> Execute(const Context& ctx, std::string_view statement, const auto&... args) const {
    // The number of rows is dropped: deleting none is a success.
    return db.WithTransactionalDbSession(ctx,
                                         [&](DBSession& session) { return session.Exec(statement, args...).Status(); });
  }

  // Both are borrowed and must outlive the service.
  db::DB& db;
  datasources::DataSourceService& dataSources;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, datasources::DataSourceService& dataSources, bus::Bus& bus) {
  auto service = std::make_unique<CorrelationsService>(db, dataSources);
  // The bus gets a plain pointer and no share in the ownership, so the returned service has to
  // live for as long as such events can arrive.
  bus.AddEventListener<events::DataSourceDeleted>(
      std::bind_front(&CorrelationsService::HandleDatasourceDeletion, service.get()));
  return service;
}

}  // namespace lumeris::correlations
