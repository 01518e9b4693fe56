#pragma once

// What the operations of a session do with beans, whose types they know only at run time.

#include <memory>

#include "base/records/records.h"
#include "base/time/time.h"
#include "brelko/beans/bean.h"

namespace lumeris::brelko {

/// Whether values of a type stand for whole rows. A record that reads itself from one column does not.
inline bool IsBeanType(const records::Type& type) {
  return type.kind == records::Kind::Record && type.hooks.Scan == nullptr;
}

inline bool IsInteger(const records::Type& type) {
  return records::IsSigned(type.kind) || records::IsUnsigned(type.kind);
}

inline bool IsAbsent(records::ConstRef value) {
  return value.type->kind == records::Kind::Optional && value.type->length(value.value) == 0;
}

/// What an optional or a smart pointer holds. Any other value, and an absent one, stays as it is.
records::Ref Pointee(records::Ref value);
records::ConstRef Pointee(records::ConstRef value);

/// Like `Pointee`, but an absent value is made first.
records::Ref MakePointee(records::Ref value);

records::Ref ElementAt(records::Ref list, size_t index);
records::Ref AppendElement(records::Ref list);

/// A copy as the type's own assignment makes it: smart pointers still share what they point to.
std::shared_ptr<records::Box> ShallowCopy(records::ConstRef value);

/// Makes `to` a copy that shares nothing with `from`, which has the same type.
void DeepCopy(records::Ref to, records::ConstRef from);
std::shared_ptr<records::Box> DeepCopy(records::ConstRef value);

/// The entries of a map with text keys as database values. `ErrParamsType` for anything else.
Result<ValueMap> ToValueMap(records::ConstRef map);

/// Whether an autoincrement field leaves the id to the database: it is 0, empty or absent.
bool IsUnassignedId(records::ConstRef field);

/// Stores a time into a time field, or its Unix seconds into an integer of 32 or 64 bits. Leaves other fields alone.
void SetColumnTime(records::Ref field, const Time& time);

/// Adds one to an integer field, wrapping at its width. Leaves other fields alone.
void IncrVersionFieldValue(records::Ref field);

}  // namespace lumeris::brelko
