/*
 * Lets a test implement just the calls it expects: a double derives from the class and overrides
 * those, and any other call fails loudly instead of giving a plausible answer.
 */
#pragma once

#include "pkg/services/libraryelements/libraryelements.h"

namespace lumeris::libraryelements::testkit {

/// The base of a test double: every call throws unless the test overrides it.
class IdleElements : public Service {
 public:
  // Fail must not return. There is no return statement after it, and running off the end of a
  // function with a result is undefined behaviour.
  Result<LibraryElementDTO> CreateElement(const Context&, const user::SignedInUser&,
                                          const CreateLibraryElementCommand&) override {
    errors::Fail("not asked for");
  }
  Result<LibraryElementDTO> GetElement(const Context&, const user::SignedInUser&, std::string_view) override {
    errors::Fail("not asked for");
  }
  // The real service answers ErrElementNotFound when no name matches; a double that needs this has
  // to return it itself.
  Result<std::vector<LibraryElementDTO>> GetLibraryElementsByName(const Context&, const user::SignedInUser&,
                                                                  std::string_view) override {
    errors::Fail("not asked for");
  }
  Result<LibraryElementSearchResult> GetAllLibraryElements(const Context&, const user::SignedInUser&,
                                                           const LibraryElementSearchQuery&) override {
    errors::Fail("not asked for");
  }
  Result<LibraryElementDTO> PatchLibraryElement(const Context&, const user::SignedInUser&,
                                                const PatchLibraryElementCommand&, std::string_view) override {
    errors::Fail("not asked for");
  }
  Result<int64_t> DeleteLibraryElement(const Context&, const user::SignedInUser&, std::string_view) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<LibraryElementConnectionDTO>> GetConnections(const Context&, const user::SignedInUser&,
                                                                  std::string_view) override {
    errors::Fail("not asked for");
  }
  // The failure is thrown, not returned as a Result, so code under test can't take it for an
  // ordinary error of the service and handle it.
  Result<> DeleteLibraryElementsInFolder(const Context&, const user::SignedInUser&, std::string_view) override {
    errors::Fail("not asked for");
  }
  // An empty map would be a valid answer for a dashboard without elements, so a test that wants
  // one has to say so.
  Result<std::map<std::string, LibraryElementDTO>> GetElementsForDashboard(const Context&, int64_t) override {
    errors::Fail("not asked for");
  }
  Result<> ConnectElementsToDashboard(const Context&, const user::SignedInUser&, const std::vector<std::string>&,
                                      int64_t) override {
    errors::Fail("not asked for");
  }
  // Fails even though there is no value to make up, so that an unexpected disconnect doesn't pass
  // as a success.
  Result<> DisconnectElementsFromDashboard(const Context&, int64_t) override { errors::Fail("not asked for"); }
};

}  // namespace lumeris::libraryelements::testkit
