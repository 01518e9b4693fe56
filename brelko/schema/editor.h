#pragma once

#include <string>
#include <string_view>

#include "brelko/engine.h"
#include "brelko/session/operation.h"

namespace lumeris::brelko::schema {

/// Sends the DDL of one schema operation through a session, so that it is logged and joins an open transaction.
class Editor {
 public:
  /// Takes the session's statement, whose table name, storage engine and character set then hold for all of the work.
  /// After an error of the session's chain every statement fails with it.
  explicit Editor(Session& session) : operation(session), dialect(GetEngine().Dialect()) {}

  Engine& GetEngine() const { return operation.GetEngine(); }
  const Context& GetContext() { return operation.GetSession().GetContext(); }

  /// The name that the session's `Table` gave, or else the bean's; with its schema.
  std::string NameFor(records::ConstRef bean) const;

  Result<> CreateTable(const Table& table, std::string_view name);
  /// All of the table's indexes of that type.
  Result<> CreateIndexes(const Table& table, std::string_view name, IndexType type);
  Result<> CreateIndex(const Index& index, std::string_view tableName);
  Result<> DropIndex(const Index& index, std::string_view tableName);
  Result<> AddColumn(const Column& column, std::string_view tableName);
  Result<> ModifyColumn(const Column& column, std::string_view tableName);
  Result<> DropTable(const TableRef& table);
  Result<bool> IsTableExist(const TableRef& table);

 private:
  Result<> run(std::string ddl);

  Operation operation;
  const Dialect& dialect;
};

}  // namespace lumeris::brelko::schema
