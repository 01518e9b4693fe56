#pragma once

#include <mysql.h>

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/sql/types.h"
#include "base/sql/value.h"

/// Values to and from the binary form of prepared statements. Only for the driver.
namespace lumeris::sql::mysql {

/// The memory through which one value is exchanged with the library.
struct Cell {
  int64_t Integer = 0;
  double Real = 0;
  float ShortReal = 0;
  std::string Text;
  unsigned long Length = 0;
  my_bool IsNull = 0;
};

/// Arguments as the library takes them. It points into the arguments, which must outlive it.
class Parameters {
 public:
  Parameters(Args args, const Zone& zone);
  Parameters(const Parameters&) = delete;
  Parameters& operator=(const Parameters&) = delete;

  MYSQL_BIND* Bindings() { return bindings.data(); }

 private:
  std::vector<Cell> cells;
  std::vector<MYSQL_BIND> bindings;
};

/// Receives the rows of a statement that has been executed. The methods return false when the library fails.
class RowBuffer {
 public:
  RowBuffer(MYSQL_STMT* statement, bool parseTime);
  RowBuffer(const RowBuffer&) = delete;
  RowBuffer& operator=(const RowBuffer&) = delete;

  const std::shared_ptr<std::vector<Column>>& Columns() const { return columns; }

  /// Comes before the first fetch.
  bool Bind();
  /// Takes the row that was just fetched.
  bool Read(std::span<Value> row);

 private:
  bool FetchWhole(unsigned column);

  MYSQL_STMT* const statement;
  const std::shared_ptr<std::vector<Column>> columns = std::make_shared<std::vector<Column>>();
  std::vector<Cell> cells;
  /// One block with some room for each column. A text that outgrows it moves into its cell.
  const std::unique_ptr<char[]> firstBuffers;
  std::vector<MYSQL_BIND> bindings;
};

}  // namespace lumeris::sql::mysql
