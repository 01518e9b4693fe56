/*
 * Turns described values into XML and back through an intermediate JSON text. On the way out, a
 * writer walks the JSON of the value once and emits elements as it reads, needing no type. On the
 * way in, the parsed tree of elements is rewritten as JSON under the guidance of the target's
 * type, because XML alone does not tell a list of one from a single value, or a number from a
 * text. The JSON decoder then fills the target.
 */
#include "base/xml/records.h"

#include <algorithm>
#include <map>
#include <vector>

#include "base/json/json.h"
#include "base/records/keyed_fields.h"
#include "base/text/html.h"
#include "base/text/strings.h"
#include "base/xml/xml.h"

// Both ways lead over JSON, which knows how each type is written and read.

namespace lumeris::xml {
namespace {

constexpr std::string_view ItemName = "item";

// Bytes from 0x80 up are negative as signed char and count as part of a name, so UTF-8 names pass
// undecoded. A colon is refused. The test for emptiness has to come before text[0] is read, since
// all_of holds for an empty text.
bool IsName(std::string_view text) {
  const auto isNameByte = [](char byte) {
    return text::IsAsciiLetter(byte) || text::IsAsciiDigit(byte) || static_cast<signed char>(byte) < 0 ||
           std::string_view("-._").contains(byte);
  };
  return std::ranges::all_of(text, isNameByte) && !text.empty() && !text::IsAsciiDigit(text[0]) && text[0] != '-' &&
         text[0] != '.';
}

class DocumentWriter {
 public:
  explicit DocumentWriter(json::Reader& reader) : reader(reader) {}

  Result<std::string> Write() {
    TRY(WriteElement("root"));
    // The loops below stop when the reader yields nothing more and do not ask why, so a failure of
    // the reader surfaces here.
    TRY(reader.Status());
    return std::move(out);
  }

 private:
  Result<> WriteMember(std::string_view name) {
    // An array gets no element of its own: its name is repeated for each item. An empty array
    // therefore leaves no trace in the document.
    if (reader.Peek() != json::Kind::Array) {
      return WriteElement(name);
    }
    reader.BeginArray();
    while (reader.NextItem()) {
      TRY(WriteElement(name));
    }
    return {};
  }

  Result<> WriteElement(std::string_view name) {
    if (!IsName(name)) {
      return errors::Format("xml: %q can't be the name of an element", name);
    }
    // A null writes nothing, not even an empty element, which would read back as an empty text.
    if (reader.SkipNull()) {
      return {};
    }
    out.append("<").append(name).append(">");
    TRY(WriteContent());
    out.append("</").append(name).append(">");
    return {};
  }

  Result<> WriteContent() {
    switch (reader.Peek()) {
      case json::Kind::Object:
        reader.BeginObject();
        while (const auto key = reader.NextKey()) {
          // The name is copied because the closing tag needs it after the reader has moved on.
          TRY(WriteMember(std::string(*key)));
        }
        return {};
      case json::Kind::Array:
        // Reached only for an array at the top or directly inside another one, as WriteMember
        // unrolls those that belong to a key.
        return WriteMember(ItemName);
      case json::Kind::String:
        return WriteText(reader.ReadString());
      default:
        // Numbers and booleans are spelled alike in both formats and hold nothing to escape. Null
        // was dealt with in WriteElement.
        out += reader.ReadRaw();
        return {};
    }
  }

  Result<> WriteText(std::string_view text) {
    // Without the cast to unsigned, bytes of UTF-8 sequences would be negative where char is
    // signed, and would pass for control characters.
    const auto isForbidden = [](char byte) {
      return static_cast<unsigned char>(byte) < ' ' && !std::string_view("\t\n\r").contains(byte);
    };
    if (std::ranges::any_of(text, isForbidden)) {
      return errors::Format("xml: %q holds a control character", text);
    }
    // Escaping comes first, or the ampersand of the inserted reference would be escaped too.
    out += text::ReplaceAll(text::EscapeHtml(text), "\r", "&#13;");  // Readers take a bare one for a line feed.
    return {};
  }

