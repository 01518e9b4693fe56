/*
 * Declares the conversions from alert states and visible rule groups to the definitions shown in
 * the Prometheus style.
 */
#pragma once

#include "pkg/services/ngalert/definitions/rule_statuses.h"
#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::api {

// A declaration is enough, for the group is passed by reference here.
struct VisibleGroup;

using LabelOptions = std::vector<models::LabelOption>;

definitions::Alert ToAlert(const state::State& state, const LabelOptions& labelOptions);

definitions::RuleGroup ToRuleGroup(const VisibleGroup& group, const state::AlertInstanceManager& states,
                                   const LabelOptions& labelOptions);

}  // namespace lumeris::ngalert::api
