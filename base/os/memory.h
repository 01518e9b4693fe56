#pragma once

#include <cstddef>
#include <memory>
#include <string>

#include "base/context/context.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::os {

/// Lets each of the allocator's heaps keep up to 64 MiB of freed memory, for blocks of less than 8 MiB. Left alone, it
/// gives back all but 128 KiB, and the next large document or result spends most of its time in page faults. In return
/// there is no more than one heap for each processor. The allocator would make eight, and what one keeps is of no use
/// to the threads of the others, so that a busy server would grow for a long time. Call it first in a program that
/// serves.
void KeepFreedMemory();

/// Gives back to the system what the allocator keeps, every few seconds in which the process has worked, until the
/// context ends. Otherwise each heap would hold on to the largest answer that it ever held, hundreds of megabytes in
/// all. For a program that has called `KeepFreedMemory`.
Result<> ReturnFreedMemory(const Context& ctx, tasks::Clock& clock);

/// `text.reserve(size)`, for room that will soon be filled. Many megabytes are asked to come in huge pages: they are
/// always new to the process, and faulting them in page by page takes longer than filling them.
void ReserveToFill(std::string& text, size_t size);

/// New memory of many megabytes, in huge pages too, for anything that will soon fill it. It is not initialised.
std::shared_ptr<void> NewMemoryToFill(size_t size);

}  // namespace lumeris::os
