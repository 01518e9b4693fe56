#pragma once

#include <cstdint>
#include <string>

#include "pkg/services/sqlstore/migrations/ualert/legacy_alert.h"

namespace lumeris::ualert {

/// What a rule evaluates.
struct Condition {
  std::string Condition;  ///< The reference id of the expression that decides.
  std::string Data;       ///< The queries, as the JSON text that rules store.
};

/// Makes one query of all conditions that read the same query over the same time, and an expression with all of them.
/// The queries' reference ids change only where one stood for several times.
Result<Condition> TransConditions(const DashAlertSettings& settings, int64_t orgID, const UIDLookup& dataSourceUIDs);

}  // namespace lumeris::ualert
