/*
 * Keeps administrative changes going while other tasks load the same servers, until the shared
 * flag ends the loop. One administrator is signed in per server, and the rounds go through them in
 * turn. Each round takes rights from one user, makes and removes a team, a guest and a contact
 * point, and then gives the rights back. The flag is read only between rounds, so a round that has
 * begun also attempts its cleanup.
 */
#pragma once

#include <atomic>

#include "bench/endurance/alerts.h"
#include "bench/endurance/visitor.h"

namespace lumeris::endurance {

/// Changes users, rights, data sources and contact points, each time on another server. The users' ids begin with 2.
inline void Administer(const Fleet& fleet, size_t users, Report& report, const std::atomic<bool>& isOver) {
  constexpr const char* ContactPoints = "/api/v1/provisioning/contact-points";
  constexpr const char* Policies = "/api/v1/provisioning/policies";
  std::vector<Visitor> admins;
  for (size_t server = 0; server < fleet.Size(); ++server) {
    admins.emplace_back(fleet, server, report).SignIn("admin", "admin");
  }
  for (size_t round = 0; !isOver; ++round) {
    Visitor& admin = admins[round % admins.size()];
    // With 64 users, round 0 and round 64 both take id 2, and round 63 takes id 65. There has to
    // be at least one user, or the remainder divides by zero.
    const size_t user = round % users + 2;
    admin.Do("PATCH", text::Format("/api/org/users/%d", user), R"({"role":"Viewer"})");
    admin.Do("PUT", "/api/datasources/uid/test",
             text::Format(R"({"name":"Test","type":"testdata","access":"proxy","jsonData":{"round":%d}})", round));
    if (const auto team = admin.Ask("POST", "/api/teams", text::Format(R"({"name":"Team %d"})", round));
        team && team->Status == 200) {
      const std::string id = team->Json()["teamId"].String();
      admin.Do("POST", text::Concat("/api/teams/", id, "/members"), text::Format(R"({"userId":%d})", user));
      admin.Do("POST", "/api/folders/hosts/permissions",
               text::Format(R"({"items":[{"role":"Viewer","permission":1},{"teamId":%s,"permission":2}]})", id));
      // Only a team that was created gets here, since the steps before need the id from its
      // answer.
      admin.Do("DELETE", "/api/teams/" + id);
    }
    if (const auto guest = admin.Ask("POST", "/api/admin/users", R"({"login":"guest","password":"secret"})");
        guest && guest->Status == 200) {
      admin.Do("DELETE", "/api/admin/users/" + guest->Json()["id"].String());
    }
    // An outage may leave contact points behind, so each has a name of its own.
    const std::string name = text::Format("spare-%d", round);
    const std::string spare =
        text::Format(R"({"uid":%q,"name":%q,"type":"webhook","settings":{"url":"http://127.0.0.1/"}})", name, name);
    if (admin.Do("POST", ContactPoints, spare)) {
      // Both sets of policies keep the route for watched hosts, so their notifications still go to
      // the webhook that counts them.
      admin.Do("PUT", Policies, Alerts::Policies(name));
      admin.Do("PUT", text::Concat(ContactPoints, "/", name), spare);
      // The policies have to let go of the contact point before it is deleted. If this fails, it
      // stays, as they may still name it.
      if (admin.Do("PUT", Policies, Alerts::Policies("zephrin-default-email"))) {
        admin.Do("DELETE", text::Concat(ContactPoints, "/", name));
      }
    }
    admin.Do("PATCH", text::Format("/api/org/users/%d", user), R"({"role":"Editor"})");
  }
}

}  // namespace lumeris::endurance
