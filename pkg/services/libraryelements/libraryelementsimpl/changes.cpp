/*
 * Writes library elements: creates, patches and deletes them, singly or by folder, and holds the
 * edit and view checks on folders. Each change runs in a transaction taken from the context, locks
 * the rows it depends on, asks the folder's permission, and only then writes. Where a folder and
 * an element are both locked, the folder goes first, which keeps concurrent changes from waiting
 * on each other in a circle. The element's columns and its JSON model repeat some of the same
 * facts, so both are brought into line before a write.
 */
#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/libraryelements/libraryelementsimpl/element_service.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/util/shortid.h"

namespace lumeris::libraryelements {
namespace {

using dashboards::ErrAccessDeniedToFolder;

Result<> CheckKind(int64_t kind) {
  return kind == PanelElement || kind == VariableElement ? Result<>() : ErrElementKindUnsupported;
}

// Illegal characters are reported before length, so a uid with both faults gets
// `ErrElementUIDIllegal`.
Result<> CheckUID(std::string_view uid) {
  if (!util::IsValidShortUID(uid)) {
    return ErrElementUIDIllegal;
  }
  return util::IsShortUIDTooLong(uid) ? ErrElementUIDTooLong : Result<>();
}

// Must run after `SyncFieldsWithModel`, since the description may come out of the model. Counts
// characters, not bytes: a name of 150 two-byte letters has 300 bytes and passes, one of 151
// letters fails.
Result<> CheckLengths(const DBSession& session, const LibraryElement& element) {
  if (session.GetDialect().DriverName() == migrator::SQLite) {
    return {};
  }
  if (text::RuneCount(element.Name) > 150) {
    return ErrElementNameTooLong;
  }
  return text::RuneCount(element.Description) > 2048 ? ErrElementDescriptionTooLong : Result<>();
}

/// Takes the text from the model, or else gives it to the model.
Result<> SyncText(json::Value& model, std::string_view key, std::string& text) {
  const json::Value* stored = model.Find(key);
  if (stored == nullptr) {
    model.Set(key, text);
    return {};
  }
  // A value that is present wins even when it is an empty string, which clears the column. One of
  // another type, such as a number, is an error and is not overwritten.
  const auto value = stored->AsString();
  if (!value) {
    return errors::Format("the %s of a library element must be a string", key);
  }
  text = *value;
  return {};
}

// Rewrites the model and the columns so that they agree. The type and the description follow the
// model if it has them. With the description "cpu" and the model {"type":"graph"}, the type
// becomes "graph" and the model gains "description":"cpu".
Result<> SyncFieldsWithModel(LibraryElement& element) {
  json::Value model;
  TRY(json::Unmarshal(element.Model, model, json::Numbers::Double));
  if (!model.IsObject()) {
    return errors::New("the model of a library element must be an object");
  }
  // The name goes the other way: the column wins, and a variable's model is overwritten with it. A
  // panel's model may hold a different name or none.
  if (element.Kind == VariableElement) {
    model.Set("name", element.Name);
  }
  TRY(SyncText(model, "type", element.Type));
  TRY(SyncText(model, "description", element.Description));
  element.Model = TRY(json::Marshal(model));
  return {};
}

/// `ErrElementNameOrUIDTaken` with the database's refusal, at which the transaction runs once more: an import then
/// finds the element that somebody else has just made.
struct TakenError {
  // Kept as the cause, so that callers up the chain can still recognise what the database said.
  Error Refusal;

