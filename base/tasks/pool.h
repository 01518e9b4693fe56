#pragma once

#include <functional>

namespace lumeris::tasks {

/// Runs `job` on the process's elastic pool: on an idle thread if there is one, else on a new one, so that no job
/// ever waits behind a blocked one. Threads that stay idle for a while end. An exception that leaves the job is logged.
///
/// Nobody joins the job. Use a `Group`, unless the caller has its own way of waiting for the end.
void Submit(std::move_only_function<void()> job);

}  // namespace lumeris::tasks
