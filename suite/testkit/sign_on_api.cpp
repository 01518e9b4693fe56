/*
 * Reads a text description of a REST API into operations and record types, then uses it to look up
 * requests, check JSON values and make samples. A type is itself a text: a built-in name, a
 * record's name, "[T]" for a list or "{T}" for an object with free keys. Objection and Sample take
 * such texts apart recursively. The constructor loads everything from a relative path, and the
 * lookups change nothing afterwards.
 */
#include "suite/testkit/sign_on_api.h"

#include <algorithm>

#include "base/os/file.h"
#include "base/text/strings.h"

namespace lumeris::suite::testkit {
namespace {

bool IsList(std::string_view type) {
  return type.starts_with('[');
}

bool IsObject(std::string_view type) {
  return type.starts_with('{');
}

/// Of a list or an object.
std::string_view ElementType(std::string_view type) {
  // "[[text]]" gives "[text]", and "{int32}" gives "int32".
  return type.substr(1, type.size() - 2);
}

bool IsEmpty(const json::Value& value) {
  return value.IsNull() || value == json::Value(false) || value == json::Value(0) || value == json::Value("") ||
         ((value.IsArray() || value.IsObject()) && value.Size() == 0);
}

}  // namespace

SignOnAPI::SignOnAPI() {
  // Points to the keys of the record named last. Map nodes don't move, so it stays valid as
  // records are added, but a line of keys must come after some record's name.
  std::vector<Key>* record = nullptr;
  for (const std::string& line : text::Split(MUST(os::ReadFile("suite/testkit/testdata/sign_on_api.txt")), "\n")) {
    // Tested first, so a "#" line that contains " /" comes here too, and AddOperation drops it.
    if (line.contains(" /")) {
      AddOperation(line);
    } else if (line.starts_with("  ")) {
      AddKeys(*record, line);
    } else if (!line.empty() && line[0] != '#') {
      record = &records[line];
    }
  }
}

void SignOnAPI::AddOperation(std::string_view line) {
  if (line.starts_with('#')) {
    return;
  }
  // "POST /a/{b} T -> U" gives the path elements "", "a" and "{b}", takes T and gives U. Find
  // splits a path in the same way, so the empty first elements line up.
  const auto [request, gives, hasAnswer] = text::Cut(line, " -> ");
  const std::vector<std::string> words = text::Fields(request);
  operations.push_back({.Method = words[0],
                        .Path = text::Split(words[1], "/"),
                        .Takes = words.size() > 2 ? words[2] : "",
                        .Gives = std::string(gives)});
}

void SignOnAPI::AddKeys(std::vector<Key>& record, std::string_view line) {
  for (const std::string& word : text::Fields(line)) {
    // "n?:int32" becomes the key n with WithValue and int32. A bare "n" is a text that must always
    // be there.
    const auto [marked, type, hasType] = text::Cut(word, ":");
    std::string_view name = marked;
    Key key;
    if (text::ConsumeSuffix(name, "?")) {
      key.When = Presence::WithValue;
    } else if (text::ConsumeSuffix(name, "~")) {
      key.When = Presence::Optional;
    }
    key.Name = name;
    key.Type = hasType ? type : key.Type;
    record.push_back(std::move(key));
  }
}

const SignOnAPI::Operation* SignOnAPI::Find(std::string_view method, std::string_view path) const {
  const std::vector<std::string_view> elements = text::SplitViews(path, "/");
  // Both paths need the same number of elements, and "{b}" takes any single one that isn't empty.
  // The first fit in the file's order wins.
  const auto fits = [&](const Operation& operation) {
    return operation.Method == method &&
           std::ranges::equal(operation.Path, elements, [](std::string_view pattern, std::string_view element) {
             return pattern.starts_with('{') ? !element.empty() : pattern == element;
           });
  };
  const auto found = std::ranges::find_if(operations, fits);
  return found != operations.end() ? &*found : nullptr;
}

std::string SignOnAPI::Objection(std::string_view type, const json::Value& value) const {
  const auto wanted = [type](bool isFine) { return isFine ? "" : text::Concat("is no ", type); };
  if (type == "any") {
    return "";
  }
  if (type == "text") {
    return wanted(value.IsString());
  }
  if (type == "bool") {
    return wanted(value.IsBool());
  }
  if (type == "int64") {
    return wanted(value.AsInt64().has_value());
  }
  if (type == "int32") {
    // 2147483648 becomes -2147483648 in the cast, so it no longer equals the original and is
    // refused.
    return wanted(value.AsInt64() && *value.AsInt64() == static_cast<int32_t>(*value.AsInt64()));
  }
  if (IsList(type)) {
    for (const json::Value& item : value.Items()) {
      if (std::string objection = Objection(ElementType(type), item); !objection.empty()) {
        return objection;
      }
    }
    // Null passes as a list, and below as an object with free keys, but not as a record.
    return wanted(value.IsArray() || value.IsNull());
  }
  if (IsObject(type)) {
    for (const json::Member& member : value.Members()) {
      if (const std::string objection = Objection(ElementType(type), member.GetValue()); !objection.empty()) {
        return text::Concat(member.Key(), " ", objection);
      }
    }
    return wanted(value.IsObject() || value.IsNull());
  }
  // What is left must name a record, as at throws for any other text.
  return value.IsObject() ? ObjectionToRecord(records.at(std::string(type)), value) : wanted(false);
}

std::string SignOnAPI::ObjectionToRecord(const std::vector<Key>& keys, const json::Value& value) const {
  for (const json::Member& member : value.Members()) {
    if (std::ranges::find(keys, member.Key(), &Key::Name) == keys.end()) {
      return text::Concat(member.Key(), " is unknown");
    }
  }
  for (const Key& key : keys) {
    const json::Value* member = value.Find(key.Name);
    if (member == nullptr) {
      if (key.When == Presence::Always) {
        return key.Name + " is missing";
      }
      continue;
    }
    // With "n?:int32", leaving n out is fine, but 0 gives "n is empty".
    if (key.When == Presence::WithValue && IsEmpty(*member)) {
      return key.Name + " is empty";
    }
    if (const std::string objection = Objection(key.Type, *member); !objection.empty()) {
      return text::Concat(key.Name, " ", objection);
    }
  }
  return "";
}

json::Value SignOnAPI::Sample(std::string_view type) const {
  if (type == "text" || type == "file" || type == "any") {
    return "a " + std::string(type);
  }
  if (type == "bool") {
    return true;
  }
  // Covers int32 and int64, so no record's name may begin with "int".
  if (type.starts_with("int")) {
    return 7;
  }
  if (IsList(type)) {
    return json::Value::Array({Sample(ElementType(type))});
  }
  if (IsObject(type)) {
    return json::Value::Object({{"a key", Sample(ElementType(type))}});
  }
  json::Value record = json::Value::Object();
  // Sets each key whatever its Presence. A record that contains itself, even through a list, would
  // therefore recurse without end.
  for (const Key& key : records.at(std::string(type))) {
    record.Set(key.Name, Sample(key.Type));
  }
  return record;
}

}  // namespace lumeris::suite::testkit
