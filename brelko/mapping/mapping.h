#pragma once

#include <vector>

#include "brelko/mapping/table.h"

/// Makes the description of a table from a record type. A field without a tag is a column named after it, of the SQL
/// type that suits it; an untagged int64_t named Id or ID is the auto-incrementing key unless another field is
/// tagged pk; the fields of a base class are the record's own. The `orm` tag holds words separated by spaces:
///
///   -                      no column (first word only)
///   extends, extends(p_)   the columns of the field's record, perhaps with a prefix (first word only)
///   <-  ->                 only read, only written
///   pk  autoincr  null  notnull  not null  default X  default(X)  comment('text')
///   created  updated  deleted  version     the columns that the ORM keeps up
///   utc  local  local(Zone/Name)           the zone in which times are stored
///   index  index(name)  unique  unique(name)
///   cache  nocache         for the whole table
///   varchar(64)  decimal(10,2)  enum('a','b')  text ...    an SQL type
///   'name', or any other word              the column's name
namespace lumeris::brelko {

class Dialect;
class IMapper;

/// What the words cache and nocache ask for the table of a record type.
struct CacheWish {
  const records::Type* Record;
  bool Cache;
};

struct Mapping {
  brelko::Table Table;
  /// Of the record type and of those that it extends, in the order in which they take effect.
  std::vector<CacheWish> CacheWishes;
};

/// Everything but the table's name.
Result<Mapping> MapRecord(const records::Type& record, const Dialect& dialect, const IMapper& columnMapper);

}  // namespace lumeris::brelko
