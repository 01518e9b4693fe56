/*
 * Adds up the seconds and nanoseconds of the calling thread's CPU clock.
 */
#include "base/os/thread_time.h"

#include <ctime>

namespace lumeris::os {

Duration ThreadTime() {
  timespec used{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
  return used.tv_sec * 1s + used.tv_nsec * 1ns;
}

}  // namespace lumeris::os
