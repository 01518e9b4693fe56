#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"

namespace lumeris::records {

/// Whose keys are meant. Without a key in its tag, a field goes by its name: as declared in JSON, in lower case in
/// YAML and as a column of plain SQL. Templates know no tags.
enum class Naming : uint8_t { Json, Yaml, Declared, Column };

/// A field as a document shows it: under a key, at the level of the outermost record.
struct KeyedField {
  std::string Key;
  bool OmitEmpty = false;
  bool Flow = false;
  /// The base classes and inline members that lead to the field, and the field itself.
  std::vector<const Field*> Path;

  /// The field of a record; without a value when it lies in an optional inline member that is absent.
  ConstRef Find(ConstRef record) const;

  /// The field of a record, whose optional inline members on the way are made if absent.
  Ref Reach(Ref record) const;
};

/// The keys of a record in the order of declaration. Base classes without a key of their own and members tagged
/// ",inline" contribute their fields; of two fields with one key the outer, then the earlier, counts. The list belongs
/// to the calling thread and lasts as long.
const std::vector<KeyedField>& KeyedFields(const Type& record, Naming naming);

/// The value of an optional to be changed, made if absent. One that a pointer shares with others is copied first.
Ref OwnValue(Ref optional);

}  // namespace lumeris::records
