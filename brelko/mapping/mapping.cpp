/*
 * Builds a table description from a record type by visiting its fields in order. A field is
 * skipped, mapped by its name and type, mapped by its tag, or replaced by the columns of the
 * record it holds, for which MapRecord is called again. Columns, whether own or inherited, pass
 * through add, which also collects the indexes. The implicit key is settled after the last field,
 * because a later field may still be tagged as the key.
 */
#include "brelko/mapping/mapping.h"

#include "base/text/strings.h"
#include "brelko/beans/field_value.h"
#include "brelko/dialect.h"
#include "brelko/error.h"
#include "brelko/mapping/mapper.h"
#include "brelko/mapping/tag.h"

namespace lumeris::brelko {
namespace {

using records::Kind;

SQLType SQLTypeOf(const records::Field& field) {
  const records::Type& type = WithoutOptional(field.type());
  switch (type.kind) {
    case Kind::Bool:
      return {"BOOL"};
    case Kind::Int8:
    case Kind::Int16:
    case Kind::Int32:
    case Kind::Uint8:
    case Kind::Uint16:
    case Kind::Uint32:
      return {"INT"};
    case Kind::Int64:
    case Kind::Uint64:
      return {field.tags.machineInt ? "INT" : "BIGINT"};
    case Kind::Float32:
      return {"FLOAT"};
    case Kind::Float64:
      return {"DOUBLE"};
    case Kind::Text:
      // The 255 is a default that the callers copy into the column's length when the tag gives
      // none.
      return {"VARCHAR", 255};
    case Kind::Time:
      return {"DATETIME"};
    case Kind::Bytes:
    case Kind::Array:
    case Kind::List:
    case Kind::Map:
      // Containers of uint8_t are stored as BLOB, others as TEXT: a vector of strings becomes
      // TEXT.
      return {&type.element() == &records::TypeOf<uint8_t>() ? "BLOB" : "TEXT"};
    default:
      return {"TEXT"};
  }
}

/// What stands in the parentheses of extends(...).
std::optional<std::string_view> ExtendsPrefix(std::string_view word) {
  // For extends('depot_') the parenthesis is at 7 and the length is 17, so 8 characters are taken
  // from position 8 and the quotes trimmed, leaving depot_. A bare extends yields no prefix, but
  // extends() yields an empty one, which still makes extend rename and demote keys.
  const size_t open = word.find('(');
  if (open == std::string_view::npos || !word.ends_with(')')) {
    return std::nullopt;
  }
  return text::Trim(word.substr(open + 1, word.size() - open - 2), "'\"");
}

class RecordMapper {
 public:
  RecordMapper(const records::Type& record, const Dialect& dialect, const IMapper& columnMapper)
      : record(record), dialect(dialect), columnMapper(columnMapper) {
    mapping.Table.Type = &record;
  }

  // Callable on an rvalue only, because the mapping is moved out and the mapper is spent
  // afterwards.
  Result<Mapping> Map() && {
    for (const records::Field& field : record.fields) {
      TRY(mapField(field));
    }
    // Keys brought in by embedded or extended records count too, so a candidate loses to them as
    // well as to a tagged field.
    if (!keyCandidate.empty() && mapping.Table.PrimaryKeys.empty()) {
      Column& key = *mapping.Table.GetColumn(keyCandidate);
      key.IsPrimaryKey = true;
      key.IsAutoIncrement = true;
      key.Nullable = false;
      // AddColumn noted keys when the column was added, before these flags were set, so the
      // table's own lists have to be filled in here.
      mapping.Table.PrimaryKeys = {key.Name};
      mapping.Table.AutoIncrement = key.Name;
    }
    // Own wishes follow those of the extended records, and nocache follows cache, so where both
    // are present nocache comes last.
    if (hasCacheTag) {
      mapping.CacheWishes.push_back({&record, true});
    }
    if (hasNoCacheTag) {
      mapping.CacheWishes.push_back({&record, false});
    }
    return std::move(mapping);
  }

 private:
  Result<> mapField(const records::Field& field) {
    const std::vector<std::string_view> words = SplitTag(field.tags.orm);
    if (words.empty()) {
      if (field.IsEmbedded() && field.type().kind == Kind::Record) {
        return extend(field, std::nullopt);
      }
      addUntagged(field);
      return {};
    }
    if (words.front() == "-") {
      return {};
    }
    if (text::AsciiStartsWithFold(words.front(), "extends")) {
      return extend(field, ExtendsPrefix(words.front()));
    }
    return addTagged(field, words);
  }

