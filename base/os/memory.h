#pragma once

namespace lumeris::os {

/// Lets each of the allocator's heaps keep up to 16 MiB of freed memory. Left alone, it gives back all but 128 KiB, and
/// the next large document or result spends most of its time in page faults. Call it first in a program that serves.
void KeepFreedMemory();

}  // namespace lumeris::os
