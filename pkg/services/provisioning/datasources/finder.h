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

/// The uid that the data source of an entry is made with. It comes from the name if the entry has none.
std::string UIDOf(const UpsertDataSourceFromConfig& entry);

/// The data source that an entry is about: the one of its name, or else of its uid, which has had another name so far.
/// If there are both, the second takes the name, provided that the files have a new one for the first. But name and
/// address together outweigh the uid, so that passwords stay with their addresses.
Result<std::optional<lumeris::datasources::DataSource>> FindStored(const Context& ctx, const Services& services,
                                                                   const UpsertDataSourceFromConfig& entry,
                                                                   const std::vector<Configs>& files);

}  // namespace lumeris::provisioning::datasources
