/*
 * Resolves a dotted field name into a chain of fields and follows that chain through beans. Find
 * recurses inwards, and on the way back Through puts each outer level in front. For writing,
 * innermost creates absent optional records, while for reading, nested stops at the first absent
 * one and answers with the path's zero value.
 */
#include "brelko/mapping/field_path.h"

#include "base/text/strings.h"

namespace lumeris::brelko {

using records::Kind;

const records::Type& WithoutOptional(const records::Type& type) {
  return type.kind == Kind::Optional ? type.element() : type;
}

FieldPath::FieldPath(const records::Type& record, const records::Field& field)
    : owner(&record), last(&field), fieldType(&field.type()) {}

// The record's own fields are tried before those of embedded records, so they hide inherited ones.
// For "Depot.City" the first loop matches Depot and searches its element type for City, whereas an
// embedded record is searched for the whole name.
std::optional<FieldPath> FieldPath::Find(const records::Type& record, std::string_view dottedName) {
  const auto [first, rest, dotted] = text::Cut(dottedName, ".");
  for (const records::Field& field : record.fields) {
    if (field.name != first) {
      continue;
    }
    if (!dotted) {
      return FieldPath(record, field);
    }
    if (const std::optional<FieldPath> inner = Find(WithoutOptional(field.type()), rest)) {
      return inner->Through(record, field);
    }
  }
  for (const records::Field& field : record.fields) {
    if (const std::optional<FieldPath> inner = field.IsEmbedded() ? Find(field.type(), dottedName) : std::nullopt) {
      return inner->Through(record, field);
    }
  }
  return std::nullopt;
}

FieldPath FieldPath::Through(const records::Type& outer, const records::Field& field) const {
  FieldPath longer = *this;
  longer.owner = &outer;
  longer.through.insert(longer.through.begin(), &field);
  // Through never changes the target type, so one zero value serves however many optionals lie on
  // the path. nested dereferences it unchecked and relies on its being set as soon as one optional
  // is passed.
  if (field.type().kind == Kind::Optional && !zero) {
    longer.zero = std::make_shared<const records::Box>(*fieldType);
  }
  return longer;
}

void* FieldPath::innermost(records::Ref bean) const {
  void* record = bean.value;
  for (const records::Field* field : through) {
    record = field->In(record);
    if (const records::Type& type = field->type(); type.kind == Kind::Optional) {
      record = type.length(record) == 0 ? type.append(record) : type.at(record, 0);
    }
  }
  return record;
}

records::ConstRef FieldPath::nested(records::ConstRef bean) const {
  const void* record = bean.value;
  for (const records::Field* field : through) {
    record = field->In(record);
    if (const records::Type& type = field->type(); type.kind == Kind::Optional) {
      if (type.length(record) == 0) {
        return zero->Get();
      }
      record = type.at(record, 0);
    }
  }
  return {*fieldType, last->In(record)};
}

}  // namespace lumeris::brelko
