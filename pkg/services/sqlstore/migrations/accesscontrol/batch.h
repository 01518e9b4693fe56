#pragma once

#include <vector>

#include "brelko/session.h"
#include "pkg/services/sqlstore/batch.h"

namespace lumeris::migrations::accesscontrol {

using sqlstore::Batch;

/// Inserts any number of records, none included, and returns how many rows that made.
template <class T>
Result<int64_t> InsertInBatches(brelko::Session& session, const std::vector<T>& rows) {
  int64_t inserted = 0;
  TRY(Batch(rows, [&](std::vector<T>& batch) -> Result<> {
    inserted += TRY(session.InsertMulti(batch));
    return {};
  }));
  return inserted;
}

}  // namespace lumeris::migrations::accesscontrol
