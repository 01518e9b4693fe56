#include "admin-tools/testkit/root.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <vector>

namespace lumeris::command::testkit {

int RunAllTestsAsRoot(int argc, char** argv) {
  if (geteuid() != 0) {
    std::vector<const char*> words{"unshare", "--user", "--map-root-user", "--map-auto", "--mount"};
    words.insert(words.end(), argv, argv + argc + 1);  // With the null at the end.
    execvp(words[0], const_cast<char* const*>(words.data()));
    std::perror("unshare");
    return 1;
  }
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}

}  // namespace lumeris::command::testkit
