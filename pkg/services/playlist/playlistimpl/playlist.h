#pragma once

#include <memory>

#include "pkg/services/playlist/playlist.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::playlist {

/// The service on the tables playlist and playlist_item: through the ORM, or with the toggle "newDBLibrary" through the
/// plain session.
std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg);

}  // namespace lumeris::playlist
