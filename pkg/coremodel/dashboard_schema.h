#pragma once

#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::coremodel {

/// The current form of a dashboard's model. Safe to use from any thread.
class DashboardSchema {
 public:
  virtual ~DashboardSchema() = default;

  /// Fails when the model doesn't fit.
  virtual Result<> Validate(const simplejson::Json& model) const = 0;
};

}  // namespace lumeris::coremodel