  std::string Text() const { return std::string(ErrElementNameOrUIDTaken.Text); }
  Error Cause() const { return Refusal; }
  // Lets a comparison with `ErrElementNameOrUIDTaken` succeed although this is a different error
  // value.
  bool Is(const Error& target) const { return target == ErrElementNameOrUIDTaken; }
};

/// The outcome of writing an element.
Result<int64_t> Written(const DBSession& session, const Result<int64_t>& written) {
  // Only a broken unique constraint is translated. Other failures pass through unchanged.
  if (!written && session.GetDialect().IsUniqueConstraintViolation(written.Err())) {
    return errors::Of(TakenError{written.Err()});
  }
  return written;
}

/// Fails while a dashboard that exists uses the element, which the transaction must have locked.
Result<> RequireUnused(DBSession& session, int64_t elementID) {
  // Leftover connections go first, so that whatever is still found afterwards counts as real use.
  TRY(DeleteConnections(session, text::Concat("element_id = ? AND ", LeftoverCondition), elementID));
  const bool isUsed = TRY(session.Where("element_id = ?", elementID).Exist(LibraryElementConnection{}));
  return isUsed ? ErrElementInUse : Result<>();
}

/// Returns the id of a folder that nobody else can delete until the transaction ends.
template <class Key>
Result<int64_t> LockFolder(DBSession& session, int64_t orgID, std::string_view column, const Key& key) {
  // Folders are rows of the dashboard table, so the id of an ordinary dashboard or of another
  // organisation's folder gives `ErrFolderNotFound`. The column name is pasted into the SQL, so
  // pass only constants, as the callers do with "id" and "uid"; the key is bound as a parameter.
  int64_t id = 0;
  session.ForUpdate().Table("dashboard").Cols("id").Where("org_id = ? AND is_folder = ?", orgID, true);
  return TRY(session.And(text::Concat(column, " = ?"), key).Get(id)) ? Result<int64_t>(id)
                                                                     : dashboards::ErrFolderNotFound;
}

/// Nobody would find an element whose folder was deleted while the element got into it.
Result<> KeepFolder(DBSession& session, int64_t orgID, int64_t folderID) {
  // Folder 0 is the General folder, which has no row to lock.
  return folderID == 0 ? Result<>() : LockFolder(session, orgID, "id", folderID).Status();
}

}  // namespace

DESCRIBE(LibraryElement, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(OrgID, .orm = "org_id"),
         FIELD(FolderID, .orm = "folder_id"), FIELD(UID, .orm = "uid"), FIELD(Name), FIELD(Kind), FIELD(Type),
         FIELD(Description), FIELD(Model), FIELD(Version), FIELD(Created), FIELD(Updated), FIELD(CreatedBy),
         FIELD(UpdatedBy));

DESCRIBE(LibraryElementWithMeta, EMBEDDED(LibraryElement), FIELD(FolderName), FIELD(FolderUID, .orm = "folder_uid"),
         FIELD(ConnectedDashboards), FIELD(CreatedByName), FIELD(CreatedByEmail), FIELD(UpdatedByName),
         FIELD(UpdatedByEmail));

// The few columns that a change needs from the row it locks: what to write to, whose permissions
// to ask and which version is current.
DESCRIBE(LibraryElementKey, FIELD(ID, .orm = "'id'"), FIELD(FolderID, .orm = "folder_id"), FIELD(Version));

// The row stays locked until the transaction ends, so the folder and version returned here can't
// change under the caller. Call it before reading the rest of the element.
Result<LibraryElementKey> LockLibraryElement(DBSession& session, std::string_view uid, int64_t orgID) {
  const auto locked = TRY(session.ForUpdate().Get<LibraryElementKey>("uid = ? AND org_id = ?", uid, orgID));
  return locked ? Result<LibraryElementKey>(*locked) : ErrElementNotFound;
}

Result<LibraryElementDTO> LibraryElementService::CreateElement(const Context& ctx, const user::SignedInUser& user,
                                                               const CreateLibraryElementCommand& command) {
  TRY(CheckKind(command.Kind));
  TRY(CheckUID(command.UID));
  const Time now = services.Clock.Now();
  LibraryElementWithMeta made;
  made.OrgID = user.OrgID;
  made.FolderID = command.FolderID;
  made.UID = command.UID.empty() ? util::GenerateShortUID() : command.UID;
  made.Name = command.Name;
  made.Kind = command.Kind;
  made.Model = command.Model.Text;
  made.Version = 1;
  made.Created = made.Updated = now;
  made.CreatedBy = made.UpdatedBy = user.UserID;
  made.CreatedByName = made.UpdatedByName = user.Login;
  made.CreatedByEmail = made.UpdatedByEmail = user.Email;
  // Needs no database, so a malformed model is refused before a transaction starts.
  TRY(SyncFieldsWithModel(made));

  made.ID = TRY(services.DB.FromSharedTransaction(ctx, [&](const Context& transaction) -> Result<int64_t> {
    DBSession& session = *db::CarriedTransaction(transaction);
    TRY(CheckLengths(session, made));
    TRY(RequireEditPermissionsOnFolder(transaction, user, made.FolderID));
    TRY(KeepFolder(session, user.OrgID, made.FolderID));
    // Inserts a copy without the joined fields, which the table lacks. The new id lands in the
    // copy, so `made` is unchanged if the transaction runs a second time.
    LibraryElement row = made;
    TRY(Written(session, session.Insert(row)));
    return row.ID;
  }));
  return DTOOf(made);
}

Result<LibraryElementDTO> LibraryElementService::PatchLibraryElement(const Context& ctx, const user::SignedInUser& user,
                                                                     const PatchLibraryElementCommand& command,
                                                                     std::string_view uid) {
  TRY(CheckKind(command.Kind));
  return services.DB.FromSharedTransaction(ctx, [&](const Context& transaction) -> Result<LibraryElementDTO> {
    DBSession& session = *db::CarriedTransaction(transaction);
    // The folder's lock comes first, as where a dashboard gets into a folder and uses the element.
    if (command.FolderID != PatchLibraryElementCommand::SameFolder) {
      TRY(KeepFolder(session, user.OrgID, command.FolderID));
    }
    // Two users read version 3. The first to get the lock writes version 4; the second waits, then
    // finds 4 instead of 3 and is refused.
    if (TRY(LockLibraryElement(session, uid, user.OrgID)).Version != command.Version) {
      return ErrElementChangedElsewhere;
    }
    // Read only now, under the lock, so that the fields belong to the version just checked.
    LibraryElementWithMeta element = TRY(GetLibraryElement(session, uid, user.OrgID));
    const bool getsNewUID = !command.UID.empty() && command.UID != element.UID;
    if (getsNewUID) {
      TRY(CheckUID(command.UID));
      // Gives the plain error early. An element that takes the uid after this query is still
      // caught by `Written` at the update.
      session.Where("uid = ? AND org_id = ? AND id <> ?", command.UID, user.OrgID, element.ID);
      if (TRY(session.Exist(LibraryElement{}))) {
        return ErrElementNameOrUIDTaken;
      }
      element.UID = command.UID;
    }
    // A move needs edit permission on both folders. This asks for the target; the next check asks
    // for the present one, so `element.FolderID` must not be changed before it.
    if (command.FolderID != PatchLibraryElementCommand::SameFolder && command.FolderID != element.FolderID) {
      TRY(RequireEditPermissionsOnFolder(transaction, user, command.FolderID));
    }
    TRY(RequireEditPermissionsOnFolder(transaction, user, element.FolderID));
    // Dashboards name the elements in them by uid.
    TRY(getsNewUID ? RequireUnused(session, element.ID) : Result<>());

    if (command.FolderID != PatchLibraryElementCommand::SameFolder) {
      element.FolderID = command.FolderID;
    }
    // Empty means unchanged, for the name as for the model below, so a patch can't blank either.
    if (!command.Name.empty()) {
      element.Name = command.Name;
    }
    if (!command.Model.Text.empty()) {
      element.Model = command.Model.Text;
    }
    ++element.Version;
    element.Updated = services.Clock.Now();
    element.UpdatedBy = user.UserID;
    // Needed even if only the name changes, because a variable's model repeats it. When a new
    // model lacks a type or description, the stored one is put into it.
    TRY(SyncFieldsWithModel(element));
    TRY(CheckLengths(session, element));
    // Seen as the base type, so that the update covers the table's own columns without the joined
    // ones. `AllCols` has zero values written too, such as folder 0 after a move to General or an
    // emptied description.
    const LibraryElement& row = element;
    if (TRY(Written(session, session.ID(row.ID).AllCols().Update(row))) != 1) {
      return ErrElementNotFound;
    }

    // These were read before the move and could name the old folder.
    element.FolderName.clear();
    element.FolderUID.clear();
    element.UpdatedByName = user.Login;
    element.UpdatedByEmail = user.Email;
    return DTOOf(element);
  });
}

Result<int64_t> LibraryElementService::DeleteLibraryElement(const Context& ctx, const user::SignedInUser& user,
                                                            std::string_view uid) {
  return services.DB.FromSharedTransaction(ctx, [&](const Context& transaction) -> Result<int64_t> {
    DBSession& session = *db::CarriedTransaction(transaction);
    // Lock before the checks: the folder asked about is then the one the element really lies in,
    // and `RequireUnused` relies on the lock.
    const LibraryElementKey element = TRY(LockLibraryElement(session, uid, user.OrgID));
    TRY(RequireEditPermissionsOnFolder(transaction, user, element.FolderID));
    TRY(RequireUnused(session, element.ID));
    if (TRY(session.ID(element.ID).Delete(LibraryElement{})) != 1) {
      return ErrElementNotFound;
    }
    return element.ID;
  });
}

Result<> LibraryElementService::DeleteLibraryElementsInFolder(const Context& ctx, const user::SignedInUser& user,
                                                              std::string_view folderUID) {
  return services.DB.InTransaction(ctx, [&](const Context& transaction) -> Result<> {
    DBSession& session = *db::CarriedTransaction(transaction);
    // The locks come first, as in `LockLibraryElement`.
    const int64_t folderID = TRY(LockFolder(session, user.OrgID, "uid", folderUID));
    std::vector<LibraryElementKey> elements;
    // Locks the rows in uid order, so that two transactions that lock several elements in that
    // order can't block each other. The rows found are not used further.
    session.Where("folder_id = ? AND org_id = ?", folderID, user.OrgID).Asc("uid").ForUpdate();
    TRY(session.Find(elements));
    TRY(RequireEditPermissionsOnFolder(transaction, user, folderID));

    // Needs no organisation, because `LockFolder` has already tied the folder id to the user's.
    constexpr std::string_view Theirs = "element_id IN (SELECT id FROM library_element WHERE folder_id = ?)";
    TRY(DeleteConnections(session, text::Concat(Theirs, " AND ", LeftoverCondition), folderID));
    if (TRY(session.Where(Theirs, folderID).Exist(LibraryElementConnection{}))) {
      return ErrFolderHasElementsInUse;
    }
    // The count is dropped, so a folder without elements succeeds.
    return session.Where("folder_id = ? AND org_id = ?", folderID, user.OrgID).Delete(LibraryElement{}).Status();
  });
}

// Folder 0 is decided by role alone: an Editor passes and a Viewer is refused. A user with neither
// role goes on to the folder lookup, whose error is returned as it is. Other folders are left to
// their guardian.
Result<> LibraryElementService::RequireEditPermissionsOnFolder(const Context& ctx, const user::SignedInUser& user,
                                                               int64_t folderID) const {
  if (folderID == 0 && user.HasRole(roletype::RoleEditor)) {
    return {};
  }
  if (folderID == 0 && user.HasRole(roletype::RoleViewer)) {
    return ErrAccessDeniedToFolder;
  }
  const models::Folder folder = TRY(services.Folders.GetFolderByID(ctx, user, folderID, user.OrgID));
  const bool mayEdit = TRY(services.Guardians.New(ctx, folder, user.OrgID, user)->CanEdit());
  return mayEdit ? Result<>() : ErrAccessDeniedToFolder;
}

// As for editing, except that on folder 0 the Viewer role is enough.
Result<> LibraryElementService::RequireViewPermissionsOnFolder(const Context& ctx, const user::SignedInUser& user,
                                                               int64_t folderID) const {
  if (folderID == 0 && user.HasRole(roletype::RoleViewer)) {
    return {};
  }
  const models::Folder folder = TRY(services.Folders.GetFolderByID(ctx, user, folderID, user.OrgID));
  const bool mayView = TRY(services.Guardians.New(ctx, folder, user.OrgID, user)->CanView());
  return mayView ? Result<>() : ErrAccessDeniedToFolder;
}

}  // namespace lumeris::libraryelements
