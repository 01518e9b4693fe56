#pragma once

namespace lumeris::http {

/// When a browser sends a cookie along with requests that other sites cause. `Unset` writes no attribute.
enum class SameSite { Unset, Lax, Strict, None };

}  // namespace lumeris::http
