/*
 * Records where a resource was provisioned from, as rows of provenance_type keyed by the
 * resource's ID, its type and the organisation. Setting replaces the row within a transaction, and
 * reading treats a missing row as no provenance. The reading methods share one error text, and
 * both writing methods share one deletion.
 */
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::ngalert::store {
namespace {

using db::DBSession;
using models::Provenance;
using models::Provisionable;

struct ProvenanceRecord {
  int64_t Id = 0;
  int64_t OrgID = 0;
  std::string RecordKey;
  std::string RecordType;
  models::Provenance Provenance;

  static std::string_view TableName() { return "provenance_type"; }
};
DESCRIBE(ProvenanceRecord, FIELD(Id), FIELD(OrgID, .orm = "'org_id'"), FIELD(RecordKey), FIELD(RecordType),
         FIELD(Provenance));

// Succeeds even if no row matches, since the number of deleted rows is dropped. SetProvenance
// relies on this for a resource that has no row yet.
Result<> Delete(DBSession& session, const Provisionable& resource, int64_t orgID) {
  return session
      .Exec("DELETE FROM provenance_type WHERE record_key = ? AND record_type = ? AND org_id = ?", resource.ID,
            resource.Type, orgID)
      .Status();
}

Error QueryFailure(const Error& cause) {
  return errors::Format("failed to query for existing provenance status: %w", cause);
}

}  // namespace

Result<Provenance> DBstore::GetProvenance(const Context& ctx, const Provisionable& resource, int64_t orgID) {
  const auto found =
      TRY_OR(db.FromSession(ctx,
                            [&](DBSession& session) {
                              // Should several rows share the key, the one with the highest id,
                              // inserted last, decides.
                              session.Desc("id");
                              return session.Get<ProvenanceRecord>("record_key = ? AND record_type = ? AND org_id = ?",
                                                                   resource.ID, resource.Type, orgID);
                            }),
             QueryFailure(error));
  // No row is no error: a resource that was never provisioned gets ProvenanceNone.
  return found ? found->Provenance : models::ProvenanceNone;
}

// Returns provenances by resource ID for one type in one organisation. Resources without a row are
// absent from the map, so a caller has to read absence as ProvenanceNone, which GetProvenance does
// by itself.
Result<std::map<std::string, Provenance>> DBstore::GetProvenances(const Context& ctx, int64_t orgID,
                                                                  std::string_view resourceType) {
  const auto records = TRY_OR(db.FromSession(ctx,
                                             [&](DBSession& session) {
                                               session.Where("record_type = ? AND org_id = ?", resourceType, orgID);
                                               return session.Find<ProvenanceRecord>();
                                             }),
                              QueryFailure(error));
  std::map<std::string, Provenance> provenances;
  for (const ProvenanceRecord& record : records) {
    provenances[record.RecordKey] = record.Provenance;
  }
  return provenances;
}

Result<> DBstore::SetProvenance(const Context& ctx, const Provisionable& resource, int64_t orgID,
                                const Provenance& provenance) {
  // Deleting and inserting share a transaction, so a failed insert also brings the old row back.
  // Without the deletion each call would add a further row for the same key.
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    TRY_OR(Delete(session, resource, orgID),
           errors::Format("failed to delete pre-existing provisioning status: %w", error));
    // ProvenanceNone is stored like any other value; removing the row takes DeleteProvenance.
    ProvenanceRecord record{
        .OrgID = orgID, .RecordKey = resource.ID, .RecordType = resource.Type, .Provenance = provenance};
    TRY_OR(session.Insert(record), errors::Format("failed to store provisioning status: %w", error));
    return {};
  });
}

// Deleting what has no row succeeds, so the call can be repeated.
Result<> DBstore::DeleteProvenance(const Context& ctx, const Provisionable& resource, int64_t orgID) {
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) { return Delete(session, resource, orgID); });
}

}  // namespace lumeris::ngalert::store
