/*
 * Describes the fields of a login attempt for the records library, without JSON names.
 */
#include "pkg/models/login_attempt.h"

namespace lumeris::models {

DESCRIBE(LoginAttempt, FIELD(Id), FIELD(Username), FIELD(IpAddress), FIELD(Created));

}  // namespace lumeris::models
