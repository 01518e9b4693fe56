#pragma once

#include <vector>

#include "brelko/session/operation.h"

namespace lumeris::brelko {

/// What surrounds one statement that writes beans: the session's closures, which it uses up whether or not the
/// statement succeeds, the beans' processors, and the automatic values that go back into the beans.
///
/// Beans are passed as the caller gave them, that is with their smart pointers, and must not move between the calls.
class BeanWrite {
 public:
  enum class Verb : uint8_t { Insert, Update, Delete };

  BeanWrite(Operation& operation, Verb verb);

  /// Runs the `Before` closures and the bean's own processor.
  void Before(records::Ref given) const;

  /// The current time as the column stores it. `WriteBack` puts it into the field.
  sql::Value Now(const Column& column, records::Ref field);

  /// Binds what an insert, or an update that names the column, writes for a field: the current time for an automatic
  /// time, 1 for a version, NULL for a zero with `zeroAsNull`, otherwise the field's stored form.
  Result<> Bind(sql::Values& args, const Column& column, records::Ref field, bool zeroAsNull);

  /// Once the statement has succeeded: sets the fields whose values `Now` and `Bind` chose.
  void WriteBack() const;

  /// Runs the `After` closures and the bean's own processor, or inside a transaction leaves that to the commit.
  void After(records::Ref given) const;

 private:
  Operation& operation;
  Verb verb;
  std::vector<BeanClosure> beforeClosures;
  std::vector<BeanClosure> afterClosures;
  std::vector<std::pair<records::Ref, Time>> times;
  std::vector<records::Ref> versions;
};

}  // namespace lumeris::brelko
