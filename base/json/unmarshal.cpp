/*
 * Fills typed program values from JSON, guided by run-time type descriptions. The entry points
 * wrap a token reader in a `Decoder`, which walks the input and the target together and recurses
 * through `Decode`, so that a type's own hook takes over wherever one exists. A syntax error stays
 * in the reader and ends the walk, while a value of the wrong kind is noted and skipped, and the
 * rest is still stored. A failed call can therefore leave a partly filled target.
 */
#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/json/json.h"
#include "base/records/keyed_fields.h"
#include "base/records/map_keys.h"
#include "base/text/numbers.h"
#include "base/text/unicode.h"
#include "base/time/time.h"

namespace lumeris::json {
namespace {

using records::KeyedField;
using records::Ref;
using TypeKind = records::Kind;

/// The kind of JSON value that a type without a hook is read from; null if there is none.
Kind KindFor(TypeKind kind) {
  switch (kind) {
    case TypeKind::Bool:
      return Kind::Bool;
    case TypeKind::Text:
    case TypeKind::Bytes:
    case TypeKind::Time:
      return Kind::String;
    case TypeKind::Array:
    case TypeKind::List:
      return Kind::Array;
    case TypeKind::Map:
    case TypeKind::Record:
      return Kind::Object;
    case TypeKind::Opaque:
      return Kind::Null;
    default:
      return Kind::Number;
  }
}

// An exact match anywhere in the list goes before one that ignores case: with fields "ID" and
// "id", the key "id" finds the second and "Id" the first.
const KeyedField* FieldFor(const std::vector<KeyedField>& fields, std::string_view key) {
  auto found = std::ranges::find(fields, key, &KeyedField::Key);
  if (found == fields.end()) {
    found = std::ranges::find_if(fields, [key](const KeyedField& field) { return text::EqualFold(field.Key, key); });
  }
  return found != fields.end() ? &*found : nullptr;
}

bool StoreNumber(Ref target, std::string_view literal) {
  // Parsed at its own width, since going through double could round twice.
  if (target.type->kind == TypeKind::Float32) {
    const Result<float> number = text::ParseFloat32(literal);
    if (number) {
      records::SetFloat(target, *number);
    }
    return number.Ok();
  }
  if (target.type->kind == TypeKind::Float64) {
    const Result<double> number = text::ParseFloat(literal);
    if (number) {
      records::SetFloat(target, *number);
    }
    return number.Ok();
  }
  return records::SetFromText(target, literal);
}

class Decoder {
 public:
  explicit Decoder(Reader& reader) : reader(reader) {}

  void Decode(Ref target) {
    // The hook comes before the test for null, so a type with a hook has to deal with null itself.
    if (target.type->hooks.ReadJSON == nullptr) {
      DecodeWithoutHook(target);
    } else if (const Result<> read = target.type->hooks.ReadJSON(target.value, reader); !read) {
      reader.Fail(read.Err());
    }
  }

  void DecodeWithoutHook(Ref target) {
    if (reader.SkipNull()) {
      ApplyNull(target);
      return;
    }
    if (target.type->kind == TypeKind::Optional) {
      Decode(records::OwnValue(target));
      return;
    }
    const Kind found = reader.Peek();
    // After a failure `Peek` gives null, which is also what `KindFor` gives for an opaque type;
    // without this test such a target would be decoded as a record.
    if (reader.Failed()) {
      return;
    }
    if (found != KindFor(target.type->kind)) {
      Mismatch(KindName(found), *target.type);
      // Taking the value that did not fit keeps the reader in step, so that its siblings are still
      // read.
      reader.Skip();
      return;
    }
    DecodeMatching(found, target);
  }

  // A syntax error outranks a mismatch, even an earlier one.
  Result<> Status() const { return reader.Failed() ? reader.Status() : firstMismatch; }

 private:
  /// Where a value lies in its parent: under a field's key, at an index, or under some key of a map.
  struct Step {
    std::string_view key;
    size_t index = 0;
    bool inList = false;
  };

  static void ApplyNull(Ref target) {
    const records::Type& type = *target.type;
    // Types without a length function, and arrays, keep their present content on null; the others
    // are reset.
    if (type.length == nullptr || type.kind == TypeKind::Array) {
      return;
    }
    type.reset(target.value);
    // For an optional within an optional, null belongs to the inner one, so the outer one is given
    // an element again after the reset.
    if (type.kind == TypeKind::Optional && type.element().kind == TypeKind::Optional) {
      type.append(target.value);
    }
  }

  void DecodeAt(Step step, Ref target) {
    path.push_back(step);
    Decode(target);
    path.pop_back();
  }

  void DecodeMatching(Kind found, Ref target) {
    switch (found) {
      case Kind::Bool:
        *static_cast<bool*>(target.value) = reader.ReadBool();
        break;
      case Kind::Number:
        if (!StoreNumber(target, reader.ReadNumber())) {
          Mismatch("this number", *target.type);
        }
        break;
      case Kind::String:
        DecodeString(target);
        break;
      case Kind::Array:
        DecodeList(target);
        break;
      default:
        target.type->kind == TypeKind::Map ? DecodeMap(target) : DecodeRecord(target);
    }
  }

