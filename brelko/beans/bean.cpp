/*
 * Keeps constant beans unchanged by sending writes to a single copy, made on first demand and
 * reused afterwards.
 */
#include "brelko/beans/bean.h"

#include "brelko/beans/bean_access.h"

namespace lumeris::brelko {

records::Ref Bean::Writable() const {
  if (!constant) {
    return ref;
  }
  if (!copy) {
    copy = ShallowCopy(ref);
  }
  return copy->Get();
}

}  // namespace lumeris::brelko
