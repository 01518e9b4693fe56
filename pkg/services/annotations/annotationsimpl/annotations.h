/*
 * Declares the factory of the repository that keeps annotations in SQL, with forward declarations
 * in place of its dependencies' headers. The arguments are held by reference and must outlive the
 * result.
 */
#pragma once

#include <memory>

#include "pkg/services/annotations/annotations.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace setting { struct Cfg; }
namespace tag { class Service; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::annotations {

std::unique_ptr<Repository> ProvideRepository(db::DB& db, const setting::Cfg& cfg, tag::Service& tags,
                                              const tasks::Clock& clock);

}  // namespace lumeris::annotations
