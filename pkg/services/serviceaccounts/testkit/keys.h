/*
 * Helpers with which tests get accounts and working credentials in one call, by default in the
 * main organisation.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "pkg/server/testkit/console.h"

namespace lumeris::testkit {

/// A stored key or token, with the text that its holder presents.
struct IssuedKey {
  int64_t ID = 0;
  // Can't be read back from the row, which holds a hash.
  std::string Secret;
};

int64_t NewServiceAccount(const Console& console, const std::string& name, std::string_view role = "Viewer",
                          int64_t orgID = MainOrgID);

// For an account of another organisation, pass its `orgID` too.
IssuedKey NewToken(const Console& console, int64_t serviceAccountID, const std::string& name, int64_t secondsToLive = 0,
                   int64_t orgID = MainOrgID);

IssuedKey NewPlainKey(const Console& console, const std::string& name, std::string_view role = "Viewer",
                      int64_t secondsToLive = 0, int64_t orgID = MainOrgID);

}  // namespace lumeris::testkit
