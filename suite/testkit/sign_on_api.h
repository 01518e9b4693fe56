#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"

namespace lumeris::suite::testkit {

/// The REST API of the sign-on server, as testdata/sign_on_api.txt describes it.
class SignOnAPI {
 public:
  struct Operation {
    std::string Method;
    std::vector<std::string> Path;  ///< Its elements, some of which are a "{name}".
    std::string Takes;              ///< The type of the body; "" for none.
    std::string Gives;              ///< The type of the answer; "" for none.

    /// Whether its path ends with the name of one thing among others of its kind.
    bool IsAboutOne() const { return Path.back().starts_with('{'); }
  };

  SignOnAPI();

  /// Null when there is none.
  const Operation* Find(std::string_view method, std::string_view path) const;

  /// What in the value no client of ours would send for this type; "" when all is well.
  std::string Objection(std::string_view type, const json::Value& value) const;

  /// A value with something in every key.
  json::Value Sample(std::string_view type) const;

 private:
  enum class Presence { Always, WithValue, Optional };

  struct Key {
    std::string Name;
    Presence When = Presence::Always;
    std::string Type = "text";
  };

  void AddOperation(std::string_view line);
  void AddKeys(std::vector<Key>& record, std::string_view line);
  std::string ObjectionToRecord(const std::vector<Key>& keys, const json::Value& value) const;

  std::vector<Operation> operations;
  std::map<std::string, std::vector<Key>, std::less<>> records;
};

}  // namespace lumeris::suite::testkit
