#include "pkg/services/sqlstore/session/binding.h"

#include <algorithm>

#include "base/sql/assign.h"
#include "base/text/ascii.h"
#include "brelko/beans/convert.h"

namespace lumeris::sqlstore::session {
namespace {

using records::Kind;

const records::KeyedField* FindField(const records::Type& record, std::string_view column) {
  const auto& fields = records::KeyedFields(record, records::Naming::Column);
  const auto found = std::ranges::find(fields, column, &records::KeyedField::Key);
  return found != fields.end() ? &*found : nullptr;
}

Result<> Assign(const sql::Value& value, records::Ref field, const Zone& zone) {
  const records::Type& type = *field.type;
  if (type.hooks.Scan != nullptr) {
    return type.hooks.Scan(field.value, value);
  }
  if (value.IsNull()) {
    if (type.kind != Kind::Optional && type.kind != Kind::Bytes) {
      return errors::Format("converting NULL to %s is unsupported", records::TypeName(type));
    }
    type.reset(field.value);
    return {};
  }
  if (type.kind == Kind::Optional) {
    return Assign(value, records::OwnValue(field), zone);
  }
  if (type.kind == Kind::Time) {
    *static_cast<Time*>(field.value) = TRY(value.ToTime(zone));
    return {};
  }
  return sql::ConvertAssign(field, value);
}

Result<sql::Value> ArgumentOf(records::ConstRef field) {
  const records::Type& type = *field.type;
  if (type.hooks.ToValue != nullptr) {
    sql::Value value;
    TRY(type.hooks.ToValue(field.value, value));
    return value;
  }
  if (type.kind == Kind::Optional) {
    return type.length(field.value) == 0 ? sql::Value() : ArgumentOf({type.element(), type.at(field.value, 0)});
  }
  return brelko::PlainValue(field);
}

Result<sql::Value> NamedArgument(const std::string& name, records::ConstRef source) {
  const records::Type& type = *source.type;
  if (type.kind == Kind::Record) {
    if (const records::KeyedField* field = FindField(type, name)) {
      return ArgumentOf(field->Find(source));
    }
  } else if (type.kind == Kind::Map && type.key().kind == Kind::Text) {
    if (const void* entry = type.find(source.value, &name)) {
      return ArgumentOf({type.element(), entry});
    }
  }
  return errors::Format("could not find name %s in %s", name, records::TypeName(type));
}

bool IsNameLetter(char letter) {
  return text::IsAsciiAlphanumeric(letter) || letter == '_';
}

/// The length of what stands at the start of `rest` and cannot begin a name: a quoted text, a cast's "::", a letter.
size_t LengthToPass(std::string_view rest) {
  if (std::string_view("'\"`").contains(rest.front())) {
    return std::min(rest.find(rest.front(), 1), rest.size() - 1) + 1;
  }
  return rest.starts_with("::") ? 2 : 1;
}

}  // namespace

Result<RowScanner> RowScanner::For(const records::Type& type, const std::vector<sql::Column>& columns,
                                   const Zone& zone) {
  RowScanner scanner(columns, zone);
  const records::Type& row = type.kind == Kind::Optional ? type.element() : type;
  if (row.kind != Kind::Record || row.hooks.Scan != nullptr) {
    if (columns.size() != 1) {
      return errors::Format("a result of %d columns does not fit into one %s", columns.size(), records::TypeName(type));
    }
    return scanner;
  }
  for (const sql::Column& column : columns) {
    const records::KeyedField* field = FindField(row, column.Name);
    if (field == nullptr) {
      return errors::Format("missing destination name %s in %s", column.Name, records::TypeName(row));
    }
    scanner.fields.push_back(field);
  }
  return scanner;
}

Result<> RowScanner::Scan(std::span<const sql::Value> row, records::Ref destination) const {
  if (!fields.empty() && destination.type->kind == Kind::Optional) {
    destination = records::OwnValue(destination);
  }
  for (size_t i = 0; i < row.size(); i++) {
    TRY_OR(Assign(row[i], fields.empty() ? destination : fields[i]->Reach(destination), zone),
           errors::Format("cannot read column %q: %w", columns[i].Name, error));
  }
  return {};
}

Result<BoundQuery> BindNames(std::string_view query, records::ConstRef source) {
  BoundQuery bound;
  while (!query.empty()) {
    if (query.size() > 1 && query[0] == ':' && IsNameLetter(query[1])) {
      const std::string name(query.begin() + 1, std::find_if_not(query.begin() + 1, query.end(), IsNameLetter));
      bound.Args.push_back(TRY(NamedArgument(name, source)));
      bound.Text += '?';
      query.remove_prefix(1 + name.size());
    } else {
      const size_t length = LengthToPass(query);
      bound.Text += query.substr(0, length);
      query.remove_prefix(length);
    }
  }
  return bound;
}

}  // namespace lumeris::sqlstore::session
