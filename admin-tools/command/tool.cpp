#include "admin-tools/command/tool.h"

#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::command {
namespace {

constexpr int EnvironmentStatus = 10;

}  // namespace

Folders::Folders(std::string_view root)
    : Install(path::Join(root, "opt/quorvex/ardentix_lumeris")),
      Data(path::Join(root, "var/opt/quorvex/ardentix_lumeris")),
      Log(path::Join(root, "var/log/quorvex/ardentix_lumeris")),
      Vestrane(path::Join(root, "opt/quorvex/Vestrane")) {}

Error VtrGeneralCommunicationError(const Error& detail) {
  return errors::Of(CommandError{
      text::Format("TZRM61011-E An error occurred while communicating with the specified Vestrane. Revise the "
                   "specified URL, username and password, and check status of the Vestrane. ErrorCode : %s",
                   detail),
      EnvironmentStatus});
}

Error VtrIntegrationError(const Tool& tool, const Error& errCode) {
  // A status without a reason is how the server says that the product is registered already.
  const std::string hint =
      text::Trim(errCode.Text(), " ") == "409"
          ? text::Format("Delete the existed %s from the specfied Vestrane. ", tool.ProductShortDisplayName())
          : "";
  return errors::Of(
      CommandError{text::Format("TZRM61025-E An error occurred while integrating with the specified Vestrane. "
                                "%sErrorCode : %s",
                                hint, errCode),
                   EnvironmentStatus});
}

Error InvalidEnvironmentError(std::string_view detail) {
  return errors::Of(CommandError{
      text::Format("TZRM61046-E An unexpected error occurred because of an invalid environment. Details : %s", detail),
      EnvironmentStatus});
}

Error InvalidOptionError(std::string message) {
  return errors::Of(CommandError{std::move(message), 1, true});
}

}  // namespace lumeris::command
