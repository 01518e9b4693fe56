#pragma once

#include <string_view>
#include <utility>

#include "base/cache/lru_map.h"

namespace lumeris::sql::driver {

/// One connection's compiled statements by their texts. When it is full, those that were used longest ago go.
/// What a statement occupies follows the length of its text, so that is bounded as well as their number.
template <class Statement>
class StatementCache {
 public:
  /// Longer texts hold data or long lists, and hardly come again.
  static constexpr size_t LongestText = 8192;
  static constexpr size_t MaxText = size_t{512} * 1024;

  explicit StatementCache(size_t capacity) : capacity(capacity) {}

  /// Null when there is none. Valid until the cache changes.
  const Statement* Find(std::string_view text) { return statements.Find(text); }

  /// For a text that was not found.
  void Add(std::string_view text, Statement statement) {
    if (text.size() > LongestText) {
      return;
    }
    statements.Put(text, std::move(statement));
    textSize += text.size();
    while (statements.Size() > capacity || textSize > MaxText) {
      textSize -= statements.TakeOldest().first.size();
    }
  }

  void Remove(std::string_view text) {
    if (statements.Remove(text)) {
      textSize -= text.size();
    }
  }

  void Clear() {
    statements = {};
    textSize = 0;
  }

 private:
  const size_t capacity;
  size_t textSize = 0;
  cache::LruMap<Statement> statements;
};

}  // namespace lumeris::sql::driver
