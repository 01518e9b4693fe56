/*
 * Swaps the library panels in a dashboard's JSON for bare references before a save and for their
 * full models after a read, and tells the library elements service which dashboard uses which. The
 * operations share one walk, which goes into rows and refuses a header without uid before the
 * operation sees the panel. JSON values share their data here, so a change made through the walk
 * reaches the dashboard itself. Loading relies on the connections stored under the dashboard's id:
 * without one a panel stays a reference.
 */
#include "pkg/services/librarypanels/librarypanelsimpl/service.h"

#include <set>

#include "base/json/json.h"
#include "pkg/services/libraryelements/libraryelements.h"

namespace lumeris::librarypanels {
namespace {

using libraryelements::LibraryElementDTO;

/// A library panel within the list that holds it.
struct Place {
  json::Value Panels;  ///< The model's own list, so that a change of it changes the model.
  size_t Index = 0;
  std::string UID;

  json::Value Panel() const { return Panels.At(Index); }
  void Replace(json::Value panel) { Panels.SetAt(Index, std::move(panel)); }
};

/// Visits the library panels of a list, and of the rows in it, until a visit fails.
template <class Visitor>
Result<> Walk(json::Value panels, const Visitor& visit) {
  for (size_t index = 0; index < panels.Size() && panels.IsArray(); ++index) {
    const json::Value& panel = panels.At(index);
    // A row is searched but never taken for a library panel, even if it has a header itself.
    if (panel["type"].AsString() == "row") {
      TRY(Walk(panel["panels"], visit));
      continue;
    }
    const json::Value& header = panel["libraryPanel"];
    if (header.IsNull()) {
      continue;
    }
    // A uid that isn't text, such as 5, counts as missing.
    const std::string uid(header["uid"].AsString().value_or(""));
    if (uid.empty()) {
      return ErrPanelHeaderNoUID;
    }
    TRY(visit(Place{panels, index, uid}));
  }
  return {};
}

json::Value PanelsOf(const models::Dashboard& dashboard) {
  return dashboard.Data.Interface()["panels"];
}

Result<std::set<std::string>> UsedUIDs(const models::Dashboard& dashboard) {
  std::set<std::string> uids;
  TRY(Walk(PanelsOf(dashboard), [&](const Place& place) -> Result<> {
    uids.insert(place.UID);
    return {};
  }));
  return uids;
}

json::Value Reference(std::string_view uid) {
  return json::Value::Object({{"uid", uid}});
}

/// Gives the panel the place and the id that another has in the dashboard.
void SetPlaceAndID(json::Value& panel, const json::Value& other) {
  const json::Value& position = other["gridPos"];
  // An id that isn't an integer, such as "6", becomes 0.
  const int64_t id = other["id"].AsInt64().value_or(0);
  if (position.IsObject()) {
    panel.Set("gridPos", position);
  } else {
    // Otherwise the position in the library panel's own model would show up in the dashboard.
    panel.Erase("gridPos");
  }
  panel.Set("id", id);
}

Result<json::Value> Header(const LibraryElementDTO& element) {
  const json::Value meta = TRY(json::ToValue(element.Meta));
  return json::Value::Object({{"uid", element.UID},
                              {"name", element.Name},
                              {"type", element.Type},
                              {"description", element.Description},
                              {"version", element.Version},
                              {"meta", meta}});
}

class LibraryPanelService final : public Service {
 public:
  explicit LibraryPanelService(libraryelements::Service& elements) : elements(elements) {}

