/*
 * Renders a provider's user as one line of text, leaving out `IsZephrinAdmin`.
 */
#include "pkg/login/social/connector.h"

namespace lumeris::social {

std::string BasicUserInfo::String() const {
  return text::Format("Id: %s, Name: %s, Email: %s, Login: %s, Role: %s, Groups: %v", Id, Name, Email, Login, Role,
                      Groups);
}

}  // namespace lumeris::social
