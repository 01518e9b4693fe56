/*
 * Reads elements and turns the rows into DTOs. Apart from the count of a search, the queries start
 * from one SELECT that joins the folder and both users, and add their own conditions to it.
 * Lookups by uid or name and the page of a search are limited to what the user may see;
 * GetLibraryElement and GetElementsForDashboard aren't, so their callers have to see to
 * permissions. A search reads its page and its total in one read transaction.
 */
#include <algorithm>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/api/dtos/gravatar.h"
#include "pkg/services/libraryelements/libraryelementsimpl/element_service.h"
#include "pkg/services/sqlstore/paging.h"
#include "pkg/services/sqlstore/sql_builder.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::libraryelements {
namespace {

using sqlstore::SQLBuilder;

// Used when a search asks for a page size of zero or less.
constexpr int64_t DefaultPerPage = 100;

/// An element with its folder, the users behind it and the number of its dashboards. Takes the quoted name "user"
/// twice.
constexpr std::string_view SelectElements =
    "SELECT le.id, le.org_id, le.folder_id, le.uid, le.name, le.kind, le.type, le.description, le.model, le.version,"
    " le.created, le.created_by, le.updated, le.updated_by,"
    " u1.login AS created_by_name, u1.email AS created_by_email,"
    " u2.login AS updated_by_name, u2.email AS updated_by_email,"
    " coalesce(dashboard.title, 'General') AS folder_name, coalesce(dashboard.uid, '') AS folder_uid,"
    " (SELECT COUNT(*) FROM library_element_connection AS uses WHERE uses.element_id = le.id AND uses.kind = 1)"
    " AS connected_dashboards"
    " FROM library_element AS le"
    " LEFT JOIN %s AS u1 ON le.created_by = u1.id"
    " LEFT JOIN %s AS u2 ON le.updated_by = u2.id"
    " LEFT JOIN dashboard AS dashboard ON dashboard.id = le.folder_id";

// USER is a reserved word in PostgreSQL, so the table name has to be quoted in the way of the
// dialect.
std::string Selection(const migrator::Dialect& dialect) {
  const std::string users = dialect.Quote("user");
  return text::Format(SelectElements, users, users);
}

/// What lies in the General folder, or in one that exists and that the user may view.
void WriteVisibleTo(const user::SignedInUser& user, SQLBuilder& statement) {
  // Needs a statement that already has a WHERE clause and joins the folder as "dashboard". An
  // element whose folder id is neither 0 nor that of an existing row is hidden, even from admins.
  statement.Write(" AND (le.folder_id = 0 OR (dashboard.id IS NOT NULL");
  // Written inside the inner bracket, so that the filter narrows only the branch with folders and
  // everything in the General folder stays visible.
  if (user.OrgRole != roletype::RoleAdmin) {
    statement.WriteDashboardPermissionFilter(user, models::PermissionType::View);
  }
  statement.Write("))");
}

// An empty list means no filter and writes nothing, as "IN ()" isn't valid SQL in common
// databases. The column becomes part of the text itself, so it has to be a name from the code; the
// values go in as arguments.
template <class Value>
void WriteOneOf(std::string_view column, const std::vector<Value>& values, SQLBuilder& statement) {
  if (!values.empty()) {
    statement.Write(text::Format(" AND %s IN (%s)", column, brelko::builder::Placeholders(values.size())), values);
  }
}

// A blank filter gives no ids and so doesn't filter. "3,8" gives 3 and 8, and "0" asks for the
// General folder. One item that isn't a number makes the whole filter an error.
Result<std::vector<int64_t>> ParseFolderFilter(std::string_view folderFilter) {
  std::vector<int64_t> ids;
  if (!text::TrimSpace(folderFilter).empty()) {
    for (const std::string_view id : text::SplitViews(folderFilter, ",")) {
      ids.push_back(TRY(text::ParseInt(id)));
    }
  }
  return ids;
}

/// The elements that a search asks for, whether or not the user may see them.
void WriteMatching(const user::SignedInUser& user, const LibraryElementSearchQuery& query,
                   const std::vector<int64_t>& folderIDs, const migrator::Dialect& dialect, SQLBuilder& statement) {
  // Opens the WHERE clause, so that everything later can start with AND. The conditions here use
  // only columns of "le", because the count has no joins.
  statement.Write(" WHERE le.org_id = ?", user.OrgID);
  // Any other kind, 0 included, finds elements of both kinds.
  if (query.Kind == PanelElement || query.Kind == VariableElement) {
    statement.Write(" AND le.kind = ?", query.Kind);
  }
  // Trimming only decides whether there is a search; the pattern is built from the string with its
  // blanks. One pattern serves both the name and the description.
  if (!text::TrimSpace(query.SearchString).empty()) {
    const std::string like = dialect.LikeStr();
    const std::string pattern = dialect.SearchPattern("%" + query.SearchString + "%");
    statement.Write(text::Format(" AND (le.name %s ? OR le.description %s ?)", like, like), pattern, pattern);
  }
  if (!text::TrimSpace(query.ExcludeUID).empty()) {
    statement.Write(" AND le.uid <> ?", query.ExcludeUID);
  }
  if (const std::string_view types = text::TrimSpace(query.TypeFilter); !types.empty()) {
    WriteOneOf("le.type", text::Split(types, ","), statement);
  }
  WriteOneOf("le.folder_id", folderIDs, statement);
}

}  // namespace

