#pragma once

#include <utility>

#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::textform {

/// Fails if a list of the record has an item without content, which would become one that was never checked: a route
/// that takes every alert, or an interval that mutes at all times.
Result<> CheckItems(const yaml::Node& record);

/// For the hooks of records: what the node doesn't say is as in `defaults`.
template <class Record>
Result<> ReadOver(Record defaults, const yaml::Node& node, Record& record) {
  TRY(CheckItems(node));
  record = std::move(defaults);
  return yaml::ReadWithoutHook(node, record);
}

}  // namespace lumeris::alertmanager::textform
