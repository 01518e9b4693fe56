#pragma once

#include <optional>

#include "pkg/services/libraryelements/libraryelementsimpl/service.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::sqlstore {
class SQLBuilder;
}

namespace lumeris::libraryelements {

using db::DBSession;

/// A row of the table "library_element". Its type and description are those of its model.
struct LibraryElement {
  int64_t ID = 0;
  int64_t OrgID = 0;
  int64_t FolderID = 0;  ///< 0 is the General folder, which has no row.
  std::string UID;
  std::string Name;
  int64_t Kind = 0;
  std::string Type;
  std::string Description;
  std::string Model;
  int64_t Version = 0;
  Time Created;
  Time Updated;
  int64_t CreatedBy = 0;
  int64_t UpdatedBy = 0;
};
RECORD(LibraryElement);

struct LibraryElementWithMeta : LibraryElement {
  std::string FolderName;
  std::string FolderUID;
  int64_t ConnectedDashboards = 0;
  std::string CreatedByName;
  std::string CreatedByEmail;
  std::string UpdatedByName;
  std::string UpdatedByEmail;
};
RECORD(LibraryElementWithMeta);

/// The columns on which changes depend.
struct LibraryElementKey {
  int64_t ID = 0;
  int64_t FolderID = 0;
  int64_t Version = 0;

  std::string_view TableName() const { return "library_element"; }
};
RECORD(LibraryElementKey);

/// A row of the table "library_element_connection": a dashboard uses an element.
struct LibraryElementConnection {
  static constexpr int64_t ToDashboard = 1;  ///< The only kind.

  int64_t ID = 0;
  int64_t ElementID = 0;
  int64_t Kind = 0;
  int64_t ConnectionID = 0;
  Time Created;
  int64_t CreatedBy = 0;
};
RECORD(LibraryElementConnection);

/// Its methods are in a file for each subject.
class LibraryElementService final : public Service {
 public:
  explicit LibraryElementService(const Dependencies& services) : services(services) {}

  // lookups.cpp
  Result<LibraryElementDTO> GetElement(const Context& ctx, const user::SignedInUser& user,
                                       std::string_view uid) override;
  Result<std::vector<LibraryElementDTO>> GetLibraryElementsByName(const Context& ctx, const user::SignedInUser& user,
                                                                  std::string_view name) override;
  Result<LibraryElementSearchResult> GetAllLibraryElements(const Context& ctx, const user::SignedInUser& user,
                                                           const LibraryElementSearchQuery& query) override;
  Result<std::map<std::string, LibraryElementDTO>> GetElementsForDashboard(const Context& ctx,
                                                                           int64_t dashboardID) override;

  // changes.cpp
  Result<LibraryElementDTO> CreateElement(const Context& ctx, const user::SignedInUser& user,
                                          const CreateLibraryElementCommand& command) override;
  Result<LibraryElementDTO> PatchLibraryElement(const Context& ctx, const user::SignedInUser& user,
                                                const PatchLibraryElementCommand& command,
                                                std::string_view uid) override;
  Result<int64_t> DeleteLibraryElement(const Context& ctx, const user::SignedInUser& user,
                                       std::string_view uid) override;
  Result<> DeleteLibraryElementsInFolder(const Context& ctx, const user::SignedInUser& user,
                                         std::string_view folderUID) override;

  // connections.cpp
  Result<std::vector<LibraryElementConnectionDTO>> GetConnections(const Context& ctx, const user::SignedInUser& user,
                                                                  std::string_view uid) override;
  Result<> ConnectElementsToDashboard(const Context& ctx, const user::SignedInUser& user,
                                      const std::vector<std::string>& uids, int64_t dashboardID) override;
  Result<> DisconnectElementsFromDashboard(const Context& ctx, int64_t dashboardID) override;

 private:
  // lookups.cpp

  /// The elements that `condition` selects and that the user may see. `ErrElementNotFound` when there are none.
  Result<std::vector<LibraryElementDTO>> GetLibraryElements(const Context& ctx, const user::SignedInUser& user,
                                                            std::string_view condition, std::string_view value) const;

  LibraryElementDTO DTOOf(const LibraryElementWithMeta& row) const;
  LibraryElementDTOMetaUser UserOf(int64_t id, const std::string& login, std::string_view email) const;

  // changes.cpp
  Result<> RequireEditPermissionsOnFolder(const Context& ctx, const user::SignedInUser& user, int64_t folderID) const;
  Result<> RequireViewPermissionsOnFolder(const Context& ctx, const user::SignedInUser& user, int64_t folderID) const;

  const Dependencies services;
};

/// The element with its folder, its users and the number of its dashboards. Asks for no permission.
Result<LibraryElementWithMeta> GetLibraryElement(DBSession& session, std::string_view uid, int64_t orgID);

/// Until the transaction ends nobody else can change, delete or connect the element. It comes first in a change: on
/// MySQL a transaction goes on to see what was there at its first ordinary read.
Result<LibraryElementKey> LockLibraryElement(DBSession& session, std::string_view uid, int64_t orgID);

/// Of connections to dashboards that are gone.
inline constexpr std::string_view LeftoverCondition =
    "NOT EXISTS (SELECT 1 FROM dashboard WHERE dashboard.id = library_element_connection.connection_id)";

/// Deletes those connections for which the condition holds.
Result<> DeleteConnections(DBSession& session, std::string_view condition, int64_t value);

}  // namespace lumeris::libraryelements
