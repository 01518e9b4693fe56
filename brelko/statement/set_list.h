#pragma once

#include <string_view>

#include "brelko/beans/bean_write.h"

namespace lumeris::brelko {

/// The SET list of an update, in the order in which its parts are added.
class SetList {
 public:
  /// `statement` and `write` outlive the list.
  SetList(const Statement& statement, BeanWrite& write) : statement(statement), write(write) {}

  /// The columns that `Cols` named, zero or not; without `Cols` the fields that are set.
  Result<> AddFields(records::Ref bean);
  void AddEntries(const ValueMap& entries);

  /// The current time for the updated column, unless the statement says otherwise. `bean` is the record or the map.
  void AddUpdatedTime(records::Ref bean);

  /// Increments, then decrements, then expressions.
  void AddComputed();
  void AddVersionIncrement(const Column& version);

  const builder::Fragment& SQL() const { return items; }

 private:
  Result<> AddNamedField(const Column& column, records::Ref bean);
  Result<> AddFieldIfSet(const Column& column, records::ConstRef bean);

  /// Begins an item with the quoted column name and `equals`, and returns that name.
  std::string Begin(std::string_view column, std::string_view equals);
  void Assign(std::string_view column, sql::Value value, std::string_view equals = " = ");

  const Statement& statement;
  BeanWrite& write;
  builder::Fragment items;
};

}  // namespace lumeris::brelko
