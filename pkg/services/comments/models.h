#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/records/records.h"

/// All times of comments are Unix seconds.
namespace lumeris::comments {

inline constexpr errors::Named ErrPermissionDenied{"permission denied"};
inline constexpr errors::Named ErrUnknownObjectType{"unknown object type"};
inline constexpr errors::Named ErrEmptyObjectID{"empty object id"};
inline constexpr errors::Named ErrEmptyCommentContent{"empty comment content"};

// What comments can be about.
inline constexpr std::string_view ObjectTypeOrg = "org";
inline constexpr std::string_view ObjectTypeDashboard = "dashboard";    ///< By uid.
inline constexpr std::string_view ObjectTypeAnnotation = "annotation";  ///< By id.

/// A row of the table "comment".
struct Comment {
  int64_t Id = 0;
  int64_t GroupId = 0;  ///< The row that stands for the object in "comment_group".
  int64_t UserId = 0;   ///< 0 for an author without an account.
  std::string Content;
  int64_t Created = 0;
  int64_t Updated = 0;
};
RECORD(Comment);

struct CommentUser {
  int64_t Id = 0;
  std::string Name;
  std::string Login;
  std::string Email;
  std::string AvatarUrl;
};
RECORD(CommentUser);

struct CommentDto {
  int64_t Id = 0;
  int64_t UserId = 0;
  std::string Content;
  int64_t Created = 0;
  std::optional<CommentUser> User;  ///< Only the id of somebody whom the reader may not see.
};
RECORD(CommentDto);

struct CreateCmd {
  std::string ObjectType;
  std::string ObjectID;
  std::string Content;
};
RECORD(CreateCmd);

struct GetCmd {
  std::string ObjectType;
  std::string ObjectID;
  uint64_t Limit = 0;    ///< 0: 100; at most 300.
  int64_t BeforeId = 0;  ///< Only older comments than this one.
};
RECORD(GetCmd);

}  // namespace lumeris::comments
