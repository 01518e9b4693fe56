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

  /// Evaluates the alert of one panel of a dashboard that need not be stored like this, and changes nothing. The state
  /// of the answer's rule is the one that it would get. Fails with a `ValidationError` for a faulty alert, and with
  /// `datasources::DataSourceAccessDeniedError`.
  virtual Result<EvalContext> AlertTest(const Context& ctx, int64_t orgID, const simplejson::Json& dashboard,
                                        int64_t panelID, const user::SignedInUser& user) = 0;
};

}  // namespace lumeris::alerting
