/*
 * Passes the command line to the test runner and returns its status.
 */
#include "admin-tools/testkit/root.h"

int main(int argc, char** argv) {
  return lumeris::command::testkit::RunAllTestsAsRoot(argc, argv);
}