  Result<> LoadLibraryPanelsForDashboard(const Context& ctx, models::Dashboard& dashboard) override {
    // Spares a dashboard without library panels the query, and finds a header without uid before
    // anything is changed.
    if (TRY(UsedUIDs(dashboard)).empty()) {
      return {};
    }
    // Asks by dashboard and names no user, so somebody who may read the dashboard gets its panels
    // from closed folders too.
    const auto connected = TRY(elements.GetElementsForDashboard(ctx, dashboard.Id));
    return Walk(PanelsOf(dashboard), [&](Place place) -> Result<> {
      json::Value panel = place.Panel();
      const auto found = connected.find(place.UID);
      if (found == connected.end()) {
        // The element is gone or not connected. The panel keeps its other fields, and as it shares
        // its data with the list, nothing has to be replaced.
        SetPlaceAndID(panel, panel);
        panel.Set("libraryPanel", Reference(place.UID));
        return {};
      }
      const LibraryElementDTO& element = found->second;
      // The uid may be that of another kind of element, such as a variable: then the panel stays
      // as it is.
      if (element.Kind != libraryelements::PanelElement) {
        return {};
      }
      json::Value model;
      if (!element.Model.Text.empty()) {
        TRY_OR(json::Unmarshal(element.Model.Text, model),
               errors::Format("could not convert library panel to simplejson model: %w", error));
      }
      // Id and position come from the dashboard, the rest from the element: id 99 in the model
      // gives way to id 4 in the panel.
      SetPlaceAndID(model, panel);
      model.Set("libraryPanel", TRY(Header(element)));
      place.Replace(std::move(model));
      return {};
    });
  }

  Result<> CleanLibraryPanelsForDashboard(models::Dashboard& dashboard) override {
    return Walk(PanelsOf(dashboard), [](Place place) -> Result<> {
      const json::Value panel = place.Panel();
      const json::Value& position = panel["gridPos"];
      // A panel without a usable id gets its index in the list: the one at index 3 gets id 3. A
      // missing position is stored as null, which loading removes again.
      place.Replace(json::Value::Object({{"id", panel["id"].AsInt64().value_or(static_cast<int64_t>(place.Index))},
                                         {"gridPos", position.IsObject() ? position : json::Value()},
                                         {"libraryPanel", Reference(place.UID)}}));
      return {};
    });
  }

  Result<> ConnectLibraryPanelsForDashboard(const Context& ctx, const user::SignedInUser& user,
                                            const models::Dashboard& dashboard) override {
    // An empty set is passed on as well, so that a dashboard that has lost its last library panel
    // loses its connections.
    const std::set<std::string> uids = TRY(UsedUIDs(dashboard));
    return elements.ConnectElementsToDashboard(ctx, user, {uids.begin(), uids.end()}, dashboard.Id);
  }

  Result<> ImportLibraryPanelsForDashboard(const Context& ctx, const user::SignedInUser& user,
                                           const simplejson::Json& definitions,
                                           const models::Dashboard& dashboard) override {
    // Panels that the dashboard uses already may lie in folders that are closed to the user.
    const auto connected = TRY(elements.GetElementsForDashboard(ctx, dashboard.Id));
    return Walk(PanelsOf(dashboard), [&](const Place& place) -> Result<> {
      const json::Value definition = definitions.Interface()[place.UID];
      if (definition.IsNull() || connected.contains(place.UID)) {
        return {};
      }
      // An element made for an earlier panel of the same list is found here, so a uid that occurs
      // twice is created once. Errors other than a missing element end the import.
      const Result<LibraryElementDTO> existing = elements.GetElement(ctx, user, place.UID);
      if (existing || !existing.Err().Is(libraryelements::ErrElementNotFound)) {
        return existing.Status();
      }
      // The name comes from the dashboard's header, as the definition isn't asked for one.
      const std::string name(place.Panel()["libraryPanel"]["name"].AsString().value_or(""));
      if (name.empty()) {
        return ErrPanelHeaderNoName;
      }
      json::Value model = definition["model"].DeepCopy();
      model.Set("libraryPanel", Reference(place.UID));
      const std::string text = TRY(json::Marshal(model));
      return elements
          .CreateElement(ctx, user,
                         {.FolderID = dashboard.FolderId,
                          .Name = name,
                          .Model = {text},
                          .Kind = libraryelements::PanelElement,
                          .UID = place.UID})
          .Status();
    });
  }

 private:
  libraryelements::Service& elements;
};

}  // namespace

std::unique_ptr<Service> ProvideService(libraryelements::Service& elements) {
  return std::make_unique<LibraryPanelService>(elements);
}

}  // namespace lumeris::librarypanels
