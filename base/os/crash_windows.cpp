#include "base/os/crash.h"

namespace lumeris::os {

void ReportCrashes(std::string_view) {}

CrashStack::CrashStack() {}

CrashStack::~CrashStack() {}

}  // namespace lumeris::os
