#include "pkg/services/provisioning/utils/passed_over.h"

#include "base/text/strings.h"
#include "pkg/models/errors.h"
#include "pkg/services/correlations/correlations.h"

namespace lumeris::provisioning::utils {

Result<> PassedOver::Note(const Error& failure) {
  if (!failure.Is(models::ErrOrganizationNotFound) && !failure.Is(correlations::ErrTargetDataSourceDoesNotExists)) {
    return failure;
  }
  Failures.push_back(failure);
  return {};
}

std::string PassedOver::Text() const {
  return text::Join(Failures, "\n", [](const Error& failure) { return failure.Text(); });
}

}  // namespace lumeris::provisioning::utils
