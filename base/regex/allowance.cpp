#include "base/regex/allowance.h"

namespace lumeris::regex {
namespace {

/// In instructions of compiled programs. "api|web" has 8, a list of 50 host names 2,000; a million take a second, and
/// 10 MB while they are in use.
constexpr int64_t Limit = 1'000'000;

thread_local Allowance* current = nullptr;

}  // namespace

Allowance::Allowance(const Context& ctx) : ctx(ctx), isOutermost(current == nullptr), left(Limit) {
  if (isOutermost) {
    current = this;
  }
}

Allowance::~Allowance() {
  if (isOutermost) {
    current = nullptr;
  }
}

Result<> Allowance::Take(int64_t cost) {
  if (current == nullptr) {
    return {};
  }
  TRY(current->ctx.Check());
  if (cost > current->left) {
    return ErrTooLargeTogether;
  }
  current->left -= cost;
  return {};
}

}  // namespace lumeris::regex
