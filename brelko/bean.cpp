/*
 * Chooses where writes to a bean go: the caller's record, or for a constant one a copy made on
 * first use.
 */
#include "brelko/bean.h"

#include "brelko/bean_access.h"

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
