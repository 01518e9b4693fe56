#pragma once

#include <string_view>

namespace lumeris::cmd {

/// Becomes the program `tessaly` that lies beside this one, or else is found in PATH, with `command` before this
/// program's own arguments. Returns an exit status if that fails, after it has said why.
int RunZephrinCmd(std::string_view command, int argc, char** argv);

}  // namespace lumeris::cmd
