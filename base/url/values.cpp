/*
 * Holds the parameters of a query in one map sorted by name, each name with a list of values. Text
 * enters through AddEncoded, which cuts it at "&" and gives each piece to AddEncodedPair to split
 * and unescape, and leaves through Encode. ParseQuery builds on AddEncoded, but hands out nothing
 * when one pair fails. The other methods take and give unescaped text.
 */
#include "base/url/values.h"

#include <algorithm>

#include "base/url/escape.h"

namespace lumeris::url {
namespace {

/// A name costs far more memory than the two bytes that it takes to send one.
constexpr size_t MaxPairs = 100'000;

}  // namespace

Values::Values(std::initializer_list<std::pair<std::string_view, std::string_view>> pairs) {
  for (const auto& [name, value] : pairs) {
    Add(name, std::string(value));
  }
}

std::string_view Values::Get(std::string_view name) const {
  const auto values = GetAll(name);
  return values.empty() ? std::string_view() : values.front();
}

std::span<const std::string> Values::GetAll(std::string_view name) const {
  const auto found = entries.find(name);
  // An unknown name gives an empty span and stays unknown, whereas `operator[]` would insert it.
  return found == entries.end() ? std::span<const std::string>() : found->second;
}

void Values::Add(std::string_view name, std::string value) {
  entries[std::string(name)].push_back(std::move(value));
}

void Values::Set(std::string_view name, std::string value) {
  auto& values = entries[std::string(name)];
  values.clear();
  values.push_back(std::move(value));
}

void Values::Del(std::string_view name) {
  // The entry goes as a whole, since a name in the map has at least one value, and Has, empty and
  // size rely on that.
  if (const auto found = entries.find(name); found != entries.end()) {
    entries.erase(found);
  }
}

Result<> Values::AddEncoded(std::string_view query) {
  Result<> outcome;
  for (size_t count = 0; !query.empty(); ++count) {
    // Empty pieces count too, so "&&&" uses up three rounds. The pairs added before the limit
    // stay.
    if (count == MaxPairs) {
      return errors::New("too many parameters in query");
    }
    const std::string_view pair = query.substr(0, query.find('&'));
    // For "a=1&b=2" this drops 4 bytes, the pair and its "&". The last pair has no "&", so the
    // minimum keeps the cut within the text.
    query.remove_prefix(std::min(pair.size() + 1, query.size()));
    if (pair.empty()) {
      continue;
    }
    if (auto added = AddEncodedPair(pair); !added && outcome) {
      outcome = std::move(added);
    }
  }
  return outcome;
}

Result<> Values::AddEncodedPair(std::string_view pair) {
  // Some proxies read ";" as a separator, so a pair with one would mean different things along the way.
  if (pair.contains(';')) {
    return errors::New("invalid semicolon separator in query");
  }
  const size_t equals = pair.find('=');
  // The split comes before the unescaping, so an escaped "=" or "&" stays part of the text. Both
  // halves are unescaped before the map is touched, so a bad value leaves no name without values.
  auto name = TRY(QueryUnescape(pair.substr(0, equals)));
  // "a" and "a=" both give an empty value; "a=b=c" gives "b=c".
  auto value = TRY(QueryUnescape(equals == std::string_view::npos ? "" : pair.substr(equals + 1)));
  entries[std::move(name)].push_back(std::move(value));
  return {};
}

std::string Values::Encode() const {
  std::string query;
  for (const auto& [name, values] : entries) {
    const std::string escapedName = QueryEscape(name);
    for (const std::string& value : values) {
      if (!query.empty()) {
        query += '&';
      }
      query += escapedName;
      query += '=';
      query += QueryEscape(value);
    }
  }
  return query;
}

Result<Values> ParseQuery(std::string_view query) {
  Values values;
  TRY(values.AddEncoded(query));
  return values;
}

}  // namespace lumeris::url
