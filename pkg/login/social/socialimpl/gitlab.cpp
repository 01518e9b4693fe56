/*
 * Signs users in with GitLab. The connector reads the user, turns away accounts that are not
 * active, and then collects the groups page by page. A role found in the user's own document comes
 * first, and the groups decide when there is none. Failing to list the groups does not end the
 * login at once: GetGroups returns what it has together with the reason, and role and membership
 * are judged on that basis.
 */
#include "base/text/numbers.h"
#include "pkg/login/social/socialimpl/base.h"

namespace lumeris::social {
namespace {

struct GitlabUser {
  int64_t Id = 0;
  std::string Username;
  std::string Email;
  std::string Name;
  // Must be "active". When the member is missing this stays empty, and the user is refused too.
  std::string State;
};
DESCRIBE(GitlabUser, FIELD(Id, .json = "id"), FIELD(Username, .json = "username"), FIELD(Email, .json = "email"),
         FIELD(Name, .json = "name"), FIELD(State, .json = "state"));

struct Group {
  std::string FullPath;
};
DESCRIBE(Group, FIELD(FullPath, .json = "full_path"));

class SocialGitlab final : public SocialBase {
 public:
  explicit SocialGitlab(const Setup& setup)
      : SocialBase(setup, OAuthType::GitLab), allowedGroups(setup.Settings.List("allowed_groups")) {}

  Result<BasicUserInfo> UserInfo(const Context& ctx, const http::Client& client, const oauth2::Token&) const override {
    const Page answer =
        TRY_OR(HttpGet(ctx, client, info.ApiUrl + "/user"), errors::Format("Error getting user info: %s", error));
    const GitlabUser user =
        TRY_OR(json::Unmarshal<GitlabUser>(answer.Body), errors::Format("error getting user info: %s", error));
    if (user.State != "active") {
      return errors::Format("user %s is inactive", user.Username);
    }
    const auto [groups, failure] = GetGroups(ctx, client);
    std::optional<ExtractedRole> extracted = FindRole(answer.Body);
    // With an incomplete list, a role derived from it could be too low or wrong, so none is
    // derived. Without a failure the list is taken as complete, even when empty.
    if (!extracted && failure) {
      WarnOfUnknownGroups(*failure);
    } else if (!extracted) {
      extracted = RoleOfGroups(groups);
    }
    // The empty role stands for "not known", and CheckRole decides whether that will do.
    const roletype::RoleType role = extracted ? extracted->Role : roletype::RoleType();
    TRY(CheckRole(role));
    if (!IsMember(allowedGroups, groups)) {
      return errors::Of(MissingGroupMembership);
    }
    return BasicUserInfo{.Id = text::FormatInt(user.Id),
                         .Name = user.Name,
                         .Email = user.Email,
                         .Login = user.Username,
                         .Role = role,
                         .IsZephrinAdmin = AdminFlag(extracted),
                         .Groups = groups};
  }

 private:
  struct Groups {
    Texts Paths;
    /// Why the user may have more groups than `Paths`.
    std::optional<lumeris::Error> Failure;
  };

  /// A page that fails only ends the list, and one that is refused counts as empty.
  Groups GetGroups(const Context& ctx, const http::Client& client) const {
    Groups groups;
    // Tells the two kinds of failure apart after the walk. It turns false when a page arrived but
    // could not be decoded; a request that fails leaves it true.
    bool readable = true;
    const Result<> walked = WalkPages(ctx, client, info.ApiUrl + "/groups", [&](std::string_view body) {
      const Result<std::vector<Group>> page = json::Unmarshal<std::vector<Group>>(body);
      readable = page.Ok();
      for (const Group& group : page.Or({})) {
        groups.Paths.push_back(group.FullPath);
      }
      return page.Status();
    });
    if (!walked) {
      logger.Error(readable ? "Error getting groups from GitLab API" : "Error parsing JSON from GitLab API", "err",
                   walked.Err());
      // Unreadable pages and outages may hide groups and are recorded. Other errors are refusals
      // and count as "no groups". If page 1 gives "a/b" and page 2 meets an outage, Paths has
      // "a/b" and Failure is set.
      if (!readable || walked.Err().As<Outage>() != nullptr) {
        groups.Failure = walked.Err();
      }
    }
    return groups;
  }

  // Checked against the full paths, such as "a/b".
  const Texts allowedGroups;
};

}  // namespace

std::unique_ptr<SocialConnector> NewGitlab(const Setup& setup) {
  return std::make_unique<SocialGitlab>(setup);
}

}  // namespace lumeris::social
