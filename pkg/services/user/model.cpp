/*
 * Lists the fields by which the record layer knows an account, and puts accounts into words for
 * people. A new field of the struct has to be added to the list by hand. The text functions only
 * read their object.
 */
#include "pkg/services/user/model.h"

#include "base/text/strings.h"
#include "pkg/util/strings.h"

namespace lumeris::user {

DESCRIBE_AS(HelpFlags1, uint64_t);

DESCRIBE(User, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(Version), FIELD(Email), FIELD(Name), FIELD(Login),
         FIELD(Password), FIELD(Salt), FIELD(Rands), FIELD(Company), FIELD(EmailVerified), FIELD(Theme),
         FIELD(HelpFlags1), FIELD(IsDisabled), FIELD(IsAdmin), FIELD(IsServiceAccount), FIELD(IsSelfNamed),
         FIELD(OrgID, .orm = "org_id"), FIELD(Created), FIELD(Updated), FIELD(LastSeenAt));

std::string User::NameOrFallback() const {
  return util::StringsFallback3(Name, Login, Email);
}

std::string ErrCaseInsensitiveLoginConflict::Text() const {
  const auto describe = [](const User& user) {
    return text::Format("%s (email:%s, id:%d)", user.Login, user.Email, user.ID);
  };
  return text::Format(
      "Found a conflict in user login information. %d users already exist with either the same login or email: [%s].",
      Users.size(), text::Join(Users, ", ", describe));
}

}  // namespace lumeris::user
