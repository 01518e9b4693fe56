#pragma once

#include <memory>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/preference/model.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::preference {

inline constexpr errors::Named ErrPreferenceNotFound{"preference not found"};

/// The rows of the table preferences. Both implementations give the same results, and read each other's rows.
class Store {
 public:
  virtual ~Store() = default;

  /// `ErrPreferenceNotFound` when there is no such row.
  virtual Result<Preference> Get(const Context& ctx, const GetPreferenceQuery& query) = 0;

  /// The organisation's row, those of the teams by rising id, and the user's.
  virtual Result<std::vector<Preference>> List(const Context& ctx, const GetPreferenceWithDefaultsQuery& query) = 0;

  /// Returns the new id.
  virtual Result<int64_t> Insert(const Context& ctx, const Preference& preference) = 0;

  /// Writes every column of the row with that id, if its version is still the one before. Returns whether it was.
  virtual Result<bool> Update(const Context& ctx, const Preference& preference) = 0;
};

/// Through the ORM. It joins a transaction that the context carries.
std::unique_ptr<Store> NewSQLStore(db::DB& db);

/// Through the plain session, which joins none.
std::unique_ptr<Store> NewPlainStore(db::DB& db);

}  // namespace lumeris::preference
