#include "suite/cmd/run.h"

#include <unistd.h>

#include "base/os/console.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::cmd {
namespace {

constexpr std::string_view Program = "tessaly";

/// The first file of that name in a folder of PATH that may be executed.
Result<std::string> FindInPath() {
  for (const std::string& folder : text::Split(os::GetEnv("PATH"), ":")) {
    std::string file = path::Join(folder, Program);
    const Result<os::FileInfo> info = os::Stat(file);
    if (info && info->IsRegular() && (info->Permissions & 0111) != 0) {
      if (!path::IsAbs(file)) {
        return errors::Format("%q is relative to the working directory", file);
      }
      return file;
    }
  }
  return errors::New("no such program in PATH");
}

}  // namespace

int RunZephrinCmd(std::string_view command, int argc, char** argv) {
  const Result<std::string> self = os::RealPath("/proc/self/exe");
  if (!self) {
    os::Print("Error locating executable: %s\n", self.Err());
    return 1;
  }
  Result<std::string> program = path::Join(path::Dir(*self), Program);
  if (!os::Stat(*program)) {
    program = FindInPath();
  }
  if (!program) {
    os::Print("Error locating %s: %s\n", Program, program.Err());
    return 1;
  }

  std::string name(Program);
  std::string word(command);
  std::vector<char*> arguments{name.data(), word.data()};
  for (int i = 1; i < argc; ++i) {
    arguments.push_back(argv[i]);
  }
  arguments.push_back(nullptr);
  execv(program->c_str(), arguments.data());
  os::Print("Error running %s: %s\n", *program, os::LastError("exec"));
  return 1;
}

}  // namespace lumeris::cmd
