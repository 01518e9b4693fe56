#include "launch-service/testkit/installed_launcher.h"

#include <filesystem>
#include <thread>

#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::launch_service::testkit {

InstalledLauncher::InstalledLauncher(const std::string& source)
    : Program(Home / "launcher/bin/" + std::string(path::Base(source))) {
  std::filesystem::create_directories(path::Dir(Program));
  std::filesystem::copy_file(source, Program);
  for (const char* name : {".system_environment", ".lumeris_host_info", ".vtr_customize"}) {
    WriteProperties(name, "");
  }
}

void InstalledLauncher::WriteProperties(std::string_view name, std::string_view content) const {
  Home.Write(text::Concat("data/system/", name), content);
}

std::string InstalledLauncher::Log() const {
  return os::ReadFile(Home / "log/ujrw-launcher/ujrw-launcher.log").Or("");
}

std::string InstalledLauncher::AwaitServer(size_t count) const {
  constexpr std::string_view Announcement = " Serving ujrw launcher at ";
  while (true) {
    const std::string log = Log();
    const auto [address, rest, complete] = text::Cut(text::CutLast(log, Announcement).After, "\n");
    if (text::Count(log, Announcement) == count && complete) {
      return std::string(address);
    }
    std::this_thread::yield();
  }
}

}  // namespace lumeris::launch_service::testkit
