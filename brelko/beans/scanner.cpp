/*
 * Turns result rows into beans. The constructor matches the columns with fields once and picks a
 * conversion for each, so that Scan only walks the targets for every row: values of the field's
 * own kind are stored at once, and the others go through SetField to a hook, JSON, a related row
 * or the text form. AfterLoad is a separate step for a bean that Scan has filled. MayQuery tells
 * whether either step can run queries, and ResultSet can read its rows ahead to free the
 * connection for them.
 */
#include "brelko/beans/scanner.h"

#include <algorithm>

#include "brelko/beans/bean_access.h"
#include "brelko/beans/convert.h"
#include "brelko/beans/row_values.h"
#include "brelko/engine.h"
#include "brelko/session/reads.h"

namespace lumeris::brelko {
namespace {

using records::Kind;
using records::Ref;

/// The field, or what an optional one holds, as the type that its kind promises.
template <class T>
T& Held(Ref field) {
  return *static_cast<T*>(field.type->kind == Kind::Optional ? MakePointee(field).value : field.value);
}

bool HoldsBytes(const sql::Value& raw) {
  return raw.Kind() == sql::Kind::Text || raw.Kind() == sql::Kind::Bytes;
}

/// Stores a value whose kind is the field's own, which is nearly every value. False for the others.
bool SetDirectly(Kind kind, Ref field, const sql::Value& raw) {
  switch (raw.Kind()) {
    case sql::Kind::Int:
      if (kind == Kind::Int64) {
        Held<int64_t>(field) = raw.Int();
        return true;
      }
      // Only 0 and 1 fall through to be read as booleans. A 2 is refused here and goes on to the
      // text conversion, which reports the error.
      if (kind != Kind::Bool || (raw.Int() != 0 && raw.Int() != 1)) {
        return false;
      }
      [[fallthrough]];
    case sql::Kind::Bool:
      if (kind == Kind::Bool) {
        Held<bool>(field) = raw.Bool();
      }
      return kind == Kind::Bool;
    case sql::Kind::Text:
      if (kind == Kind::Text) {
        Held<std::string>(field) = raw.Text();
      }
      return kind == Kind::Text;
    case sql::Kind::Float:
      if (records::IsFloat(kind)) {
        records::SetFloat(MakePointee(field), raw.Float());
      }
      return records::IsFloat(kind);
    default:
      return false;
  }
}

}  // namespace

// Members are initialised in the order of their declaration. The processors are looked up through
// `table`, which has taken over `mapped` by then, so `table` must stay declared before them.
Scanner::Scanner(Operation& operation, TablePtr mapped, std::span<const sql::Column> columns)
    : operation(operation),
      engine(operation.GetEngine()),
      table(std::move(mapped)),
      processors(Processors::Of(*table->Type)),
      columns(columns),
      beforeClosures(operation.State().BeforeClosures),
      afterClosures(operation.State().AfterClosures) {
  targets.reserve(columns.size());
  // Most results list the table's columns in their order, and for as long as one does there is nothing to search.
  const std::vector<Column>& own = table->Columns();
  bool inOrder = true;
  for (size_t position = 0; position < columns.size(); ++position) {
    const std::string& name = columns[position].Name;
    // Once false, this stays false. With the table's columns a, b and a result of b, b, the first
    // b is found by search; the second stands at its own position again, but its field is already
    // taken.
    inOrder = inOrder && position < own.size() && own[position].Name == name;
    if (const Column* column = inOrder ? &own[position] : FreeColumn(name)) {
      targets.push_back({position, column, ConversionOf(*column), WithoutOptional(column->Field.FieldType()).kind});
    }
  }
  if (operation.Statement.UseCascade) {
    // Each related row is fetched by an operation with a statement of its own, which leaves the
    // outer one untouched. Its cascade is off, so loading stops one level down and records that
    // refer to each other cannot recurse.
    cascade = [&operation](Ref related, const sql::Value& key) {
      Operation lookup(operation.GetSession(), Statement(operation.GetEngine()));
      lookup.Statement.IdParam = PK{key};
      lookup.Statement.UseCascade = false;
      return GetRow(lookup, related);
    };
  }
}

// In a join the second column called id goes to the second field called so.
const Column* Scanner::FreeColumn(std::string_view name) const {
  // The search also ends when the table has no further column of that name: null is never among
  // the targets, so it is returned.
  for (size_t occurrence = 0;; ++occurrence) {
    const Column* column = table->GetColumnIdx(name, occurrence);
    if (std::ranges::find(targets, column, &Target::Column) == targets.end()) {
      return column;
    }
  }
}

// The first match wins. A type that converts itself does so even in a JSON column, and a record
// with a Scan hook is not taken for a related row.
Scanner::Conversion Scanner::ConversionOf(const Column& column) {
  const records::Type& type = WithoutOptional(column.Field.FieldType());
  if (IsConversion(type)) {
    return Conversion::FromDB;
  }
  if (column.SQLType.IsJson()) {
    return Conversion::JSON;
  }
  if (type.hooks.Scan != nullptr) {
    return Conversion::ScanHook;
  }
  return type.kind == Kind::Record ? Conversion::Related : Conversion::Plain;
}

// A related field counts only while `cascade` is set, since without it no lookup can be made.
bool Scanner::MayQuery() const {
  const auto isRelated = [](const Target& target) { return target.Conversion == Conversion::Related; };
  return (cascade && std::ranges::any_of(targets, isRelated)) || processors.AfterLoadWithSession != nullptr;
}

// Targets stand in the order of the result, so of several key columns this gives the one that the
// result lists first.
std::optional<size_t> Scanner::KeyPosition() const {
  const auto key = std::ranges::find_if(targets, [](const Target& target) { return target.Column->IsPrimaryKey; });
  return key != targets.end() ? std::optional(key->Position) : std::nullopt;
}

Result<> Scanner::Scan(std::span<const sql::Value> row, Ref bean) const {
  for (const BeanClosure& closure : beforeClosures) {
    closure(bean);
  }
  if (processors.BeforeSet == nullptr && processors.AfterSet == nullptr) {
    return SetFields(row, bean);
  }
  // BeforeSet may replace cells, so the steps work on a copy of the row, made only for types that
  // have such a step. They see every column, also those without a field.
  sql::Values cells(row.begin(), row.end());
  const auto showCells = [&](Processors::CellStep step) {
    for (size_t i = 0; step != nullptr && i < cells.size(); ++i) {
      step(bean.value, columns[i].Name, cells[i]);
    }
  };
  showCells(processors.BeforeSet);
  // The result is kept rather than returned at once, because AfterSet runs even when a conversion
  // has failed.
  const Result<> converted = SetFields(cells, bean);
  showCells(processors.AfterSet);
  return converted;
}

void Scanner::AfterLoad(Ref bean) const {
  for (const BeanClosure& closure : afterClosures) {
    closure(bean);
  }
  if (processors.AfterLoad != nullptr) {
    processors.AfterLoad(bean.value);
  }
  if (processors.AfterLoadWithSession != nullptr) {
    processors.AfterLoadWithSession(bean.value, operation.GetSession());
  }
}

Result<> Scanner::SetFields(std::span<const sql::Value> row, Ref bean) const {
  for (const Target& target : targets) {
    const Ref field = target.Column->Field.In(bean);
    const sql::Value& raw = row[target.Position];
    // NULL is skipped before any conversion is chosen, so a Scan hook of a field never sees it and
    // no related row is looked up for it.
    const bool done = raw.IsNull() || (target.Conversion == Conversion::Plain && SetDirectly(target.Kind, field, raw));
    if (!done) {
      TRY(SetField(target, field, raw));
    }
  }
  return {};
}

Result<> Scanner::SetField(const Target& target, Ref field, const sql::Value& raw) const {
  switch (target.Conversion) {
    case Conversion::FromDB:
      return SetFromText(target, field, raw);
    case Conversion::JSON:
      return SetFromJSON(target, field, raw);
    case Conversion::ScanHook: {
      const Ref held = MakePointee(field);
      // A failing hook does not fail the row yet: its error is logged and the text form gets a
      // try, whose result then counts.
      const Result<> scanned = held.type->hooks.Scan(held.value, raw);
      if (scanned) {
        return {};
      }
      engine.Logger().Error("value scanner error:", scanned.Err());
      return SetFromText(target, held, raw);
    }
    case Conversion::Related:
      // Only a record held by value is loaded here. An optional one goes by way of the text form,
      // with `cascade` handed along.
      if (cascade && field.type->kind == Kind::Record) {
        return LoadRelated(engine, field, TRY(AsKind(raw)), cascade);
      }
      return SetFromText(target, field, raw);
    case Conversion::Plain:
      break;
  }
  return SetPlain(target, field, raw);
}

Result<> Scanner::SetPlain(const Target& target, Ref field, const sql::Value& raw) const {
  if (target.Kind == Kind::Time) {
    // The time is read before `Held` is called, which would fill an empty optional; a failed read
    // leaves it empty.
    const Time time = TRY(ReadTime(target, raw));
    Held<Time>(field) = time;
    return {};
  }
  if (raw.Kind() == sql::Kind::Int && (records::IsSigned(target.Kind) || records::IsUnsigned(target.Kind))) {
    // The cause is wrapped along with the column's name, so a caller can still recognise a range
    // error, such as 300 for an int8_t.
    TRY_OR(Int64ToIntValue(raw.Int(), field),
           errors::Format("arg %v as int: %w", columns[target.Position].Name, error));
    return {};
  }
  if (raw.Kind() == sql::Kind::Bytes && (target.Kind == Kind::Bytes || IsByteArray(WithoutOptional(*field.type)))) {
    // Not by way of the text form, which spells the single byte 0 as a digit.
    if (!target.Column->SQLType.IsText() && target.Kind == Kind::Bytes) {
      Held<Bytes>(field) = ToBytes(raw.Text());
      return {};
    }
    return Bytes2Value(engine, *target.Column, field, raw.Text(), cascade);
  }
  return SetFromText(target, field, raw);
}

Result<> Scanner::SetFromJSON(const Target& target, Ref field, const sql::Value& raw) const {
  if (!HoldsBytes(raw)) {
    return errors::Format("unsupported database data type: %s %v", columns[target.Position].Name, KindName(raw.Kind()));
  }
  // A text field gets the document undecoded, so a stored "a" keeps its quotes and is three
  // characters long.
  if (target.Kind == Kind::Text && !raw.Text().empty()) {
    Held<std::string>(field) = raw.Text();
    return {};
  }
  return DecodeJSON(engine, raw.Text(), field);
}

Result<> Scanner::SetFromText(const Target& target, Ref field, const sql::Value& raw) const {
  return Bytes2Value(engine, *target.Column, field, Value2String(raw), cascade);
}

// Text is parsed, an integer counts as Unix seconds, and a driver's time is used as it is or moved
// to the column's zone. Times from the last two come back in the engine's location.
Result<Time> Scanner::ReadTime(const Target& target, const sql::Value& raw) const {
  if (HoldsBytes(raw)) {
    Result<Time> parsed = Str2Time(engine, *target.Column, raw.Text());
    if (!parsed) {
      engine.Logger().Error("byte2Time error:", parsed.Err());
    }
    return parsed;
  }
  if (raw.Kind() == sql::Kind::Int) {
    return Time::FromUnix(raw.Int()).In(engine.GetTZLocation());
  }
  if (raw.Kind() != sql::Kind::Time) {
    return errors::Format("rawValueType is %v, value is %v", KindName(raw.Kind()), raw);
  }
  // A time without a zone is read in the column's zone; any other value is an instant already.
  Time time = raw.Instant();
  // The clock reading is kept and the instant moves: 12:00 in a zone two hours ahead of UTC
  // becomes 10:00 UTC. The zero time is left out, as the shift would make it a time like any
  // other.
  if (const Zone& zone = engine.ZoneOf(*target.Column); raw.IsZoneless() && &zone != &Zone::UTC() && !time.IsZero()) {
    engine.Logger().Debugf("empty zone key[%v] : %v | zone: %v | location: %+v\n", columns[target.Position].Name, time,
                           "", time.Location().Name());
    time = Time::FromCivil(time.ToCivil(), zone);
  }
  return time.In(engine.GetTZLocation());
}

Result<> ResultSet::Buffer() {
  buffered = TRY(rows.All());
  return {};
}

// `delivered` is raised before the row is read, and `Row` takes the one at `delivered - 1`. So
// `Row` is valid only after a `Next` that returned true.
Result<bool> ResultSet::Next() {
  if (!buffered) {
    return rows.Next();
  }
  if (delivered == buffered->size()) {
    return false;
  }
  ++delivered;
  return true;
}

}  // namespace lumeris::brelko
