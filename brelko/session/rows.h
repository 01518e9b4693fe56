#pragma once

#include <memory>

#include "brelko/beans/bean.h"

namespace lumeris::brelko {

class Session;

/// A forward-only iterator over the beans of a query, made by `Session::Rows`:
///
///   auto rows = TRY(session.Where("org_id = ?", orgId).Rows(User{}));
///   while (rows.Next()) {
///     User user;
///     TRY(rows.Scan(user));
///   }
///
/// It holds a connection until its last row is read or it is closed or destroyed, and may outlive its session.
class Rows {
 public:
  Rows(Rows&&) noexcept;
  Rows& operator=(Rows&&) noexcept;
  ~Rows();

  /// False at the end and on a failure; `Err` tells which.
  bool Next();

  /// What ended the iteration: `sql::ErrNoRows` after the last row.
  Result<> Err() const { return status; }

  /// Reads the current row into a record of the type for which the iterator was made.
  Result<> Scan(Destination bean);

  Result<> Close();

 private:
  friend class Session;
  struct Reading;

  explicit Rows(std::unique_ptr<Reading> reading);

  std::unique_ptr<Reading> reading;
  Result<> status;
  bool onRow = false;
};

}  // namespace lumeris::brelko
