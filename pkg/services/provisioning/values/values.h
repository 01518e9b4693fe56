#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/json/value.h"

namespace lumeris::yaml {
class Node;
}

/// The fields of provisioning files.
///
///   struct ProviderV1 {                  DESCRIBE(ProviderV1, FIELD(Name, .yaml = "name"),
///     values::StringValue Name;                   FIELD(OrgID, .yaml = "orgId"));
///     values::Int64Value OrgID;
///   };
///
/// In each of their texts `$__file{PATH}` stands for the content of a file without the white space around it,
/// `$__env{NAME}`, `${NAME}` and `$NAME` for an environment variable, and "$$" for a dollar sign. What is put in is not
/// looked at again. Errors show the text as it stands in the file, since the expanded one may be a secret.
namespace lumeris::provisioning::values {

/// A value with what stands in the file. A key that is absent or null leaves both at their zero.
template <class T, class Written, Result<> (*Read)(const yaml::Node& node, T& value, Written& raw)>
class Typed {
 public:
  const T& Value() const { return value; }

  Result<> ReadYAML(const yaml::Node& node) { return Read(node, value, Raw); }

  Written Raw{};

 private:
  T value{};
};

Result<> ReadInt(const yaml::Node& node, int64_t& value, std::string& raw);
Result<> ReadInt64(const yaml::Node& node, int64_t& value, std::string& raw);
Result<> ReadString(const yaml::Node& node, std::string& value, std::string& raw);
Result<> ReadBool(const yaml::Node& node, bool& value, std::string& raw);
Result<> ReadJSON(const yaml::Node& node, json::Value& value, json::Value& raw);
Result<> ReadStringMap(const yaml::Node& node, std::map<std::string, std::string>& value,
                       std::map<std::string, std::string>& raw);
Result<> ReadJSONSlice(const yaml::Node& node, std::vector<json::Value>& value, std::vector<json::Value>& raw);

using IntValue = Typed<int64_t, std::string, ReadInt>;
using Int64Value = Typed<int64_t, std::string, ReadInt64>;
using StringValue = Typed<std::string, std::string, ReadString>;
/// Only the words of `text::ParseBool`, so neither yes nor on.
using BoolValue = Typed<bool, std::string, ReadBool>;
/// An object.
using JSONValue = Typed<json::Value, json::Value, ReadJSON>;
using StringMapValue = Typed<std::map<std::string, std::string>, std::map<std::string, std::string>, ReadStringMap>;
/// A list of objects.
using JSONSliceValue = Typed<std::vector<json::Value>, std::vector<json::Value>, ReadJSONSlice>;

/// The fields of the present version of a file, which are typed, and those of the deprecated one, which are taken as
/// they stand. A record for both is a template over one of these.
struct Current {
  using Int = IntValue;
  using Int64 = Int64Value;
  using String = StringValue;
  using Bool = BoolValue;
  using JSON = JSONValue;
  using StringMap = StringMapValue;
  using JSONSlice = JSONSliceValue;
};

struct Deprecated {
  using Int = int64_t;
  using Int64 = int64_t;
  using String = std::string;
  using Bool = bool;
  using JSON = std::map<std::string, json::Value>;
  using StringMap = std::map<std::string, std::string>;
  using JSONSlice = std::vector<JSON>;
};

/// The value of a field of `Current` or `Deprecated`.
template <class Field>
auto ValueOf(const Field& field) {
  if constexpr (requires { field.Value(); }) {
    return field.Value();
  } else if constexpr (std::is_same_v<Field, Deprecated::JSON>) {
    return json::Value::ObjectOf(field);
  } else if constexpr (std::is_same_v<Field, Deprecated::JSONSlice>) {
    std::vector<json::Value> objects;
    for (const Deprecated::JSON& object : field) {
      objects.push_back(json::Value::ObjectOf(object));
    }
    return objects;
  } else {
    return field;
  }
}

RECORD(IntValue);
RECORD(Int64Value);
RECORD(StringValue);
RECORD(BoolValue);
RECORD(JSONValue);
RECORD(StringMapValue);
RECORD(JSONSliceValue);

}  // namespace lumeris::provisioning::values
