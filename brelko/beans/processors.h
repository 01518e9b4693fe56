#pragma once

#include <string_view>

#include "base/records/records.h"
#include "base/sql/value.h"

namespace lumeris::brelko {

class Session;

/// One column of a row as the driver returned it. `BeforeSet` may replace it before it is converted.
using Cell = sql::Value&;

/// The methods of a record that sessions call around its statements. A record has any of them, and asks for the calls
/// in its description: `DESCRIBE_WITH(User, FACETS(brelko::Processors), ...)`.
///
///   void BeforeInsert(), BeforeUpdate(), BeforeDelete()   before any field is read
///   void AfterInsert(), AfterUpdate(), AfterDelete()      once the change is committed
///   void BeforeSet(column, Cell), AfterSet(column, Cell)  for each column, around the conversion of a row
///   void AfterLoad(), AfterLoad(Session&)                 when all rows of a read have been converted
///
/// A commit may come after the caller's record is gone. So inside a transaction the three after-methods are called on
/// a copy, unless the record was handed over in a `std::shared_ptr`.
struct Processors {
  using Step = void (*)(void* record);
  using CellStep = void (*)(void* record, std::string_view column, Cell cell);

  Step BeforeInsert = nullptr;
  Step AfterInsert = nullptr;
  Step BeforeUpdate = nullptr;
  Step AfterUpdate = nullptr;
  Step BeforeDelete = nullptr;
  Step AfterDelete = nullptr;
  CellStep BeforeSet = nullptr;
  CellStep AfterSet = nullptr;
  Step AfterLoad = nullptr;
  void (*AfterLoadWithSession)(void* record, Session& session) = nullptr;

  /// The processors of a type; all null when it has none.
  static const Processors& Of(const records::Type& type);

  template <class T>
  static const void* For() {
    static constexpr Processors found = Detect<T>();
    return &found;
  }

 private:
  template <class T>
  static constexpr Processors Detect() {
    Processors found;
    if constexpr (requires { &T::BeforeInsert; }) {
      found.BeforeInsert = [](void* record) { static_cast<T*>(record)->BeforeInsert(); };
    }
    if constexpr (requires { &T::AfterInsert; }) {
      found.AfterInsert = [](void* record) { static_cast<T*>(record)->AfterInsert(); };
    }
    if constexpr (requires { &T::BeforeUpdate; }) {
      found.BeforeUpdate = [](void* record) { static_cast<T*>(record)->BeforeUpdate(); };
    }
    if constexpr (requires { &T::AfterUpdate; }) {
      found.AfterUpdate = [](void* record) { static_cast<T*>(record)->AfterUpdate(); };
    }
    if constexpr (requires { &T::BeforeDelete; }) {
      found.BeforeDelete = [](void* record) { static_cast<T*>(record)->BeforeDelete(); };
    }
    if constexpr (requires { &T::AfterDelete; }) {
      found.AfterDelete = [](void* record) { static_cast<T*>(record)->AfterDelete(); };
    }
    if constexpr (requires { &T::BeforeSet; }) {
      found.BeforeSet = [](void* record, std::string_view column, Cell cell) {
        static_cast<T*>(record)->BeforeSet(column, cell);
      };
    }
    if constexpr (requires { &T::AfterSet; }) {
      found.AfterSet = [](void* record, std::string_view column, Cell cell) {
        static_cast<T*>(record)->AfterSet(column, cell);
      };
    }
    if constexpr (requires(T& record) { record.AfterLoad(); }) {
      found.AfterLoad = [](void* record) { static_cast<T*>(record)->AfterLoad(); };
    }
    if constexpr (requires(T& record, Session& session) { record.AfterLoad(session); }) {
      found.AfterLoadWithSession = [](void* record, Session& session) { static_cast<T*>(record)->AfterLoad(session); };
    }
    return found;
  }
};

}  // namespace lumeris::brelko