  void DecodeString(Ref target) {
    const std::string_view text = reader.ReadString();
    if (target.type->kind == TypeKind::Text) {
      *static_cast<std::string*>(target.value) = text;
    } else if (target.type->kind == TypeKind::Bytes) {
      if (const Result<std::string> bytes = crypto::Base64Decode(text)) {
        *static_cast<Bytes*>(target.value) = ToBytes(*bytes);
      } else {
        Mismatch("a string that is not base64", *target.type);
      }
    } else if (const Result<Time> time = Time::Parse(layouts::RFC3339, text)) {
      *static_cast<Time*>(target.value) = *time;
    } else {
      Mismatch("a string that is no RFC 3339 time", *target.type);
    }
  }

  void DecodeList(Ref list) {
    const records::Type& type = *list.type;
    // Old content goes first, so a list is replaced, whereas maps and records are merged into. An
    // array of length 2 given [7, 8, 9] takes 7 and 8, and the 9 is skipped.
    type.reset(list.value);
    reader.BeginArray();
    for (size_t index = 0; reader.NextItem(); ++index) {
      const Step step{.index = index, .inList = true};
      if (type.kind == TypeKind::List) {
        DecodeAt(step, {type.element(), type.append(list.value)});
      } else if (index < type.length(list.value)) {
        DecodeAt(step, {type.element(), type.at(list.value, index)});
      } else {
        reader.Skip();
      }
    }
  }

  void DecodeMap(Ref map) {
    reader.BeginObject();
    while (const std::optional<std::string_view> found = reader.NextKey()) {
      // The reader's view of the key ends with its next call, but the step in `path` still needs
      // the key while the value is decoded.
      const std::string key(*found);
      if (const Ref element = records::NewEntry(map, key); element.value != nullptr) {
        DecodeAt({.key = key}, element);
      } else {
        Mismatch("a key", map.type->key());
        reader.Skip();
      }
    }
  }

  void DecodeRecord(Ref record) {
    const std::vector<KeyedField>& fields = records::KeyedFields(*record.type, records::Naming::Json);
    reader.BeginObject();
    while (const std::optional<std::string_view> key = reader.NextKey()) {
      if (const KeyedField* field = FieldFor(fields, *key)) {
        // The step takes the field's own key, which outlasts the reader's calls. Fields that the
        // input does not name keep their values.
        DecodeAt({.key = field->Key}, field->Reach(record));
      } else {
        reader.Skip();
      }
    }
  }

  /// The value itself is not quoted: it may be a secret.
  void Mismatch(std::string_view found, const records::Type& wanted) {
    if (!firstMismatch) {
      return;
    }
    std::string where;
    // The steps "a", 2 and "b" give a[2].b: a dot goes only before a key that has something in
    // front of it.
    for (const Step& step : path) {
      where += step.inList ? text::Format("[%d]", step.index) : text::Format(where.empty() ? "%s" : ".%s", step.key);
    }
    firstMismatch = errors::Format("json: cannot read %s into %s%s", found, records::TypeName(wanted),
                                   where.empty() ? "" : text::Format(" at %q", where));
  }

  Reader& reader;
  std::vector<Step> path;
  Result<> firstMismatch;
};

}  // namespace

Result<> Value::ReadJSON(Reader& reader) {
  Value value = reader.ReadValue();
  // Checked before the assignment, so a failed read leaves the old value in place.
  TRY(reader.Status());
  *this = std::move(value);
  return {};
}

Result<> Raw::ReadJSON(Reader& reader) {
  Text = reader.ReadRaw();
  return reader.Status();
}

Result<> Read(Reader& reader, Target target) {
  Decoder decoder(reader);
  decoder.Decode(target);
  return decoder.Status();
}

// Passes over the hook of the target itself only, so that hook can call this without endless
// recursion; nested values still go through theirs.
Result<> ReadWithoutHook(Reader& reader, Target target) {
  Decoder decoder(reader);
  decoder.DecodeWithoutHook(target);
  return decoder.Status();
}

Result<> Unmarshal(std::string_view text, Target target, Numbers numbers) {
  Reader reader(text, numbers);
  if (reader.AtEnd()) {
    return ErrEmpty;
  }
  Decoder decoder(reader);
  decoder.Decode(target);
  // Anything but white space after the value is a failure, yet the target is filled by then: "1 2"
  // read into an integer stores 1 and returns an error.
  reader.ExpectEnd();
  return decoder.Status();
}

Result<> UnmarshalFirst(io::Reader& stream, Target target, Numbers numbers) {
  Reader reader(stream, numbers);
  if (reader.AtEnd()) {
    TRY(reader.Status());
    return ErrEmpty;
  }
  return Read(reader, target);
}

Result<> FromValue(const Value& value, Target target) {
  return Unmarshal(TRY(Marshal(value, {.Escape = Escaping::Plain})), target);
}

}  // namespace lumeris::json
