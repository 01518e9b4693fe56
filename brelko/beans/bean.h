#pragma once

// The parameters of a session's operations: small views that are made implicitly from the caller's values, so that
// the operations are ordinary functions, compiled once. A view lives as long as the call that takes it.

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/records/records.h"
#include "base/sql/value.h"

namespace lumeris::brelko {

/// Values by column name: a row to insert, the columns of an update, a row that was read.
using ValueMap = std::map<std::string, sql::Value>;

/// What an operation fills: a record, a list, a map or a single value.
class Destination : public records::Ref {
 public:
  Destination(records::Ref ref) : Ref(ref) {}

  template <class T>
    requires(!std::is_base_of_v<records::Ref, T>)
  Destination(T& value) : Ref(To(value)) {}
};

/// What an operation writes or takes conditions from: a record, a smart pointer to one, a `ValueMap`, a list of those.
/// New ids, times and versions are written back into it, unless it is constant.
class Bean {
 public:
  /// No bean, where one is optional.
  Bean() = default;
  Bean(records::Ref ref) : ref(ref) {}
  Bean(records::ConstRef view) : ref(*view.type, const_cast<void*>(view.value)), constant(true) {}

  template <class T, class Plain = std::remove_cvref_t<T>>
    requires(!std::is_same_v<Plain, Bean> && !std::is_convertible_v<Plain, records::ConstRef> &&
             !std::is_convertible_v<T, std::string_view>)
  Bean(T&& value)
      : ref(records::TypeOf<Plain>(), const_cast<Plain*>(&value)),
        constant(std::is_const_v<std::remove_reference_t<T>>) {}

  explicit operator bool() const { return ref.value != nullptr; }

  records::ConstRef View() const { return ref; }

  /// The caller's value, or in place of a constant one a copy that lives as long as this.
  records::Ref Writable() const;

 private:
  records::Ref ref;
  bool constant = false;
  mutable std::shared_ptr<records::Box> copy;
};

/// A record that is only read, mostly for its type and its table's name.
struct AnyBean : records::ConstRef {
  template <class T>
  AnyBean(const T& bean) : ConstRef(To(bean)) {}
  AnyBean(records::ConstRef bean) : ConstRef(bean) {}
  AnyBean(records::Ref bean) : ConstRef(bean) {}
};

/// A table: its name, a record that is mapped to it, or either of them with an alias.
struct TableRef {
  template <std::convertible_to<std::string_view> Text>
  TableRef(const Text& name, std::string_view alias = {}) : Name(name), Alias(alias) {}

  template <class Record>
    requires(!std::is_convertible_v<const Record&, std::string_view>)
  TableRef(const Record& record, std::string_view alias = {}) : Mapped(records::ConstRef::To(record)), Alias(alias) {}

  TableRef(records::Ref record) : Mapped(record) {}

  std::string_view Name;
  records::ConstRef Mapped;
  std::string_view Alias;
};

}  // namespace lumeris::brelko
