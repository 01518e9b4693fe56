#pragma once

#include <memory>

namespace lumeris::prom {

class Collector;

/// The customary "process_" metrics: processor time, memory, descriptors, threads and start time.
std::shared_ptr<const Collector> NewProcessCollector();

}  // namespace lumeris::prom
