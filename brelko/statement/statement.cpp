/*
 * Completes a statement from a bean and gathers its conditions. SetRefBean or SetRefType comes
 * first, since ID values, the soft-delete filter and the bean's table name depend on the
 * description they store. MergeConds then joins the bean's conditions and the ID to `Cond`, from
 * which the SQL is later written.
 */
#include "brelko/statement/statement.h"

#include <algorithm>

#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "brelko/engine.h"
#include "brelko/error.h"
#include "brelko/statement/engine_cond.h"

namespace lumeris::brelko {
namespace {

// Comparing byte lengths first also keeps apart letters that fold together but differ in size,
// such as K (one byte in UTF-8) and the Kelvin sign (three).
bool SameName(std::string_view left, std::string_view right) {
  return left.size() == right.size() && text::EqualFold(left, right);
}

}  // namespace

// Quotes are erased before the split, so "`ID`, name, id" leaves ID and name: the first spelling
// is kept and the repeat is dropped.
void ColumnSet::Add(std::string_view list) {
  std::string bare(list);
  std::erase_if(bare, [](char byte) { return byte == '`' || byte == '"'; });
  for (const std::string_view piece : text::SplitViews(bare, ",")) {
    if (const std::string_view name = text::TrimSpace(piece); !Contains(name)) {
      names.emplace_back(name);
    }
  }
}

bool ColumnSet::Search(std::string_view name) const {
  return std::ranges::any_of(names, [&](const std::string& held) { return SameName(held, name); });
}

bool ComputedColumn::Sets(std::string_view column) const {
  return SameName(text::Trim(Name, "`"), text::Trim(column, "`"));
}

Result<> Statement::Check() const {
  if (LastError) {
    return *LastError;
  }
  return {};
}

Result<> Statement::RequireTableName() const {
  if (TableName().empty()) {
    return ErrTableNotFound;
  }
  return {};
}

Result<> Statement::SetRefBean(records::ConstRef bean) {
  if (bean.type->kind != records::Kind::Record) {
    return ErrParamsType;
  }
  // The type is mapped before anything is stored, so on failure the former table and name both
  // stay.
  RefTable = TRY(Engine->AutoMapType(*bean.type));
  BeanTableName = Engine->TableNameOf(bean, true);
  return {};
}

Result<> Statement::SetRefType(const records::Type& record) {
  RefTable = TRY(Engine->AutoMapType(record));
  BeanTableName = Engine->TableNameOf(record, true);
  return {};
}

std::string Statement::ColName(const Column& column) const {
  std::string name = HasJoins() ? Engine->Quote(Qualifier()) + "." : "";
  Engine->QuoteTo(name, column.Name);
  return name;
}

Result<builder::Cond> Statement::BuildConds(records::ConstRef bean, bool qualified) const {
  if (bean.type->kind != records::Kind::Record) {
    return ErrConditionType;
  }
  const TablePtr table = RefTable ? RefTable : TRY(Engine->AutoMapType(*bean.type));
  // The options hold views of this statement's own strings, which stay valid because the statement
  // is not changed during the call.
  const CondOptions options{.AllUseBool = AllUseBool,
                            .UseAllCols = UseAllCols,
                            .Unscoped = Unscoped,
                            .MustColumns = MustCols.Names(),
                            .Qualifier = qualified ? std::string_view(Qualifier()) : ""};
  // Without the namespace the name would find this member function, which hides the free one.
  return brelko::BuildConds(*Engine, *table, bean, options);
}

builder::Cond Statement::NotDeleted() const {
  const Column* deleted = RefTable && !Unscoped ? RefTable->DeletedColumn() : nullptr;
  return deleted != nullptr ? CondDeleted(*Engine, *deleted, ColName(*deleted)) : builder::Cond();
}

Result<> Statement::ProcessIDParam() {
  if (!IdParam) {
    return {};
  }
  if (!RefTable) {
    return ErrIDWithoutTable;
  }
  const std::vector<const Column*> keys = RefTable->PKColumns();
  // Values pair with keys by position, so the counts must agree: one value for a two-column key is
  // an error, not a partial match.
  if (keys.empty() || keys.size() != IdParam->size()) {
    return errors::Format("ID condition is error, expect %d primarykeys, there are %d", keys.size(), IdParam->size());
  }
  for (size_t i = 0; i < keys.size(); ++i) {
    Cond.AndWith(builder::Eq(ColName(*keys[i]), (*IdParam)[i]));
  }
  // Clearing the ID lets a second call pass without adding the same conditions again.
  IdParam.reset();
  return {};
}

Result<> Statement::MergeConds(records::ConstRef bean) {
  // Switching the automatic conditions off also drops the soft-delete filter that comes with them,
  // but an ID still applies.
  if (!NoAutoCondition) {
    Cond.AndWith(TRY(BuildConds(bean, HasJoins())));
  }
  return ProcessIDParam();
}

}  // namespace lumeris::brelko
