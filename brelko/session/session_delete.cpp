#include "brelko/beans/bean_access.h"
#include "brelko/beans/bean_write.h"
#include "brelko/engine.h"
#include "brelko/error.h"
#include "brelko/session/session_cache.h"
#include "brelko/statement/statement_sql.h"

namespace lumeris::brelko {
namespace {

using builder::Fragment;

/// Whether the caller has said which rows are meant. The soft-delete filter alone would select all that are left.
Result<bool> SelectsRows(Statement statement, records::ConstRef bean) {
  statement.Unscoped = true;
  TRY(statement.MergeConds(bean));
  return statement.Cond.IsValid() || statement.LimitN.value_or(0) > 0;
}

/// The end of a DELETE, or of the UPDATE that stands in for it: which rows it reaches.
Result<Fragment> GenSelection(const Statement& statement) {
  const int64_t limit = statement.LimitN.value_or(0);
  Fragment selection;
  TRY(AppendCond(selection, " WHERE ", statement.Cond));
  if (statement.OrderStr.empty() && limit <= 0) {
    return selection;
  }
  selection.Text += statement.OrderStr.empty() ? "" : " ORDER BY " + statement.OrderStr;
  selection.Text += limit > 0 ? text::Format(" LIMIT %d", limit) : "";

  const std::string_view database = statement.Engine->DBType();
  if (database == dbtype::MSSQL) {
    return ErrNotImplemented;
  }
  if (database != dbtype::SQLite && database != dbtype::Postgres) {
    return selection;
  }
  // SQLite and PostgreSQL take neither order nor limit in a DELETE, so a sub-query picks the rows.
  const std::string_view rowId = database == dbtype::Postgres ? "ctid" : "rowid";
  Fragment out;
  TRY(AppendCond(out, " WHERE ", builder::And({statement.Cond})));
  out.Text += text::Format("%s%s IN (SELECT %s FROM %s", statement.Cond.IsValid() ? " AND " : " WHERE ", rowId, rowId,
                           statement.Engine->Quote(statement.TableName()));
  out.Append(selection);
  out.Text += ')';
  return out;
}

}  // namespace

Result<int64_t> Session::Delete(const Bean& conditions) {
  Operation operation(*this);
  Statement& statement = operation.Statement;
  BeanWrite write(operation, BeanWrite::Verb::Delete);
  TRY(statement.Check());
  if (!conditions) {
    return ErrParamsType;
  }
  const records::Ref given = conditions.Writable();
  const records::Ref bean = Pointee(given);
  TRY(statement.SetRefBean(bean));
  write.Before(given);
  if (!TRY(SelectsRows(statement, bean))) {
    return ErrNeedDeletedCond;
  }
  TRY(statement.MergeConds(bean));

  const Fragment selection = TRY(GenSelection(statement));
  const std::string table = GetEngine().Quote(statement.TableName());
  Fragment removal{"DELETE FROM " + table + selection.Text, selection.Args};
  CacheDelete(operation, removal);
  if (const Column* deleted = statement.RefTable->DeletedColumn(); deleted != nullptr && !statement.Unscoped) {
    removal = {text::Format("UPDATE %v SET %v = ", table, GetEngine().Quote(deleted->Name)), {}};
    removal.AppendValue(write.Now(*deleted, deleted->Field.In(bean)));
    removal.Append(selection);
  }
  const sql::ExecResult result = TRY(operation.Exec(std::move(removal)));

  ClearCacheAfterDelete(operation);
  write.WriteBack();
  write.After(given);
  return result.RowsAffected;
}

}  // namespace lumeris::brelko
