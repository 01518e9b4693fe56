#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "plugin-sdk/backend/data.h"

/// For the tests of the back ends that speak SQL.
namespace lumeris::sqleng::testkit {

/// Asks about the 20 seconds from 1600000000 on.
backend::DataResponse Ask(backend::QueryDataHandler& backEnd, const backend::DataSourceInstanceSettings& settings,
                          std::string_view sql, std::string_view format);

/// The names and cells of the only frame's fields, such as "n 1 2 3, s a b c"; or the error.
std::string Outline(const backend::DataResponse& response);

/// Uses each macro on a table "m" of the database. It has the rows of the hosts "a" and "b" for 1599999999, 1600000001,
/// 1600000019 and 1600000021: that second as the times "at", "epoch" and "nano", and its last two digits as the
/// "value", to which "b" adds a half. `answer` gives the outline of a time series.
void ExpectMacrosToRun(const std::function<std::string(std::string_view sql)>& answer);

}  // namespace lumeris::sqleng::testkit
