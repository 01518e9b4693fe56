#pragma once

#include <map>
#include <string>

#include "base/errors/result.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::datasources {
struct DataSource;
}

namespace lumeris::adapters {

/// A stored data source in the form in which back ends get it, with its secure settings in the clear.
Result<backend::DataSourceInstanceSettings> ModelToInstanceSettings(const datasources::DataSource& dataSource,
                                                                    std::map<std::string, std::string> decrypted);

}  // namespace lumeris::adapters
