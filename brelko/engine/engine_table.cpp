/*
 * Turns record types into table mappings, and beans into table names and primary keys. AutoMapType
 * looks a type up in a shared map and, on a miss, has MapType build the table and pass its cache
 * wishes on to the cachers. Names come from the record's own hook or else from the table mapper,
 * and may then get a schema and an alias. IDOfV walks the mapped columns to read a bean's key.
 */
#include <mutex>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "brelko/engine.h"
#include "brelko/error.h"
#include "brelko/mapping/mapper.h"
#include "brelko/mapping/mapping.h"
#include "brelko/statement/statement_sql.h"

namespace lumeris::brelko {
namespace {

// "(select" alone has 7 characters, so at least one more must follow before a name counts as a
// subquery.
bool IsSubQuery(std::string_view name) {
  return name.size() >= 8 && (text::AsciiStartsWithFold(name, "select") || text::AsciiStartsWithFold(name, "(select"));
}

/// NULL for a field that is neither an integer nor a text.
Result<sql::Value> KeyValue(const Column& column, records::ConstRef field) {
  const records::Kind kind = field.type->kind;
  std::string written;
  if (kind == records::Kind::Text) {
    written = *static_cast<const std::string*>(field.value);
  } else if (records::IsSigned(kind) || records::IsUnsigned(kind)) {
    // As it is stored: an unsigned key keeps its bits.
    written = text::FormatInt(records::GetInteger(field));
  } else {
    return sql::Value();
  }
  // The column's type, not the field's, decides the kind of the key: a text field "42" gives the
  // integer 42 in a numeric column, and an integer field 42 gives "42" in a text column. Text that
  // is no integer fails in a numeric column.
  if (column.SQLType.IsNumeric()) {
    return sql::Value(TRY(text::ParseInt(written)));
  }
  if (column.SQLType.IsText()) {
    return sql::Value(std::move(written));
  }
  return errors::New("not supported");
}

}  // namespace

Result<TablePtr> Engine::AutoMapType(const records::Type& record) {
  {
    const std::shared_lock lock(tablesLock);
    if (const auto found = tables.find(&record); found != tables.end()) {
      return found->second;
    }
  }
  // Mapped under the lock, so that a cache tag makes one cacher even if several threads map the type at once.
  const std::unique_lock lock(tablesLock);
  // Looked up again, because another thread may have mapped the type between the two locks. A
  // failed mapping stores nothing, so the next call tries anew.
  if (!tables.contains(&record)) {
    brelko::Table table = TRY(MapType(record));
    table.SelectList = ReadColumns(*this, table);
    tables.emplace(&record, std::make_shared<const brelko::Table>(std::move(table)));
  }
  return tables.at(&record);
}

Result<Table> Engine::MapType(const records::Type& record) {
  Mapping mapping = TRY(MapRecord(record, *dialect, *columnMapper));
  mapping.Table.Name = TableNameOf(record);
  for (const CacheWish& wish : mapping.CacheWishes) {
    applyCacheWish(*wish.Record, wish.Cache);
  }
  return std::move(mapping.Table);
}

void Engine::UnMapType(const records::Type& record) {
  const std::unique_lock lock(tablesLock);
  // Tables already handed out live on through their shared pointers; the next AutoMapType maps the
  // type afresh.
  tables.erase(&record);
}

TableInfo Engine::TableInfo(AnyBean bean) {
  const Result<TablePtr> table = AutoMapType(*bean.type);
  // A failed mapping is logged, and the caller gets a null table together with the name, which
  // does not depend on the mapping.
  if (!table) {
    logger->Error(table.Err());
  }
  return {table.Or(nullptr), TableNameOf(bean)};
}

std::string Engine::TableName(const TableRef& table, bool includeSchema) const {
  std::string name = table.Mapped.type != nullptr ? TableNameOf(table.Mapped) : std::string(table.Name);
  if (includeSchema) {
    name = withSchema(std::move(name));
  }
  // The name is quoted only when an alias follows; without one it is returned bare.
  return table.Alias.empty() ? name : text::Concat(Quote(name), " AS ", Quote(table.Alias));
}

std::string Engine::TableNameOf(records::ConstRef bean, bool includeSchema) const {
  const records::Type& record = *bean.type;
  std::string name = record.hooks.TableName != nullptr ? record.hooks.TableName(bean.value)
                                                       : tableMapper->Obj2Table(records::Unqualified(record.name));
  return includeSchema ? withSchema(std::move(name)) : name;
}

std::string Engine::TableNameOf(const records::Type& record, bool includeSchema) const {
  // Without a hook the bean's value is not read, so null will do. A hook needs an object to run
  // on, and a temporary box supplies it.
  if (record.hooks.TableName == nullptr) {
    return TableNameOf({record, nullptr}, includeSchema);
  }
  return TableNameOf(records::Box(record).Get(), includeSchema);
}

std::string Engine::withSchema(std::string name) const {
  const std::string& schema = dialect->URI().Schema;
  // A name with a dot stays as it is, so qualifying twice does no harm: with the schema "app",
  // "note" becomes "app.note", and GetCacher can pass that through here again unchanged.
  if (schema.empty() || schema == "public" || DBType() != dbtype::Postgres || name.contains('.') || IsSubQuery(name)) {
    return name;
  }
  return text::Concat(schema, ".", name);
}

Result<PK> Engine::IDOfV(records::ConstRef bean) {
  const TablePtr table = TRY(AutoMapType(*bean.type));
  PK key;
  for (const Column& column : table->Columns()) {
    if (!column.IsPrimaryKey) {
      continue;
    }
    // One key field out of reach fails the whole key, so that no shortened composite key is
    // returned.
    if (!column.Field.Reaches(bean)) {
      return ErrUnSupportedType;
    }
    key.push_back(TRY(KeyValue(column, column.Field.In(bean))));
  }
  return key;
}

PK Engine::IDOf(AnyBean bean) {
  Result<PK> key = IDOfV(bean);
  if (!key) {
    logger->Error(key.Err());
  }
  // An empty key can therefore mean a logged failure or a record without primary key columns.
  return std::move(key).Or({});
}

}  // namespace lumeris::brelko
