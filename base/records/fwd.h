#pragma once

namespace lumeris::records {

struct Type;

/// Selects the description of exactly T, never that of a base class.
template <class T>
struct Of {};

/// Whether T has a description of its own, from one of the DESCRIBE macros.
template <class T>
concept HasDescription = requires { DescribeType(Of<T>{}); };

}  // namespace lumeris::records
