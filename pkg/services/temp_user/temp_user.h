#pragma once

#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/temp_user.h"

namespace lumeris::tempuser {

/// Invitations and begun sign-ups, each known by the code that its mail carries. Changing one by a code that none has
/// is no error. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  virtual Result<models::TempUser> CreateTempUser(const Context& ctx, const models::CreateTempUserCommand& command) = 0;
  virtual Result<> UpdateTempUserStatus(const Context& ctx, const models::UpdateTempUserStatusCommand& command) = 0;

  /// Uses up a pending invitation. Of simultaneous calls with its code one succeeds; `models::ErrUserNotFound` for the
  /// others, and when it is no longer pending.
  virtual Result<> AcceptInvite(const Context& ctx, std::string_view code) = 0;

  virtual Result<> UpdateTempUserWithEmailSent(const Context& ctx,
                                               const models::UpdateTempUserWithEmailSentCommand& command) = 0;

  /// Those with the status, newest first.
  virtual Result<std::vector<models::TempUserDTO>> GetTempUsersQuery(const Context& ctx,
                                                                     const models::GetTempUsersQuery& query) = 0;

  /// Whatever its status. `models::ErrUserNotFound` for an unknown code.
  virtual Result<models::TempUserDTO> GetTempUserByCode(const Context& ctx,
                                                        const models::GetTempUserByCodeQuery& query) = 0;

  /// Ends the old ones that are still open, and returns how many they were.
  virtual Result<int64_t> ExpireOldUserInvites(const Context& ctx, const models::ExpireTempUsersCommand& command) = 0;
};

}  // namespace lumeris::tempuser
