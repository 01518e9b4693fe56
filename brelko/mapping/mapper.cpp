/*
 * Converts names between capitalised words and snake case letter by letter, and can keep the
 * results of a mapper in two maps, one for each direction, that share one lookup routine.
 */
#include "brelko/mapping/mapper.h"

#include <mutex>

#include "base/text/strings.h"

namespace lumeris::brelko {

std::string SnakeMapper::Obj2Table(std::string_view name) const {
  std::string snake;
  for (const char letter : name) {
    // The first letter gets no underscore: OrgId becomes org_id, not _org_id.
    if (text::IsAsciiUpper(letter) && !snake.empty()) {
      snake += '_';
    }
    snake += text::AsciiLower(letter);
  }
  return snake;
}

std::string SnakeMapper::Table2Obj(std::string_view name) const {
  std::string camel;
  bool startsWord = true;
  for (const char letter : text::AsciiLower(name)) {
    if (startsWord) {
      camel += text::AsciiUpper(letter);
      startsWord = false;
    } else if (letter == '_') {
      startsWord = true;
    } else {
      camel += letter;
    }
  }
  return camel;
}

std::string CacheMapper::Obj2Table(std::string_view name) const {
  return lookUp(obj2table, &IMapper::Obj2Table, name);
}

std::string CacheMapper::Table2Obj(std::string_view name) const {
  return lookUp(table2obj, &IMapper::Table2Obj, name);
}

std::string CacheMapper::lookUp(Cache& cache, Direction direction, std::string_view name) const {
  {
    const std::shared_lock lock(cache.mutex);
    if (const auto found = cache.names.find(name); found != cache.names.end()) {
      return found->second;
    }
  }
  // The mapper runs with no lock held, so two threads may work out the same name at once. emplace
  // then keeps the entry that came first, and both callers return their own result.
  std::string mapped = (*oriMapper.*direction)(name);
  const std::unique_lock lock(cache.mutex);
  cache.names.emplace(name, mapped);
  return mapped;
}

}  // namespace lumeris::brelko
