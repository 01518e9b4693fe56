#pragma once

namespace lumeris::os {

/// Raises the process's limit on open descriptors as far as it may. The usual 1,024 are few for a server.
void RaiseDescriptorLimit();

}  // namespace lumeris::os
