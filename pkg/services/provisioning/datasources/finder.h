#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/provisioning/datasources/config.h"
#include "pkg/services/provisioning/datasources/datasources.h"

namespace lumeris::provisioning::datasources {

/// The uid that a data source is made with if its entry has none: "P" and 16 hexadecimal digits.
std::string SafeUIDFromName(std::string_view name);

/// The data source that an entry is about: the one of its name, or else of its uid, which has had another name so far.
/// If there are both, the second takes the name, provided that the files have a new one for the first. But name and
/// address together outweigh the uid, so that passwords stay with their addresses.
Result<std::optional<lumeris::datasources::DataSource>> FindStored(const Context& ctx, const Services& services,
                                                                   const UpsertDataSourceFromConfig& entry,
                                                                   const std::vector<Configs>& files);

}  // namespace lumeris::provisioning::datasources
