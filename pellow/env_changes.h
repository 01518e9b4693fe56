#pragma once

#include "pellow/input.h"
#include "pellow/session.h"

namespace lumeris::pellow {

/// What the server says about the session, such as its database, its transaction or another server to go to. `in` holds
/// the changes of one token.
Result<> ApplyChanges(Input& in, Session& session);

}  // namespace lumeris::pellow