// Looks at neither permissions nor the state of the folder. An element whose folder is gone is
// found too, with "General" as folder name and an empty folder uid from the coalesce.
Result<LibraryElementWithMeta> GetLibraryElement(DBSession& session, std::string_view uid, int64_t orgID) {
  LibraryElementWithMeta element;
  const std::string select = Selection(session.GetDialect()) + " WHERE le.uid = ? AND le.org_id = ?";
  // Get reports whether there was a row; TRY passes on a failure of the query itself.
  if (!TRY(session.SQL(select, uid, orgID).Get(element))) {
    return ErrElementNotFound;
  }
  return element;
}

// Taking the front is possible because GetLibraryElements returns an error rather than an empty
// list.
Result<LibraryElementDTO> LibraryElementService::GetElement(const Context& ctx, const user::SignedInUser& user,
                                                            std::string_view uid) {
  return TRY(GetLibraryElements(ctx, user, " AND le.uid = ?", uid)).front();
}

// Matches the whole name, and can give several elements, since different folders may use the same
// name.
Result<std::vector<LibraryElementDTO>> LibraryElementService::GetLibraryElementsByName(const Context& ctx,
                                                                                       const user::SignedInUser& user,
                                                                                       std::string_view name) {
  return GetLibraryElements(ctx, user, " AND le.name = ?", name);
}

Result<std::vector<LibraryElementDTO>> LibraryElementService::GetLibraryElements(const Context& ctx,
                                                                                 const user::SignedInUser& user,
                                                                                 std::string_view condition,
                                                                                 std::string_view value) const {
  const migrator::Dialect& dialect = services.DB.GetDialect();
  SQLBuilder statement(services.Cfg, dialect);
  statement.Write(Selection(dialect));
  statement.Write(" WHERE le.org_id = ?", user.OrgID);
  // The condition follows the WHERE clause, so it has to begin with " AND " and hold one
  // placeholder for the value.
  statement.Write(condition, value);
  WriteVisibleTo(user, statement);
  statement.Write(" ORDER BY le.id");
  const auto rows = TRY(services.DB.FromSession(ctx, [&](DBSession& session) {
    return session.SQL(statement.Text(), statement.Args()).Find<LibraryElementWithMeta>();
  }));
  // An element that the user may not see gives the same error as one that doesn't exist.
  if (rows.empty()) {
    return ErrElementNotFound;
  }
  std::vector<LibraryElementDTO> elements;
  for (const LibraryElementWithMeta& row : rows) {
    elements.push_back(DTOOf(row));
  }
  return elements;
}

