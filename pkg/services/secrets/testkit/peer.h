#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace lumeris::secrets::testkit {

/// What an independent program answers; testdata/peer.py lists its commands. Throws when that fails.
std::string AskPeer(std::string_view command, std::initializer_list<std::string_view> arguments);

}  // namespace lumeris::secrets::testkit
