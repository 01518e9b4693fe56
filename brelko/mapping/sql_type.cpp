/*
 * Sorts SQL type names into categories by comparing them with fixed lists, which the header's
 * IsText, IsBlob, IsTime, IsNumeric and IsKnown rest on.
 */
#include "brelko/mapping/sql_type.h"

namespace lumeris::brelko {

SQLCategory SQLType::Category() const {
  // The four lists share no name, so their order does not affect the result. JSON counts as text,
  // so IsText and IsJson are both true for it.
  if (Is("ENUM", "SET", "JSON", "JSONB", "CHAR", "NCHAR", "VARCHAR", "NVARCHAR", "TINYTEXT", "TEXT", "NTEXT",
         "MEDIUMTEXT", "LONGTEXT", "UUID", "CLOB", "SYSNAME")) {
    return SQLCategory::Text;
  }
  if (Is("BINARY", "VARBINARY", "TINYBLOB", "BLOB", "MEDIUMBLOB", "LONGBLOB", "BYTEA", "UNIQUEIDENTIFIER")) {
    return SQLCategory::Blob;
  }
  if (Is("DATE", "DATETIME", "TIME", "TIMESTAMP", "TIMESTAMPZ", "SMALLDATETIME", "YEAR")) {
    return SQLCategory::Time;
  }
  if (Is("BIT", "TINYINT", "SMALLINT", "MEDIUMINT", "INT", "INTEGER", "BIGINT", "DECIMAL", "NUMERIC", "REAL", "FLOAT",
         "DOUBLE", "MONEY", "SMALLMONEY", "BOOL", "SERIAL", "BIGSERIAL")) {
    return SQLCategory::Numeric;
  }
  // A type absent from the lists also makes IsKnown false.
  return SQLCategory::Unknown;
}

}  // namespace lumeris::brelko
