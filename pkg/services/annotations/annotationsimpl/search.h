#pragma once

#include "brelko/builder/cond.h"
#include "pkg/services/annotations/models.h"

namespace lumeris::migrator {
class Dialect;
}

namespace lumeris::sqlstore {
class DBSession;
}

namespace lumeris::annotations {

/// The statement that finds annotations, as rows of `ItemDTO`. First asks the database for what makes it quick, such as
/// how rare the tags are. It has to run in the same read transaction, or it misses an annotation whose end is moved
/// meanwhile.
Result<brelko::builder::Fragment> SearchStatement(sqlstore::DBSession& session, const ItemQuery& query,
                                                  bool hasAccessControl);

/// The limit of a query as a clause.
std::string LimitOf(const migrator::Dialect& dialect, int64_t limit);

}  // namespace lumeris::annotations
