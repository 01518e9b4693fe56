#pragma once

#include "base/context/context.h"
#include "pkg/services/preference/model.h"

namespace lumeris::preference {

/// The display settings that organisations, teams and users choose. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// What the server's settings say. It has a JSON part.
  virtual Preference GetDefaults() const = 0;

  /// What holds for a user: the defaults, over them what the organisation has set, then the teams by rising id, then
  /// the user. It has a JSON part.
  virtual Result<Preference> GetWithDefaults(const Context& ctx, const GetPreferenceWithDefaultsQuery& query) = 0;

  /// The one row with these three ids; an empty record when there is none.
  virtual Result<Preference> Get(const Context& ctx, const GetPreferenceQuery& query) = 0;

  /// Replaces or creates the row with the command's three ids as a whole.
  virtual Result<> Save(const Context& ctx, const SavePreferenceCommand& command) = 0;

  /// Changes parts of the row with the command's three ids, which it creates if need be.
  virtual Result<> Patch(const Context& ctx, const PatchPreferenceCommand& command) = 0;
};

}  // namespace lumeris::preference
