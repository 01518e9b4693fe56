/*
 * Parts the failures that a run may outlast from those that end it: `Note` collects five kinds and
 * reports success, and hands back the rest. `Text` later prints the collected ones in the order
 * they came.
 */
#include "pkg/services/provisioning/utils/passed_over.h"

#include "base/text/strings.h"
#include "pkg/models/errors.h"
#include "pkg/services/correlations/correlations.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/datasources/errors.h"

namespace lumeris::provisioning::utils {

Result<> PassedOver::Note(const Error& failure) {
  if (!failure.Is(models::ErrOrganizationNotFound) && !failure.Is(correlations::ErrTargetDataSourceDoesNotExists) &&
      !failure.Is(lumeris::datasources::DataSourceUidExistsError) &&
      !failure.Is(lumeris::dashboards::ErrFolderNameSameAsDashboard) &&
      !failure.Is(lumeris::dashboards::ErrDashboardFolderTypeChange)) {
    return failure;
  }
  // Kept whole, since `Text` needs its wording.
  Failures.push_back(failure);
  return {};
}

std::string PassedOver::Text() const {
  return text::Join(Failures, "\n", [](const Error& failure) { return failure.Text(); });
}

}  // namespace lumeris::provisioning::utils
