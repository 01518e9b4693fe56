#include "pkg/services/accesscontrol/accesscontrol.h"

#include "pkg/setting/cfg.h"

namespace lumeris::accesscontrol {

bool IsDisabled(const setting::Cfg& cfg) {
  return !cfg.RBACEnabled;
}

}  // namespace lumeris::accesscontrol
