#pragma once

#include "pkg/coremodel/dashboard_schema.h"

namespace lumeris::coremodel {

class Base;

/// Holds dashboards against the current schema of their core model. A failure is a `corvane::ValidationFailure`.
class DashboardValidator final : public DashboardSchema {
 public:
  explicit DashboardValidator(const Base& coremodels) : coremodels(coremodels) {}

  Result<> Validate(const simplejson::Json& model) const override;

 private:
  const Base& coremodels;
};

}  // namespace lumeris::coremodel
