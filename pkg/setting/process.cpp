#include "pkg/setting/process.h"

namespace lumeris::setting {

ProcessSettings& MutableProcess() {
  // Never destroyed: tasks may still read it while the process ends.
  static auto* settings = new ProcessSettings;
  return *settings;
}

const ProcessSettings& Process() {
  return MutableProcess();
}

std::string ToAbsUrl(std::string_view relative) {
  return Process().AppUrl + std::string(relative);
}

}  // namespace lumeris::setting