  void addUntagged(const records::Field& field) {
    Column column{
        .Name = columnMapper.Obj2Table(field.name), .FieldName = std::string(field.name), .Field = {record, field}};
    column.SQLType = IsConversion(WithoutOptional(field.type())) ? SQLType{"TEXT"} : SQLTypeOf(field);
    column.Length = column.SQLType.DefaultLength;
    // The declared type is tested without unwrapping, so an optional int64_t named Id does not
    // become the key.
    if (field.type().kind == Kind::Int64 && !field.tags.machineInt && text::AsciiEqualFold(field.name, "id")) {
      keyCandidate = column.Name;
    }
    add(std::move(column));
  }

  Result<> addTagged(const records::Field& field, std::span<const std::string_view> words) {
    Tag tag = TRY(ReadTag(field.name, words));
    Column& column = tag.Column;
    column.FieldName = field.name;
    column.Field = {record, field};
    if (column.SQLType.Name.empty()) {
      column.SQLType = SQLTypeOf(field);
    }
    // Called for its effect on the column, since a type such as SERIAL can turn it into a key. It
    // must therefore precede the length default, the Nullable rule and add, which read what it may
    // have changed.
    dialect.AdjustedType(column);
    if (column.Length == 0) {
      column.Length = column.SQLType.DefaultLength;
    }
    if (column.Name.empty()) {
      column.Name = columnMapper.Obj2Table(field.name);
    }
    if (tag.IsUnique || tag.IsIndex) {
      // The index takes the column's name, so this has to wait until the name is settled. With
      // both words present unique wins, and a single index results.
      column.Indexes[column.Name] = tag.IsUnique ? IndexType::Unique : IndexType::Index;
    }
    column.Nullable = column.Nullable && !column.IsAutoIncrement;
    hasCacheTag |= tag.HasCacheTag;
    hasNoCacheTag |= tag.HasNoCacheTag;
    add(std::move(column));
    return {};
  }

  Result<> extend(const records::Field& field, std::optional<std::string_view> prefix) {
    const records::Type& innerType = WithoutOptional(field.type());
    if (innerType.kind != Kind::Record) {
      // A tagged field that holds no record, such as a vector of records, adds no column and
      // causes no error.
      return {};
    }
    // The inner record is mapped completely, so its implicit key is already flagged when its
    // columns are copied.
    Mapping inner = TRY(MapRecord(innerType, dialect, columnMapper));
    for (Column column : inner.Table.Columns()) {
      column.FieldName = text::Concat(field.name, ".", column.FieldName);
      column.Field = column.Field.Through(record, field);
      if (prefix) {
        column.Nullable = field.type().kind == Kind::Optional;
        // With the prefix depot_, the inner key id takes the name of the field, Depot, and stops
        // being a key, while city becomes depot_city. Without a prefix, names and keys stay as
        // they are, which is how a base class keeps its id.
        column.Name = column.IsPrimaryKey ? std::string(field.name) : text::Concat(*prefix, column.Name);
        column.IsPrimaryKey = false;
      }
      // A nullable column cannot identify a row of the outer table, so it gives up both roles,
      // with or without a prefix.
      if (column.Nullable) {
        column.IsAutoIncrement = false;
        column.IsPrimaryKey = false;
      }
      add(std::move(column));
    }
    mapping.CacheWishes.insert(mapping.CacheWishes.end(), inner.CacheWishes.begin(), inner.CacheWishes.end());
    return {};
  }

  /// Columns that name the same index share it; the first decides its type.
  void add(Column column) {
    for (const auto& [name, type] : column.Indexes) {
      // extend renames columns before they arrive here, so the index lists the outer names: an
      // inner city indexed as located is entered as depot_city.
      Index& index = mapping.Table.Indexes.try_emplace(name, Index{.Name = name, .Type = type}).first->second;
      index.Cols.push_back(column.Name);
    }
    mapping.Table.AddColumn(std::move(column));
  }

  const records::Type& record;
  const Dialect& dialect;
  const IMapper& columnMapper;
  Mapping mapping;
  // Holds a name rather than a pointer, because adding further columns may move the stored ones.
  std::string keyCandidate;
  bool hasCacheTag = false;
  bool hasNoCacheTag = false;
};

}  // namespace

Result<Mapping> MapRecord(const records::Type& record, const Dialect& dialect, const IMapper& columnMapper) {
  // An optional record is refused here too; extend unwraps its field's type before calling.
  if (record.kind != Kind::Record) {
    return errors::Format("%s is no record: %w", records::TypeName(record), ErrUnSupportedType);
  }
  return RecordMapper(record, dialect, columnMapper).Map();
}

}  // namespace lumeris::brelko
