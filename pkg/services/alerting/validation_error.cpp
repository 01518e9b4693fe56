/*
 * Builds the message of a validation error, adding each id that isn't 0: the reason "x" with a
 * PanelID of 4 gives "alert validation error: x PanelId: 4".
 */
#include "pkg/services/alerting/validation_error.h"

#include "base/text/strings.h"

namespace lumeris::alerting {

std::string ValidationError::Text() const {
  std::string text = Reason;
  const auto add = [&](std::string_view name, int64_t id) {
    if (id != 0) {
      text = text::Format("%s %s: %d", text, name, id);
    }
  };
  add("AlertId", AlertID);
  add("PanelId", PanelID);
  add("DashboardId", DashboardID);
  return text::Concat("alert validation error: ", Err ? Err->Text() : "", text);
}

}  // namespace lumeris::alerting
