#pragma once

#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>

namespace lumeris::brelko {

/// Translates between the program's names of record types and fields and the database's names of
/// tables and columns. Called from any thread.
class IMapper {
 public:
  virtual ~IMapper() = default;
  virtual std::string Obj2Table(std::string_view name) const = 0;
  virtual std::string Table2Obj(std::string_view name) const = 0;
};

/// Every capital starts a word: OrgId is org_id, and ID is i_d.
class SnakeMapper final : public IMapper {
 public:
  std::string Obj2Table(std::string_view name) const override;
  std::string Table2Obj(std::string_view name) const override;
};

/// Caches the names that another mapper returns.
class CacheMapper final : public IMapper {
 public:
  explicit CacheMapper(std::shared_ptr<const IMapper> mapper) : oriMapper(std::move(mapper)) {}

  std::string Obj2Table(std::string_view name) const override;
  std::string Table2Obj(std::string_view name) const override;

 private:
  struct Cache {
    std::shared_mutex mutex;
    std::map<std::string, std::string, std::less<>> names;
  };
  using Direction = std::string (IMapper::*)(std::string_view) const;

  std::string lookUp(Cache& cache, Direction direction, std::string_view name) const;

  std::shared_ptr<const IMapper> oriMapper;
  mutable Cache obj2table;
  mutable Cache table2obj;
};

}  // namespace lumeris::brelko
