/*
 * Keeps comments in two tables: a group row stands for the object, and each comment points to its
 * group. Creating adds the group together with the first comment; reading finds the group and then
 * pages through its comments by id. Both check the object's type and id before they open a
 * transaction.
 */
#include "pkg/services/comments/commentsimpl/storage.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::comments {
namespace {

constexpr uint64_t DefaultLimit = 100;
constexpr uint64_t MaxLimit = 300;

/// Stands for an object with comments.
struct CommentGroup {
  int64_t Id = 0;
  int64_t OrgId = 0;
  std::string ObjectType;
  std::string ObjectId;
  simplejson::Json Settings = simplejson::New();  ///< There are none yet.
  int64_t Created = 0;
  int64_t Updated = 0;
};
DESCRIBE(CommentGroup, FIELD(Id), FIELD(OrgId), FIELD(ObjectType), FIELD(ObjectId), FIELD(Settings), FIELD(Created),
         FIELD(Updated));

// The type is checked first, so an unknown type with an empty id is reported as an unknown type.
Result<> CheckObject(std::string_view objectType, std::string_view objectID) {
  if (objectType != ObjectTypeOrg && objectType != ObjectTypeDashboard && objectType != ObjectTypeAnnotation) {
    return ErrUnknownObjectType;
  }
  return objectID.empty() ? ErrEmptyObjectID : Result<>();
}

Result<std::optional<CommentGroup>> GroupOf(db::DBSession& session, int64_t orgID, std::string_view objectType,
                                            std::string_view objectID) {
  return session.Get<CommentGroup>("org_id=? AND object_type=? AND object_id=?", orgID, objectType, objectID);
}

}  // namespace

Result<Comment> Storage::Create(const Context& ctx, int64_t orgID, std::string_view objectType,
                                std::string_view objectID, int64_t userID, std::string_view content) {
  TRY(CheckObject(objectType, objectID));
  if (content.empty()) {
    return ErrEmptyCommentContent;
  }
  // Group and comment are written in one transaction, so a comment that can't be inserted leaves
  // no new empty group behind.
  return db.FromTransaction(ctx, [&](db::DBSession& session) -> Result<Comment> {
    std::optional<CommentGroup> group = TRY(GroupOf(session, orgID, objectType, objectID));
    const int64_t now = clock.Now().Unix();
    if (!group) {
      group = CommentGroup{.OrgId = orgID,
                           .ObjectType = std::string(objectType),
                           .ObjectId = std::string(objectID),
                           .Created = now,
                           .Updated = now};
      // The insert has to fill in the id of the group, since the comment below refers to it. A
      // group that exists already is left as it is, its time of update included.
      TRY(session.Insert(*group));
    }
    Comment comment{
        .GroupId = group->Id, .UserId = userID, .Content = std::string(content), .Created = now, .Updated = now};
    TRY(session.Insert(comment));
    return comment;
  });
}

Result<std::vector<Comment>> Storage::Get(const Context& ctx, int64_t orgID, std::string_view objectType,
                                          std::string_view objectID, const GetFilter& filter) {
  TRY(CheckObject(objectType, objectID));
  // 0 becomes 100, 50 stays 50, and 1000 becomes 300. The cap also makes the later cast to a
  // signed number harmless.
  const uint64_t limit = filter.Limit == 0 ? DefaultLimit : std::min(filter.Limit, MaxLimit);
  return db.FromReadTransaction(ctx, [&](db::DBSession& session) -> Result<std::vector<Comment>> {
    const std::optional<CommentGroup> group = TRY(GroupOf(session, orgID, objectType, objectID));
    // The group comes with the first comment, so without one the list is empty, which isn't a
    // failure.
    if (!group) {
      return std::vector<Comment>();
    }
    session.Where("group_id=?", group->Id);
    // For the next page the caller passes the smallest id it has: after 250 down to 151, a value
    // of 151 goes on with 150. At 0 or below, the list starts with the newest.
    if (filter.BeforeID > 0) {
      session.Where("id < ?", filter.BeforeID);
    }
    return session.Desc("id").Limit(static_cast<int64_t>(limit)).Find<Comment>();
  });
}

}  // namespace lumeris::comments
