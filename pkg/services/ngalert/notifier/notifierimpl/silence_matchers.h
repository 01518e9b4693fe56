#pragma once

#include "base/errors/result.h"

namespace lumeris::alertmanager::silencepb {
struct Matcher;
}

namespace lumeris::ngalert::notifier {

/// Judges a matcher of a silence by its type and pattern alone: our labels may have any name.
Result<> ValidateSilenceMatcher(const alertmanager::silencepb::Matcher& matcher);

}  // namespace lumeris::ngalert::notifier
