/*
 * Refuses a YAML record in which a list has a null item, and names the first such key and its
 * line.
 */
#include "alertmanager/textform/reading.h"

#include <algorithm>

namespace lumeris::alertmanager::textform {

Result<> CheckItems(const yaml::Node& record) {
  for (const auto& [key, value] : record.Entries()) {
    if (std::ranges::any_of(value.Items(), &yaml::Node::IsNull)) {
      return errors::Format("yaml: line %d: %s has an empty item", key.Line(), key.Text());
    }
  }
  return {};
}

}  // namespace lumeris::alertmanager::textform
