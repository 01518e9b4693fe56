#include "pellow/logger.h"

#include "base/os/console.h"

namespace lumeris::pellow {

void OptionalLogger::Println(std::string_view record) const {
  if (logger != nullptr) {
    logger->Print(record);
  } else {
    os::PrintError("%s%s", record, record.ends_with('\n') ? "" : "\n");
  }
}

}  // namespace lumeris::pellow
