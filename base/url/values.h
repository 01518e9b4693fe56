#pragma once

#include <initializer_list>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::url {

/// The parameters of a query or the fields of a form: for each name its values, in the order in
/// which they came. Names are case-sensitive. Views that it hands out last until it is changed.
class Values {
 public:
  using Map = std::map<std::string, std::vector<std::string>, std::less<>>;

  Values() = default;
  Values(std::initializer_list<std::pair<std::string_view, std::string_view>> pairs);

  /// The first value, or "" when there is none.
  std::string_view Get(std::string_view name) const;
  std::span<const std::string> GetAll(std::string_view name) const;
  bool Has(std::string_view name) const { return entries.contains(name); }

  void Add(std::string_view name, std::string value);
  /// Replaces all values of the name.
  void Set(std::string_view name, std::string value);
  void Del(std::string_view name);

  /// Adds the pairs of a text such as "a=1&b=x+y". A pair that has a bad escape or holds a ";" is
  /// left out and reported (the first of them), while all the others are added.
  Result<> AddEncoded(std::string_view query);

  /// "a=1&b=x+y": names in ascending byte order, the values of each in their own order.
  std::string Encode() const;

  bool empty() const { return entries.empty(); }
  size_t size() const { return entries.size(); }
  Map::const_iterator begin() const { return entries.begin(); }
  Map::const_iterator end() const { return entries.end(); }

  bool operator==(const Values&) const = default;

 private:
  Result<> AddEncodedPair(std::string_view pair);

  Map entries;
};

/// The strict reader: any faulty pair fails the whole query.
Result<Values> ParseQuery(std::string_view query);

}  // namespace lumeris::url
