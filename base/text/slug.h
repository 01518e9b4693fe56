#pragma once

#include <string>
#include <string_view>

namespace lumeris::text {

/// The form of a title for URLs: lower-case ASCII letters, digits, "_" and single "-". Other scripts are
/// transliterated, "&" and "@" become "and" and "at", quotes are dropped. Empty when nothing of the title is left.
///
/// Slugs are stored and looked up, so the result for a given title must never change.
std::string Slugify(std::string_view title);

}  // namespace lumeris::text
