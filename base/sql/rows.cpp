/*
 * Reads a cursor that lives in a pooled connection. Holding `connection` is what keeps that
 * connection occupied; once it is null, the rows are closed and reading yields false. `Next`
 * closes by itself after the last result or an error.
 */
#include "base/sql/rows.h"

#include <utility>

#include "base/sql/pool.h"

namespace lumeris::sql {

Rows::Rows(std::shared_ptr<PooledConnection> reading)
    : connection(std::move(reading)), columns(connection->Cursor->Describe()), row(columns->size()) {}

Rows& Rows::operator=(Rows&& other) noexcept {
  Close().Ignore();
  connection = std::move(other.connection);
  columns = std::move(other.columns);
  row = std::move(other.row);
  betweenResults = other.betweenResults;
  return *this;
}

Rows::~Rows() {
  Close().Ignore();
}

Result<bool> Rows::Next() {
  if (!connection) {
    return false;
  }
  if (!connection->Cursor) {
    // The cursor was closed from elsewhere. The error is reported once; later calls return false.
    connection.reset();
    return ErrTxDone;
  }
  if (betweenResults) {
    return false;
  }
  const Result<bool> found = connection->Cursor->Next(row);
  if (!found.Ok()) {
    // The reading error is the one to report, so that of closing is dropped.
    Close().Ignore();
    return found.Err();
  }
  if (*found) {
    return true;
  }
  betweenResults = connection->Cursor->HasNextResultSet();
  if (!betweenResults) {
    // Closing can still bring an error from the server, which then replaces the false.
    TRY(Close());
  }
  return false;
}

Result<bool> Rows::NextResultSet() {
  while (TRY(Next())) {
  }
  if (!connection) {
    return false;
  }
  connection->Cursor->NextResultSet();
  betweenResults = false;
  columns = connection->Cursor->Describe();
  // The next result may have another number of columns.
  row.assign(columns->size(), Value());
  return true;
}

Result<std::vector<Values>> Rows::All() {
  std::vector<Values> all;
  while (TRY(Next())) {
    all.push_back(row);
  }
  return all;
}

Result<> Rows::Close() {
  // Moving the pointer out first turns a repeated call into a no-op.
  const std::shared_ptr<PooledConnection> reading = std::move(connection);
  return reading ? reading->CloseCursor() : Result<>();
}

}  // namespace lumeris::sql