  json::Reader& reader;
  std::string out;
};

using Group = std::vector<const Element*>;

// The keys and pointers refer into the element, which must outlive the map and stay unchanged.
// Names come out sorted, while the elements of one name keep the order of the document. No group
// is empty.
std::map<std::string_view, Group> GroupByName(const Element& element) {
  std::map<std::string_view, Group> groups;
  for (const Element& child : element.Children) {
    groups[child.Name].push_back(&child);
  }
  return groups;
}

void ToJSON(json::Writer& writer, const records::Type& type, const Element& element);

bool IsList(const records::Type& type) {
  return type.kind == records::Kind::List || type.kind == records::Kind::Array;
}

void ListToJSON(json::Writer& writer, const records::Type& list, const Group& items) {
  writer.BeginArray();
  for (const Element* item : items) {
    ToJSON(writer, list.element(), *item);
  }
  writer.EndArray();
}

/// All elements of one name below a parent.
void GroupToJSON(json::Writer& writer, const records::Type& type, const Group& group) {
  // Unwrapped before the test for a list, so that an optional list still receives the whole group.
  if (type.kind == records::Kind::Optional) {
    GroupToJSON(writer, type.element(), group);
  } else if (IsList(type)) {
    ListToJSON(writer, type, group);
  } else {
    // Where the type holds a single value, the last of several elements of that name wins.
    ToJSON(writer, type, *group.back());
  }
}

/// A value whose type can be anything, such as a dynamic document.
void AnyToJSON(json::Writer& writer, const Element& element) {
  // With no type to consult, a leaf stays a string: the text 1 becomes "1", not a number. Once an
  // element has children, its own text is dropped.
  if (element.Children.empty()) {
    writer.String(element.Text);
    return;
  }
  writer.BeginObject();
  for (const auto& [name, group] : GroupByName(element)) {
    writer.Key(name);
    // One element gives a plain value and several give an array, so the shape depends on how often
    // the name occurs.
    if (group.size() == 1) {
      AnyToJSON(writer, *group.front());
      continue;
    }
    writer.BeginArray();
    for (const Element* item : group) {
      AnyToJSON(writer, *item);
    }
    writer.EndArray();
  }
  writer.EndObject();
}

void RecordToJSON(json::Writer& writer, const records::Type& record, const Element& element) {
  const std::map<std::string_view, Group> groups = GroupByName(element);
  writer.BeginObject();
  // Walks the fields of the type rather than the children, which drops unknown elements. A field
  // without an element gets no key at all, so the decoder does not touch it.
  for (const records::KeyedField& field : records::KeyedFields(record, records::Naming::Json)) {
    if (const auto group = groups.find(field.Key); group != groups.end()) {
      GroupToJSON(writer.Key(field.Key), field.Path.back()->type(), group->second);
    }
  }
  writer.EndObject();
}

void MapToJSON(json::Writer& writer, const records::Type& map, const Element& element) {
  writer.BeginObject();
  for (const auto& [name, group] : GroupByName(element)) {
    GroupToJSON(writer.Key(name), map.element(), group);
  }
  writer.EndObject();
}

void ToJSON(json::Writer& writer, const records::Type& type, const Element& element) {
  using enum records::Kind;
  // A type with its own JSON hook may expect any shape, so its kind is no guide and this test
  // precedes the switch.
  if (type.hooks.ReadJSON != nullptr || type.kind == Opaque) {
    return AnyToJSON(writer, element);
  }
  switch (type.kind) {
    case Optional:
      return ToJSON(writer, type.element(), element);
    case Record:
      return RecordToJSON(writer, type, element);
    case Map:
      return MapToJSON(writer, type, element);
    case List:
    case Array: {
      // Each child counts as an item here, whatever its name.
      Group items;
      for (const Element& child : element.Children) {
        items.push_back(&child);
      }
      return ListToJSON(writer, type, items);
    }
    case Text:
    case Bytes:
    case Time:
      writer.String(element.Text);
      return;
    default:
      // Space around a number or boolean is dropped, unlike in the texts above. An empty element
      // becomes null, since nothing at all would not be valid JSON.
      const std::string_view literal = text::TrimSpace(element.Text);
      literal.empty() ? writer.Null() : writer.Raw(literal);
  }
}

}  // namespace

Result<std::string> Marshal(records::ConstRef value) {
  const std::string json = TRY(json::Marshal(value));
  json::Reader reader(json);
  return DocumentWriter(reader).Write();
}

// The target serves only for its type until the last step, so a document that fails to parse
// leaves it untouched.
Result<> Unmarshal(std::string_view document, records::Ref target) {
  const Element root = TRY(Parse(document));
  json::Writer writer;
  ToJSON(writer, *target.type, root);
  return json::Unmarshal(TRY(writer.Finish()), target);
}

}  // namespace lumeris::xml
