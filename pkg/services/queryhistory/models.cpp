#include "pkg/services/queryhistory/models.h"

namespace lumeris::queryhistory {

DESCRIBE(QueryHistory, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(UID, .orm = "uid"),
         FIELD(DatasourceUID, .orm = "datasource_uid"), FIELD(OrgID, .orm = "org_id"), FIELD(CreatedBy),
         FIELD(CreatedAt), FIELD(Comment), FIELD(Queries));

DESCRIBE(QueryHistoryStar, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(QueryUID, .orm = "query_uid"),
         FIELD(UserID, .orm = "user_id"), FIELD(OrgID, .orm = "org_id"));

DESCRIBE(QueryHistoryDTO, FIELD(UID, .json = "uid", .orm = "uid"),
         FIELD(DatasourceUID, .json = "datasourceUid", .orm = "datasource_uid"), FIELD(CreatedBy, .json = "createdBy"),
         FIELD(CreatedAt, .json = "createdAt"), FIELD(Comment, .json = "comment"), FIELD(Queries, .json = "queries"),
         FIELD(Starred, .json = "starred"));

DESCRIBE(QueryHistorySearchResult, FIELD(TotalCount, .json = "totalCount"),
         FIELD(QueryHistory, .json = "queryHistory", .emptyAsNull = true), FIELD(Page, .json = "page"),
         FIELD(PerPage, .json = "perPage"));

DESCRIBE(CreateQueryInQueryHistoryCommand, FIELD(DatasourceUID, .json = "datasourceUid"),
         FIELD(Queries, .json = "queries"));

DESCRIBE(PatchQueryCommentInQueryHistoryCommand, FIELD(Comment, .json = "comment"));

DESCRIBE(QueryToMigrate, FIELD(DatasourceUID, .json = "datasourceUid"), FIELD(Queries, .json = "queries"),
         FIELD(CreatedAt, .json = "createdAt"), FIELD(Comment, .json = "comment"), FIELD(Starred, .json = "starred"));

DESCRIBE(MigrateQueriesToQueryHistoryCommand, FIELD(Queries, .json = "queries"));

}  // namespace lumeris::queryhistory
