#include "brelko/engine/cacher.h"

namespace lumeris::brelko {

std::string CacheKey(std::span<const sql::Value> values) {
  std::string key;
  for (const sql::Value& value : values) {
    // With its length, so that no text can pass for several values.
    const std::string written = value.ToText().Or("");
    key += text::Format("%d:%d:%s", value.Kind(), written.size(), written);
  }
  return key;
}

}  // namespace lumeris::brelko
