#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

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

/// Reads texts of the form "key" or "key:value", without the spaces around either and without what follows a second
/// colon. Pairs without a key and repeated ones are dropped.
std::vector<Tag> ParseTagPairs(std::span<const std::string> texts);

}  // namespace lumeris::tag
