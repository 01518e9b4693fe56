#include "base/testkit/process.h"

#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/text/path.h"

namespace lumeris::testkit {
namespace {

constexpr Duration Timeout = 2min;

std::unique_ptr<os::ChildProcess> Start(const Command& command) {
  std::vector<std::string> words{"/usr/bin/setpriv", "--pdeathsig=KILL", "env"};
  if (!command.Directory.empty()) {
    words.push_back("--chdir=" + command.Directory);
  }
  for (const auto& [name, value] : command.Environment) {
    words.push_back(name + "=" + value);
  }
  words.insert(words.end(), command.Arguments.begin(), command.Arguments.end());

  os::File input = MUST(os::File::CreateAnonymous());
  MUST(input.Write(command.Input));
  MUST(input.SeekTo(0));
  return MUST(os::ChildProcess::Start({.Arguments = std::move(words),
                                       .Environment = os::AllEnv(),
                                       .Input = input.GetDescriptor(),
                                       .MergeErrors = true}));
}

}  // namespace

Process::Process(const Command& command) : child(Start(command)) {}

bool Process::ReadMore() {
  const auto written = child->Read(Context::Background().WithTimeout(Timeout));
  if (written.Is(ErrDeadlineExceeded)) {
    errors::Fail("the program hangs; its output so far:\n%s", output);
  }
  if (!*written) {
    return false;
  }
  output += (*written)->Text;
  return true;
}

std::string Process::AwaitOutput(std::string_view text) {
  while (output.find(text, searchFrom) == std::string::npos) {
    if (!ReadMore()) {
      errors::Fail("the program ended without writing %q; its output:\n%s", text, output);
    }
  }
  searchFrom = output.find(text, searchFrom) + text.size();
  return output;
}

Outcome Process::Wait() {
  while (ReadMore()) {
  }
  return {MUST(child->Wait({})), output};
}

Outcome Run(const Command& command) {
  return Process(command).Wait();
}

std::string BuiltProgram(std::string_view name) {
  return std::string(path::Dir(MUST(os::RealPath("/proc/self/exe")))) + "/" + std::string(name);
}

}  // namespace lumeris::testkit
