#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/records/records.h"

namespace lumeris::brelko {

/// The way from a record to one of its fields, through base classes, nested records and optional records. It is
/// worked out once, so that reaching the field of a bean looks nothing up.
class FieldPath {
 public:
  /// Leads nowhere: the path of a column that was read from the database.
  FieldPath() = default;
  FieldPath(const records::Type& record, const records::Field& field);

  /// The path of a dotted name such as "Address.City"; the fields of base classes need no prefix.
  static std::optional<FieldPath> Find(const records::Type& record, std::string_view dottedName);

  /// This path, begun one level further out.
  FieldPath Through(const records::Type& outer, const records::Field& field) const;

  /// The type of the beans that the path is for; null when it leads nowhere.
  const records::Type* Owner() const { return owner; }
  const records::Type& FieldType() const { return *fieldType; }
  const records::Tags& Tags() const { return last->tags; }

  /// The field of a bean of the owner's type. An absent record on the way is made.
  records::Ref In(records::Ref bean) const {
    return {*fieldType, last->In(through.empty() ? bean.value : innermost(bean))};
  }

  /// The field for reading; behind an absent record, a zero value that lives as long as the path.
  records::ConstRef In(records::ConstRef bean) const {
    return through.empty() ? records::ConstRef(*fieldType, last->In(bean.value)) : nested(bean);
  }

  /// Whether every record on the way is present.
  bool Reaches(records::ConstRef bean) const { return !zero || In(bean).value != zero->Get().value; }

 private:
  void* innermost(records::Ref bean) const;
  records::ConstRef nested(records::ConstRef bean) const;

  const records::Type* owner = nullptr;
  std::vector<const records::Field*> through;
  const records::Field* last = nullptr;
  const records::Type* fieldType = nullptr;
  std::shared_ptr<const records::Box> zero;
};

/// The element type of an optional, any other type itself.
const records::Type& WithoutOptional(const records::Type& type);

}  // namespace lumeris::brelko
