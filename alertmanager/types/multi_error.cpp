/*
 * Collects errors under a mutex and folds them into one result on request.
 */
#include "alertmanager/types/multi_error.h"

#include "base/text/strings.h"

namespace lumeris::alertmanager::types {

void MultiError::Add(Error error) {
  const std::lock_guard lock(mutex);
  errors.push_back(std::move(error));
}

Result<> MultiError::Outcome() const {
  const std::lock_guard lock(mutex);
  if (errors.empty()) {
    return {};
  }
  // Two errors give "%w; %w". Their texts are arguments, so a percent sign in them is not read as
  // a format.
  const std::string format = text::Join(errors, "; ", [](const Error&) { return "%w"; });
  return errors::FormatList(format, std::vector<text::Arg>(errors.begin(), errors.end()));
}

}  // namespace lumeris::alertmanager::types
