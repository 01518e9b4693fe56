#pragma once

#include <string>
#include <string_view>

#include "launch-service/ujrw/ujrw_executor.h"

/// The addresses on an Ardentix server to which launches lead.
namespace lumeris::linkgenerator {

/// The analytics view around the object, which is of a type such as "HOST".
std::string ResolveArdentixE2ELink(const ujrw::UjrwLaunchInfo& target, std::string_view nodeType);

/// The page with the object's details.
std::string ResolveDetailViewLaunchLink(const ujrw::UjrwLaunchInfo& target);

/// The analytics view around parts of a storage system, which `name` tells as dashboards have it. Fails with a
/// `ujrw::CodedError` when it names none.
using StorageLinkResolver = Result<std::string>(const Context& ctx, const linelog::LineWriter& log,
                                                const ujrw::UjrwLaunchInfo& storage, std::string_view name);

StorageLinkResolver ResolveStorageLink;             ///< The whole system; needs no name.
StorageLinkResolver ResolveStorageCacheLink;        ///< "CLPR3" or "3".
StorageLinkResolver ResolveStorageParitygroupLink;  ///< "1-1", or several of them: "1-1,1-2".
StorageLinkResolver ResolveStoragePoolLink;         ///< "Pool_A(12)".
StorageLinkResolver ResolveStoragePortLink;         ///< "CL1-A", or several of them.
StorageLinkResolver ResolveStorageProcessorLink;    ///< "MPB-3". Asks the server.

}  // namespace lumeris::linkgenerator
