/*
 * Builds and runs the UPDATE statements of a session. Session::Update turns a bean or map into a
 * SetList, gathers the conditions in the statement, and lets GenUpdateSQL join both into SQL in
 * the wording of the database. The changes are added first, because a record also tells the
 * statement its table, which the later steps use. Once the statement has run, the bean's version
 * is raised, caches are cleared and the work that follows an update is started.
 */
#include "base/text/strings.h"
#include "brelko/beans/bean_access.h"
#include "brelko/engine.h"
#include "brelko/error.h"
#include "brelko/session/session_cache.h"
#include "brelko/statement/set_list.h"
#include "brelko/statement/statement_sql.h"

namespace lumeris::brelko {
namespace {

using builder::Cond;
using builder::Fragment;
using records::Kind;
using records::Ref;

// NoAutoCondition drops the condition bean as well as the filter on soft-deleted rows. A map
// becomes one equality for each entry, and anything that is neither record nor map, such as the
// number 7, gives ErrConditionType.
Result<Cond> AutomaticCond(const Statement& statement, const Bean& conditions) {
  if (statement.NoAutoCondition) {
    return Cond();
  }
  if (!conditions) {
    return statement.NotDeleted();
  }
  const records::ConstRef bean = Pointee(conditions.View());
  if (bean.type->kind == Kind::Record) {
    return statement.BuildConds(bean, false);
  }
  if (bean.type->kind != Kind::Map) {
    return ErrConditionType;
  }
  const ValueMap entries = TRY(ToValueMap(bean));
  return builder::Eq(builder::EqMap(entries.begin(), entries.end())).And(statement.NotDeleted());
}

Result<Fragment> WhereAndOrder(const Statement& statement) {
  Fragment out;
  TRY(AppendCond(out, "WHERE ", statement.Cond));
  if (!statement.OrderStr.empty()) {
    out.Text += " ORDER BY " + statement.OrderStr;
  }
  return out;
}

/// Whether SQL Server can find the first rows in the statement's order by their key. Otherwise it takes any.
bool LimitsByKey(const Statement& statement) {
  // The sub-query is compared with a single column by IN, so a key of several columns does not
  // qualify.
  return !statement.OrderStr.empty() && statement.RefTable && statement.RefTable->PrimaryKeys.size() == 1;
}

/// The end of the statement: which rows it changes. `table` is the table as a sub-query names it.
Result<Fragment> GenSelection(const Statement& statement, std::string_view table) {
  const std::string_view database = statement.Engine->DBType();
  Fragment selection = TRY(WhereAndOrder(statement));
  // For SQL Server without a usable key, GenUpdateSQL has already written the limit as TOP after
  // UPDATE. Both places ask LimitsByKey and must keep agreeing, or the limit would appear twice or
  // not at all.
  if (!statement.LimitN || database == dbtype::Oracle || (database == dbtype::MSSQL && !LimitsByKey(statement))) {
    return selection;
  }
  if (database == dbtype::MySQL) {
    selection.Text += text::Format(" LIMIT %d", *statement.LimitN);
    return selection;
  }

  Cond limited;
  if (database == dbtype::MSSQL) {
    const std::string& key = statement.RefTable->PrimaryKeys.front();
    limited = builder::Expr(
        text::Format("%s IN (SELECT TOP (%d) %s FROM %v%v)", key, *statement.LimitN, key, table, selection.Text),
        selection.Args);
  } else {
    const std::string_view rowId = database == dbtype::Postgres ? "CTID" : "rowid";
    // The condition stands both outside and inside the sub-query, and so do its arguments. On
    // PostgreSQL, age < 40 with a limit of 1 becomes: age < ? AND CTID IN (SELECT CTID FROM member
    // WHERE age < ? LIMIT 1).
    limited = statement.Cond.And(builder::Expr(
        text::Format("%s IN (SELECT %s FROM %v %v LIMIT %d)", rowId, rowId, table, selection.Text, *statement.LimitN),
        selection.Args));
  }
  Fragment out;
  TRY(AppendCond(out, "WHERE ", limited));
  return out;
}

Result<Fragment> GenUpdateSQL(const Statement& statement, const Fragment& setList) {
  const bool isMSSQL = statement.Engine->DBType() == dbtype::MSSQL;
  const std::string& alias = statement.TableAlias;
  std::string table = statement.Engine->Quote(statement.TableName());
  if (!alias.empty()) {
    table += isMSSQL ? " " + alias + " " : " AS " + alias;
  }
  // With the alias m, SQL Server gets UPDATE m SET ... FROM member m, and the others get UPDATE
  // member AS m SET ...
  const bool updatesAlias = isMSSQL && !alias.empty();

  Fragment out{"UPDATE ", {}};
  if (isMSSQL && statement.LimitN && !LimitsByKey(statement)) {
    out.Text += text::Format("TOP (%d) ", *statement.LimitN);
  }
  out.Text += text::Concat(updatesAlias ? alias : table, " SET ");
  // Arguments belong to placeholders by position, so the set list has to be appended before the
  // selection.
  out.Append(setList);
  out.Text += updatesAlias ? " FROM " + table : " ";
  out.Append(TRY(GenSelection(statement, table)));
  return out;
}

Result<> AddChanges(Statement& statement, SetList& setList, Ref bean) {
  if (bean.type->kind == Kind::Record) {
    // A record supplies the table here. A map can't, so RequireTableName fails for it unless the
    // chain has named one.
    TRY(statement.SetRefBean(bean));
    TRY(statement.RequireTableName());
    TRY(setList.AddFields(bean));
  } else {
    const ValueMap entries = TRY(ToValueMap(bean));
    TRY(statement.RequireTableName());
    setList.AddEntries(entries);
  }
  setList.AddUpdatedTime(bean);
  setList.AddComputed();
  return {};
}

}  // namespace

Result<int64_t> Session::Update(const Bean& changes, const Bean& conditions) {
  Operation operation(*this);
  Statement& statement = operation.Statement;
  BeanWrite write(operation, BeanWrite::Verb::Update);
  TRY(statement.Check());
  if (!changes) {
    return ErrParamsType;
  }
  const Ref given = changes.Writable();
  const Ref bean = Pointee(given);
  // Runs before the set list reads the bean, so that what it changes in the bean is stored too.
  write.Before(given);

  SetList setList(statement, write);
  TRY(AddChanges(statement, setList, bean));
  TRY(statement.ProcessIDParam());
  statement.Cond.AndWith(TRY(AutomaticCond(statement, conditions)));

  const Column* version = bean.type->kind == Kind::Record ? statement.RefTable->VersionColumn() : nullptr;
  if (version != nullptr) {
    // The version the bean was read with joins the condition. A bean at version 1 matches the row
    // only while that is still at 1 and raises it to 2; a second bean at 1 then changes 0 rows,
    // which is no error.
    const sql::Value current = TRY(builder::ToValue(version->Field.In(bean)));
    statement.Cond.AndWith(builder::Eq(GetEngine().Quote(version->Name), current));
    setList.AddVersionIncrement(*version);
  }
  if (setList.SQL().Text.empty()) {
    return errors::New("No content found to be updated");
  }
  const sql::ExecResult result = TRY(operation.Exec(TRY(GenUpdateSQL(statement, setList.SQL()))));

  // After a lost race the bean keeps its version: raised, it would match the winner's row at the next try.
  if (version != nullptr && result.RowsAffected > 0) {
    IncrVersionFieldValue(Pointee(version->Field.In(bean)));
  }
  ClearCacheAfterUpdate(operation);
  // Comes before After, so that closures and processors find the written values in the bean.
  write.WriteBack();
  write.After(given);
  return result.RowsAffected;
}

}  // namespace lumeris::brelko
