#pragma once

#include <cstddef>
#include <string_view>

namespace lumeris::sql::postgres {

/// Whether a statement uses the argument "$number" only to choose rows, so that it is neither stored nor answered:
/// behind the FROM of a SELECT, or behind the WHERE of an UPDATE or a DELETE. In doubt it does not. Only for the
/// driver.
bool OnlyChoosesRows(std::string_view statement, size_t number);

}  // namespace lumeris::sql::postgres
