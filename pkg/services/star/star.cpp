/*
 * Ties a star's fields to the columns of its table and refuses commands that leave the user or
 * dashboard at 0.
 */
#include "pkg/services/star/star.h"

namespace lumeris::star {

DESCRIBE(Star, FIELD(ID, .orm = "pk autoincr 'id'", .db = "id"), FIELD(UserID, .orm = "user_id", .db = "user_id"),
         FIELD(DashboardID, .orm = "dashboard_id", .db = "dashboard_id"));

Result<> StarDashboardCommand::Validate() const {
  if (UserID == 0 || DashboardID == 0) {
    return ErrMissingRequiredFields;
  }
  return {};
}

}  // namespace lumeris::star
