#include "pkg/util/maputil/maputil.h"

namespace lumeris::maputil {

Result<std::string> GetStringOptional(const json::Value& object, std::string_view key) {
  const json::Value* member = object.Find(key);
  if (member == nullptr) {
    return std::string();
  }
  if (const auto text = member->AsString()) {
    return std::string(*text);
  }
  return errors::Format("the field '%s' should be a string", key);
}

}  // namespace lumeris::maputil
