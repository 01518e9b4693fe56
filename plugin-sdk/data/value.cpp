#include "plugin-sdk/data/value.h"

#include "base/text/format.h"

namespace lumeris::data {

template <class Visitor>
void Value::VisitHeldType(Visitor&& visit) const {
  if (tag == BytesTag) {
    visit.template operator()<Bytes>();
  } else if (!IsEmpty()) {
    VisitCellType(Type(), visit);
  }
}

Value::Value(const Value& other) : tag(other.tag) {
  VisitHeldType([&]<class T>() { new (storage) T(*other.As<T>()); });
}

Value::Value(Value&& other) noexcept : tag(other.tag) {
  VisitHeldType([&]<class T>() { new (storage) T(std::move(*other.As<T>())); });
}

Value& Value::operator=(Value other) noexcept {
  std::destroy_at(this);
  return *std::construct_at(this, std::move(other));
}

Value::~Value() {
  VisitHeldType([&]<class T>() { std::destroy_at(As<T>()); });
}

bool Value::IsNull() const {
  if (!Type().Nullable()) {
    return IsEmpty();
  }
  return VisitElementType(Type(), [&]<class E>() { return !*As<Optional<E>>(); });
}

std::string_view Value::TypeName() const {
  return IsEmpty() ? "<nil>" : tag == BytesTag ? "[]uint8" : Type().ItemTypeString();
}

std::string Value::String() const {
  text::Arg held;
  VisitHeldType([&]<class T>() { held = *As<T>(); });
  return text::ToString(held);
}

bool operator==(const Value& left, const Value& right) {
  bool equal = left.tag == right.tag;
  if (equal) {
    left.VisitHeldType([&]<class T>() { equal = *left.As<T>() == *right.As<T>(); });
  }
  return equal;
}

}  // namespace lumeris::data
