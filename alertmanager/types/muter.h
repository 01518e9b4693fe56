#pragma once

#include "alertmanager/types/label_set.h"

namespace lumeris::alertmanager::types {

/// Decides whether notifications of an alert are held back: the silences and the inhibition rules.
class Muter {
 public:
  virtual ~Muter() = default;

  /// Also notes the result in the `Marker`. Called by flushes and by the API, from many threads at once.
  virtual bool Mutes(const LabelSet& labels) = 0;
};

}  // namespace lumeris::alertmanager::types