Result<LibraryElementSearchResult> LibraryElementService::GetAllLibraryElements(
    const Context& ctx, const user::SignedInUser& user, const LibraryElementSearchQuery& query) {
  // Parsed first, so that a malformed filter returns its error before any query runs.
  const std::vector<int64_t> folderIDs = TRY(ParseFolderFilter(query.FolderFilter));
  // The result carries the numbers in effect, not those asked for: page 0 with size 0 comes back
  // as page 1 with size 100.
  LibraryElementSearchResult found{.Page = std::max<int64_t>(query.Page, 1),
                                   .PerPage = query.PerPage > 0 ? query.PerPage : DefaultPerPage};

  const migrator::Dialect& dialect = services.DB.GetDialect();
  SQLBuilder page(services.Cfg, dialect);
  page.Write(Selection(dialect));
  WriteMatching(user, query, folderIDs, dialect, page);
  WriteVisibleTo(user, page);
  // Folders may have elements of the same name.
  page.Write(text::Format(" ORDER BY le.name %s, le.id", query.SortDirection == "alpha-desc" ? "DESC" : "ASC"));
  page.Write(dialect.LimitOffset(found.PerPage, sqlstore::PageOffset(found.PerPage, found.Page)));

  // Left without WriteVisibleTo, so the total can exceed what the pages show: if 30 elements match
  // and the user may see 12, it is 30.
  SQLBuilder count(services.Cfg, dialect);
  count.Write("SELECT COUNT(*) FROM library_element AS le");
  WriteMatching(user, query, folderIDs, dialect, count);

  // One transaction for both reads, so that the total belongs to the same state as the page.
  return services.DB.FromReadTransaction(ctx, [&](DBSession& session) -> Result<LibraryElementSearchResult> {
    // The result lives outside the callback; without this, a second run would append to the
    // elements of the first.
    found.Elements.clear();
    for (const auto& row : TRY(session.SQL(page.Text(), page.Args()).Find<LibraryElementWithMeta>())) {
      found.Elements.push_back(DTOOf(row));
    }
    // COUNT without grouping gives a row even when nothing matches, so whether Get found one needs
    // no check.
    TRY(session.SQL(count.Text(), count.Args()).Get(found.TotalCount));
    return found;
  });
}

// Asks for no permission. A dashboard without elements gives an empty map, not ErrElementNotFound.
Result<std::map<std::string, LibraryElementDTO>> LibraryElementService::GetElementsForDashboard(const Context& ctx,
                                                                                                int64_t dashboardID) {
  const std::string select = Selection(services.DB.GetDialect()) +
                             " INNER JOIN library_element_connection AS lce"
                             " ON lce.element_id = le.id AND lce.kind = 1 AND lce.connection_id = ?";
  const auto rows = TRY(services.DB.FromSession(
      ctx, [&](DBSession& session) { return session.SQL(select, dashboardID).Find<LibraryElementWithMeta>(); }));
  std::map<std::string, LibraryElementDTO> elements;
  for (const LibraryElementWithMeta& row : rows) {
    // Keyed by uid; if an element is connected twice, the first row stays and the second is
    // ignored.
    elements.emplace(row.UID, DTOOf(row));
  }
  return elements;
}

// The folder uid goes out twice, on the element and in its meta. The model is passed on as raw
// JSON.
LibraryElementDTO LibraryElementService::DTOOf(const LibraryElementWithMeta& row) const {
  return {.ID = row.ID,
          .OrgID = row.OrgID,
          .FolderID = row.FolderID,
          .FolderUID = row.FolderUID,
          .UID = row.UID,
          .Name = row.Name,
          .Kind = row.Kind,
          .Type = row.Type,
          .Description = row.Description,
          .Model = {row.Model},
          .Version = row.Version,
          .Meta = {.FolderName = row.FolderName,
                   .FolderUID = row.FolderUID,
                   .ConnectedDashboards = row.ConnectedDashboards,
                   .Created = row.Created,
                   .Updated = row.Updated,
                   .CreatedBy = UserOf(row.CreatedBy, row.CreatedByName, row.CreatedByEmail),
                   .UpdatedBy = UserOf(row.UpdatedBy, row.UpdatedByName, row.UpdatedByEmail)}};
}

// The email serves only to derive the avatar's URL; the result has no field for it.
LibraryElementDTOMetaUser LibraryElementService::UserOf(int64_t id, const std::string& login,
                                                        std::string_view email) const {
  return {id, login, dtos::GetGravatarUrl(services.Cfg, email)};
}

}  // namespace lumeris::libraryelements
