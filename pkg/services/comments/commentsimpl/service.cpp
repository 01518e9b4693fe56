/*
 * Joins permissions, storage, user accounts and live messages into the comment service. Both calls
 * ask the checker before they touch the storage, which asks for no permission itself. A new
 * comment is stored first and then announced; a list is fetched newest first, given its authors
 * through one user search, and turned round for display.
 */
#include "pkg/services/comments/commentsimpl/service.h"

#include <algorithm>
#include <map>

#include "base/json/json.h"
#include "pkg/api/dtos/gravatar.h"
#include "pkg/services/comments/commentsimpl/storage.h"
#include "pkg/services/live/publisher.h"
#include "pkg/services/user/filter.h"
#include "pkg/services/user/user.h"

namespace lumeris::comments {
namespace {

using user::SignedInUser;

/// What live subscribers are told.
struct Event {
  std::string Event;
  CommentDto CommentCreated;
};
DESCRIBE(Event, FIELD(Event, .json = "event"), FIELD(CommentCreated, .json = "commentCreated"));

// Narrows a user search to the given ids. The column name relies on the search calling its user
// table "u".
class UserIDFilter final : public user::Filter {
 public:
  explicit UserIDFilter(sql::Values userIDs) : userIDs(std::move(userIDs)) {}

  std::optional<user::InCondition> InCondition() const override { return user::InCondition{"u.id", userIDs}; }

 private:
  const sql::Values userIDs;
};

CommentDto Shown(const Comment& comment, std::optional<CommentUser> author) {
  return {.Id = comment.Id,
          .UserId = comment.UserId,
          .Content = comment.Content,
          .Created = comment.Created,
          .User = std::move(author)};
}

class CommentService final : public Service {
 public:
  explicit CommentService(const Dependencies& services) : services(services), storage(services.DB, services.Clock) {}

  Result<CommentDto> Create(const Context& ctx, int64_t orgID, const SignedInUser& user,
                            const CreateCmd& command) override {
    // The names bind by position, in the order in which CreateCmd declares its fields. All three
    // are strings, so reordering them there would swap them here without a compile error.
    const auto& [objectType, objectID, content] = command;
    if (!TRY(services.Permissions.CheckWritePermissions(ctx, orgID, user, objectType, objectID))) {
      return ErrPermissionDenied;
    }
    const Comment comment = TRY(storage.Create(ctx, orgID, objectType, objectID, user.UserID, content));
    std::optional<CommentUser> author;
    // The writer is signed in, so the account details are at hand and need no search. Without an
    // account the comment goes out with no author.
    if (user.UserID > 0) {
      author = Author(user.UserID, user);
    }
    CommentDto created = Shown(comment, std::move(author));
    if (services.Live != nullptr) {
      if (const auto event = json::Marshal(Event{"commentCreated", created})) {
        // The comment is stored, and those who aren't told find it later.
        services.Live->Publish(orgID, text::Format("zephrin/comment/%s/%s", objectType, objectID), *event).Ignore();
      }
    }
    return created;
  }

  Result<std::vector<CommentDto>> Get(const Context& ctx, int64_t orgID, const SignedInUser& user,
                                      const GetCmd& command) override {
    if (!TRY(services.Permissions.CheckReadPermissions(ctx, orgID, user, command.ObjectType, command.ObjectID))) {
      return ErrPermissionDenied;
    }
    // The limit is passed on as it came; the storage fills in the default and applies the cap.
    const std::vector<Comment> newest =
        TRY(storage.Get(ctx, orgID, command.ObjectType, command.ObjectID, {command.Limit, command.BeforeId}));
    const std::map<int64_t, CommentUser> authors = TRY(AuthorsOf(ctx, user, newest));

    std::vector<CommentDto> shown;
    for (const Comment& comment : newest) {
      const auto author = authors.find(comment.UserId);
      // Comments with a user id of 0 have no entry in the map and are shown without an author.
      shown.push_back(Shown(comment, author != authors.end() ? std::optional(author->second) : std::nullopt));
    }
    // Turned round only now, because the limit has to cut off the oldest. Of comments 1 to 5 with
    // a limit of 2, the storage gives 5 and 4, and the reader gets 4 and 5.
    std::ranges::reverse(shown);
    return shown;
  }

 private:
  // Takes a signed-in user or a search hit, which share these field names but not that of the id,
  // so the id comes separately.
  CommentUser Author(int64_t id, const auto& account) const {
    return {.Id = id,
            .Name = account.Name,
            .Login = account.Login,
            .Email = account.Email,
            .AvatarUrl = dtos::GetGravatarUrl(services.Cfg, account.Email)};
  }

  /// By their ids. Of those whom the reader may not see there is only the id.
  Result<std::map<int64_t, CommentUser>> AuthorsOf(const Context& ctx, const SignedInUser& reader,
                                                   const std::vector<Comment>& comments) {
    std::map<int64_t, CommentUser> authors;
    for (const Comment& comment : comments) {
      if (comment.UserId > 0) {
        // Creates one entry per author, however many comments they wrote. The id set here is all
        // that remains if the search doesn't return them.
        authors[comment.UserId].Id = comment.UserId;
      }
    }
    // Spares a search with an empty list of ids.
    if (authors.empty()) {
      return authors;
    }
    sql::Values ids;
    for (const auto& [id, author] : authors) {
      ids.emplace_back(id);
    }
    // The limit equals the number of ids, so one page has room for every author.
    const models::SearchUsersQuery query{
        .SignedInUser = &reader, .Limit = std::ssize(ids), .Filters = {std::make_shared<const UserIDFilter>(ids)}};
    for (const models::UserSearchHitDTO& hit : TRY(services.Users.Search(ctx, query)).Users) {
      authors[hit.Id] = Author(hit.Id, hit);
    }
    return authors;
  }

  const Dependencies services;
  Storage storage;
};

}  // namespace

std::unique_ptr<Service> ProvideService(const Dependencies& services) {
  return std::make_unique<CommentService>(services);
}

}  // namespace lumeris::comments
