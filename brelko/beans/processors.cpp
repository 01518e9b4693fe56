/*
 * Finds the processors of a type, or one shared all-null set when it has none.
 */
#include "brelko/beans/processors.h"

namespace lumeris::brelko {

const Processors& Processors::Of(const records::Type& type) {
  static constexpr Processors None;
  const auto* found = type.FindFacet<Processors>();
  return found != nullptr ? *found : None;
}

}  // namespace lumeris::brelko
