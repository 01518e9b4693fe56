/*
 * Defines the failures of dashboards and folders as shared constants that code returns and
 * compares. Those for dashboards carry a `DashboardErr`: an HTTP status code, sometimes a word for
 * programs, and a text for people. Those in the words of folders are plain names without a status
 * code.
 */
#pragma once

#include <optional>
#include <string>

#include "base/errors/error.h"
#include "base/json/value.h"

namespace lumeris::dashboards {

/// The payload of a failure that the API answers with a status of its own. Compared by value.
struct DashboardErr {
  // The HTTP status code; the constants below use 400, 403, 404, 409, 412 and 500.
  int StatusCode = 0;
  std::string Status;  ///< A word for programs; may be empty.
  std::string Reason;

  // An empty `Reason` still gives a text, so the answer's message isn't blank.
  std::string Text() const { return Reason.empty() ? "Dashboard Error" : Reason; }

  /// The answer's object, for an error that has a word for programs.
  std::optional<json::Value> Body() const;

  // Takes in all three fields: the payloads of `ErrDashboardNotFound` and `ErrThumbnailNotFound`
  // share 404 and "not-found", and differ by their reason alone.
  bool operator==(const DashboardErr&) const = default;
};

/// The payload of the refusal to change a dashboard that a plug-in installed.
struct UpdatePluginDashboardError {
  std::string PluginId;

  // Leaves out `PluginId`; code that wants to name the plug-in reads it from the payload.
  std::string Text() const { return "Dashboard belongs to plugin"; }
};

// Meets the ordinary deletions; `DeleteProvisionedDashboard` skips the check that gives it.
inline const Error ErrProvisionedDashboardCannotBeDeleted =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "provisioned dashboard cannot be deleted"});
// Depends on the kind of save: one that allows UI updates, and those of provisioning itself, don't
// ask.
inline const Error ErrCannotSaveProvisionedDashboard =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "Cannot save provisioned dashboard"});
inline const Error ErrDashboardUidGenerationFailed =
    errors::Of(DashboardErr{.StatusCode = 500, .Reason = "Failed to generate unique dashboard id"});
// For a folder whose `FolderId` is above 0.
inline const Error ErrFolderCannotBeInFolder =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "A Dashboard Folder cannot be added to another folder"});
// Also given for a folder titled "General", whatever the case of its letters, since that is the
// root's title.
inline const Error ErrFolderNameExists =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "A folder with that name already exists"});
inline const Error ErrParentFolderNotFound = errors::Of(DashboardErr{.StatusCode = 404, .Reason = "Folder not found"});
inline const Error ErrFolderNameSameAsDashboard =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "Folder name cannot be the same as one of its dashboards"});
inline const Error ErrDashboardIdentifierMissing =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "Unique identifier needed to be able to get a dashboard"});
// Checked before the length, so a uid with both faults gives this error.
inline const Error ErrDashboardUidIllegal =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "uid contains illegal characters"});
// Also the answer for a dashboard that exists, but in another organisation.
inline const Error ErrDashboardNotFound =
    errors::Of(DashboardErr{.StatusCode = 404, .Status = "not-found", .Reason = "Dashboard not found"});
// Ends a call of `BuildSaveDashboardCommand`. The saves that raise the interval beforehand don't
// meet it, as an interval equal to the minimum passes.
inline const Error ErrRefreshIntervalTooLow =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "Dashboard refresh interval is too low"});
inline const Error ErrThumbnailNotFound =
    errors::Of(DashboardErr{.StatusCode = 404, .Status = "not-found", .Reason = "Dashboard thumbnail not found"});
// Checked after trimming, so a title of spaces alone counts as empty.
inline const Error ErrEmptyDashboardTitle =
    errors::Of(DashboardErr{.StatusCode = 400, .Status = "empty-name", .Reason = "Dashboard title cannot be empty"});
// For the database's columns. SQLite has no such limits.
inline const Error ErrDashboardTitleTooLong =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "title too long, max 189 characters"});
inline const Error ErrDashboardTagTooLong =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "tag too long, max 50 characters"});
// Characters are runes here, not bytes.
inline const Error ErrAlertNameTooLong =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "alert name too long, max 255 characters"});
// Holds for key and value separately: 100 and 100 pass together, 101 in either one fails.
inline const Error ErrAlertTagTooLong =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "alert tag too long, max 100 characters"});
inline const Error ErrDashboardFolderTypeChange =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "Dashboard cannot be changed to a folder"});
// Measured after trimming, so spaces around the uid don't count.
inline const Error ErrDashboardUidTooLong =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "uid too long, max 40 characters"});
// Covers a missing right to create in the target folder as well as a missing right to save the
// dashboard itself.
inline const Error ErrAccessDeniedToSave =
    errors::Of(DashboardErr{.StatusCode = 403, .Reason = "Access denied to save dashboard"});
// The precondition of 412 is that the caller has read the stored version; `Overwrite` waives it.
inline const Error ErrDashboardChangedElsewhere = errors::Of(DashboardErr{
    .StatusCode = 412, .Status = "version-mismatch", .Reason = "The dashboard has been changed by someone else"});
inline const Error ErrDashboardNameSameAsFolder = errors::Of(
    DashboardErr{.StatusCode = 400, .Status = "name-match", .Reason = "Dashboard name cannot be the same as folder"});
// Shares 412 with the version mismatch, because `Overwrite` can get past this one too.
inline const Error ErrDashboardNameExistsInFolder =
    errors::Of(DashboardErr{.StatusCode = 412,
                            .Status = "name-exists",
                            .Reason = "A dashboard with the same name in the folder already exists"});
/// The database takes different names for equal, and holds only one of them. Neither overwriting nor waiting helps.
inline const Error ErrDashboardNameIndistinct = errors::Of(
    DashboardErr{.StatusCode = 400, .Reason = "The database can't tell this name from another one in the same folder"});
inline const Error ErrDashboardUidExists =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "A dashboard with the same uid already exists"});
inline const Error ErrFolderUidHasAlertRules = errors::Of(DashboardErr{
    .StatusCode = 409, .Reason = "Alert rules with the same titles as this folder's were left behind at the new uid"});
inline const Error ErrDashboardNotProvisioned =
    errors::Of(DashboardErr{.StatusCode = 404, .Status = "not-found", .Reason = "Dashboard is not provisioned"});

// What the folder service makes of the errors above, in the words of folders.

inline constexpr errors::Named ErrFolderNotFound{"folder not found"};
inline constexpr errors::Named ErrFolderChangedElsewhere{"the folder has been changed by someone else"};
inline constexpr errors::Named ErrEmptyFolderTitle{"folder title cannot be empty"};
inline constexpr errors::Named ErrFolderUidExists{"a folder/dashboard with the same uid already exists"};
// Dashboard validation gives this as well, for a folder with the uid "general", which stands for
// the root in scopes.
inline constexpr errors::Named ErrInvalidFolderUid{"invalid uid for folder provided"};
inline constexpr errors::Named ErrNameExistsInGeneralFolder{
    "a folder or dashboard in the general folder with the same name already exists"};
inline constexpr errors::Named ErrFolderUidGenerationFailed{"failed to generate unique folder ID"};
inline constexpr errors::Named ErrAccessDeniedToFolder{"access denied to folder"};
inline constexpr errors::Named ErrFolderHasAlertRules{"folder contains alert rules"};

}  // namespace lumeris::dashboards
