#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"

/// What services announce on the bus. An event about a change in the database is published after its commit.
namespace lumeris::events {

/// Somebody asked to sign up; `Code` is to be mailed to them.
struct SignUpStarted {
  Time Timestamp;
  std::string Email;
  std::string Code;
};
RECORD(SignUpStarted);

/// A sign-up or an invitation has led to a new user.
struct SignUpCompleted {
  Time Timestamp;
  std::string Name;
  std::string Email;
};
RECORD(SignUpCompleted);

struct FolderTitleUpdated {
  Time Timestamp;
  std::string Title;
  int64_t ID = 0;
  std::string UID;
  int64_t OrgID = 0;
};
RECORD(FolderTitleUpdated);

struct DataSourceCreated {
  Time Timestamp;
  std::string Name;
  int64_t ID = 0;
  std::string UID;
  int64_t OrgID = 0;
};
RECORD(DataSourceCreated);

struct DataSourceDeleted {
  Time Timestamp;
  std::string Name;
  int64_t ID = 0;
  std::string UID;
  int64_t OrgID = 0;
};
RECORD(DataSourceDeleted);

struct OrgCreated {
  Time Timestamp;
  int64_t Id = 0;
  std::string Name;
};
RECORD(OrgCreated);

/// An organisation got a new name or address.
struct OrgUpdated {
  Time Timestamp;
  int64_t Id = 0;
  std::string Name;
};
RECORD(OrgUpdated);

struct UserCreated {
  Time Timestamp;
  int64_t Id = 0;
  std::string Name;
  std::string Login;
  std::string Email;
};
RECORD(UserCreated);

struct UserUpdated {
  Time Timestamp;
  int64_t Id = 0;
  std::string Name;
  std::string Login;
  std::string Email;
};
RECORD(UserUpdated);

}  // namespace lumeris::events
