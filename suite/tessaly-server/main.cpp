/*
 * Passes "server" and the arguments to RunZephrinCmd, returning its status.
 */
#include "suite/cmd/run.h"

int main(int argc, char** argv) {
  return lumeris::cmd::RunZephrinCmd("server", argc, argv);
}
