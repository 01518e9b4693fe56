#pragma once

#include <cstdint>

#include "pkg/services/alerting/eval_context.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::alerting {

/// Safe to use from any thread.
class AlertEngine {
 public:
  virtual ~AlertEngine() = default;

  /// Evaluates the alert of one panel of a dashboard, which may have unsaved changes, and stores nothing. The returned
  /// rule has the state that it would get. Fails with a `ValidationError` for a faulty alert, and with
  /// `datasources::DataSourceAccessDeniedError`.
  virtual Result<EvalContext> AlertTest(const Context& ctx, int64_t orgID, const simplejson::Json& dashboard,
                                        int64_t panelID, const user::SignedInUser& user) = 0;
};

}  // namespace lumeris::alerting
