#pragma once

#include <list>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

namespace lumeris::sql::driver {

/// One connection's compiled statements by their texts. When it is full, those that were used longest ago go.
/// What a statement occupies follows the length of its text, so that is bounded as well as their number.
template <class Statement>
class StatementCache {
 public:
  /// Longer texts hold data or long lists, and hardly come again.
  static constexpr size_t LongestText = 8192;
  static constexpr size_t MostText = size_t{512} * 1024;

  explicit StatementCache(size_t capacity) : capacity(capacity) {}

  /// Null when there is none. Valid until the cache changes.
  const Statement* Find(std::string_view text) {
    const auto found = byText.find(text);
    if (found == byText.end()) {
      return nullptr;
    }
    entries.splice(entries.begin(), entries, found->second);
    return &found->second->statement;
  }

  /// For a text that was not found.
  void Add(std::string_view text, Statement statement) {
    if (text.size() > LongestText) {
      return;
    }
    entries.push_front({std::string(text), std::move(statement)});
    byText.emplace(entries.front().text, entries.begin());
    textSize += text.size();
    while (entries.size() > capacity || textSize > MostText) {
      Remove(entries.back().text);
    }
  }

  void Remove(std::string_view text) {
    if (const auto found = byText.find(text); found != byText.end()) {
      const auto entry = found->second;
      textSize -= text.size();
      byText.erase(found);
      entries.erase(entry);
    }
  }

  void Clear() {
    byText.clear();
    entries.clear();
    textSize = 0;
  }

 private:
  struct Entry {
    std::string text;
    Statement statement;
  };

  const size_t capacity;
  size_t textSize = 0;
  std::list<Entry> entries;  // The one used last comes first.
  std::unordered_map<std::string_view, typename std::list<Entry>::iterator> byText;
};

}  // namespace lumeris::sql::driver
