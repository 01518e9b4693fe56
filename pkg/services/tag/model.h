#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"

namespace lumeris::tag {

/// A row of the table "tag": a label that annotations and legacy alert rules share.
struct Tag {
  int64_t Id = 0;
  std::string Key;
  std::string Value;

  bool operator==(const Tag&) const = default;
};
RECORD(Tag);

}  // namespace lumeris::tag
