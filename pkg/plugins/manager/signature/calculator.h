#pragma once

#include "pkg/plugins/manager/signature/validator.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::plugins::signature {

/// Compares the files of plug-ins with their signed manifests. Fails when the key of those who sign can't be read.
/// `cfg` must outlive the calculator.
Result<Calculator> NewCalculator(const setting::Cfg& cfg);

}  // namespace lumeris::plugins::signature
