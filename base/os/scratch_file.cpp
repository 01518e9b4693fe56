#include "base/os/scratch_file.h"

#include <fcntl.h>

#include "base/crypto/random.h"
#include "base/text/path.h"

namespace lumeris::os {

Result<File> CreateScratchFile(std::string_view prefix) {
  const std::string name = std::string(prefix) + crypto::RandomText(16);
  return File::Open(path::Join(TemporaryDirectory(), name), O_RDWR | O_CREAT | O_EXCL, 0600);
}

}  // namespace lumeris::os
