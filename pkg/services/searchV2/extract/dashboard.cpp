/*
 * Summarises a dashboard's JSON while streaming through it once. ReadMember handles the top-level
 * keys, ReadPanel collects the references of a panel and its queries, and ReadTemplateVariable
 * records what each data source variable stands for. As the variables may follow the panels in the
 * document, references to them stay as written until Read has consumed everything; only then does
 * ReplaceVariables swap them. A failure is kept in the reader, so most methods read on without
 * checking, and Read reports it at the end beside what was gathered.
 */
#include "pkg/services/searchV2/extract/dashboard.h"

#include <algorithm>
#include <functional>
#include <map>
#include <unordered_map>
#include <utility>

#include "base/json/reader.h"
#include "base/text/numbers.h"

namespace lumeris::extract {

DESCRIBE(PanelInfo, FIELD(ID, .json = "id"), FIELD(Title, .json = "title"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Type, .json = "type,omitempty"),
         FIELD(PluginVersion, .json = "pluginVersion,omitempty"), FIELD(Datasource, .json = "datasource,omitempty"),
         FIELD(Transformer, .json = "transformer,omitempty"), FIELD(Collapsed, .json = "collapsed,omitempty"));

// Fields without omitempty, such as the title and the tags, are written even when empty. The uid
// isn't taken from the document: ReadMember skips that key.
DESCRIBE(DashboardInfo, FIELD(UID, .json = "uid,omitempty"), FIELD(ID, .json = "id,omitempty"),
         FIELD(Title, .json = "title"), FIELD(Description, .json = "description,omitempty"),
         FIELD(Tags, .json = "tags"), FIELD(TemplateVars, .json = "templateVars,omitempty"),
         FIELD(Datasource, .json = "datasource,omitempty"), FIELD(Panels, .json = "panels"),
         FIELD(SchemaVersion, .json = "schemaVersion"), FIELD(LinkCount, .json = "linkCount"),
         FIELD(TimeFrom, .json = "timeFrom"), FIELD(TimeTo, .json = "timeTo"), FIELD(TimeZone, .json = "timezone"),
         FIELD(Refresh, .json = "refresh,omitempty"), FIELD(ReadOnly, .json = "readOnly,omitempty"));

namespace {

using dslookup::DatasourceLookup;
using dslookup::DataSourceRef;
using References = std::vector<DataSourceRef>;

bool IsVariable(const DataSourceRef& reference) {
  return reference.UID.starts_with('$');
}

/// Whether the reference stands for the data sources of the queries, or of another panel.
bool IsMarker(const DataSourceRef& reference) {
  return reference.UID == "-- Mixed --" || reference.UID == "-- Dashboard --";
}

/// Keeps one reference for each uid, the last.
class Collection {
 public:
  // Takes null so that a result of ByRef can be passed on directly; a reference that resolves to
  // nothing is simply not added.
  void Add(const DataSourceRef* found) {
    if (found == nullptr || found->UID.empty()) {
      return;
    }
    // The map holds each uid's index in the list, so a repeat overwrites its entry in place.
    // Adding p1, m1 and p1 again leaves two entries, with p1 still first.
    const auto [place, isNew] = places.try_emplace(found->UID, references.size());
    if (isNew) {
      references.push_back(*found);
    } else {
      references[place->second] = *found;
    }
  }

  References Take() && { return std::move(references); }

 private:
  References references;
  std::unordered_map<std::string, size_t> places;
};

/// A variable stands for many data sources in each of many panels, which together could fill the memory.
constexpr size_t MaxReplaced = 1'000'000;

// Turns "$every" into "every" and "${some}" into "some". The reference must start with "$", which
// ReplaceVariables ensures by passing only those that IsVariable accepts; substr(1) would throw on
// an empty one.
std::string_view VariableName(std::string_view reference) {
  if (!reference.starts_with("${")) {
    return reference.substr(1);
  }
  reference.remove_prefix(2);
  if (reference.ends_with('}')) {
    reference.remove_suffix(1);
  }
  return reference;
}

/// The elements of an array, or the values of an object. Anything else counts as empty.
template <class Visitor>
void ForEachValue(json::Reader& reader, Visitor visit) {
  // Targets may be written as an array or as an object with arbitrary keys. Other kinds are
  // skipped, so they don't fail the document.
  if (reader.Peek() == json::Kind::Array) {
    reader.BeginArray();
    while (reader.NextItem()) {
      visit();
    }
  } else if (reader.Peek() == json::Kind::Object) {
    reader.BeginObject();
    while (reader.NextKey()) {
      visit();
    }
  } else {
    reader.Skip();
  }
}

/// Calls `visit` for each element that isn't null.
template <class Visitor>
void ForEachItem(json::Reader& reader, Visitor visit) {
  reader.BeginArray();
  while (reader.NextItem()) {
    if (!reader.SkipNull()) {
      visit();
    }
  }
}

/// Calls `visit` with each key whose value isn't null.
template <class Visitor>
void ForEachMember(json::Reader& reader, Visitor visit) {
  reader.BeginObject();
  while (const std::optional<std::string_view> next = reader.NextKey()) {
    // Copied before SkipNull moves the reader on, so that the key doesn't depend on what the
    // reader does with its view.
    const std::string key(*next);
    if (!reader.SkipNull()) {
      visit(key);
    }
  }
}

class DashboardReader {
 public:
  DashboardReader(std::string_view document, const DatasourceLookup& lookup) : reader(document), lookup(lookup) {}

  ReadDashboardResult Read() {
    ForEachMember(reader, [&](std::string_view key) { ReadMember(key); });
    Collection ofAllPanels;
    for (PanelInfo& panel : info.Panels) {
      // The order of these steps matters. A variable that stands for nothing leaves the panel
      // empty, so it gets the default like a panel without any reference. Markers go only after
      // that: a panel that has just "-- Dashboard --" ends up with no data source instead of the
      // default.
      ReplaceVariables(panel.Datasource);
      if (panel.Datasource.empty() && panel.Type != "row") {
        // ByRef never returns null when given no reference, so this needs no check.
        panel.Datasource.push_back(*lookup.ByRef(std::nullopt));
      }
      std::erase_if(panel.Datasource, IsMarker);
      for (const DataSourceRef& reference : panel.Datasource) {
        ofAllPanels.Add(&reference);
      }
    }
    info.Datasource = std::move(ofAllPanels).Take();
    return {.Info = std::move(info), .Outcome = reader.Status()};
  }

 private:
  void ReadMember(std::string_view key) {
    if (key == "id") {
      info.ID = reader.ReadInt64();
    } else if (key == "title") {
      info.Title = reader.ReadString();
    } else if (key == "description") {
      info.Description = reader.ReadString();
    } else if (key == "timezone") {
      info.TimeZone = reader.ReadString();
    } else if (key == "tags") {
      ForEachItem(reader, [&] { info.Tags.emplace_back(reader.ReadString()); });
    } else if (key == "time") {
      const json::Value range = reader.ReadValue();
      // A bound that isn't a string keeps its former value: {"from": "now-1h", "to": 5} sets only
      // TimeFrom and doesn't fail the document.
      info.TimeFrom = range["from"].AsString().value_or(info.TimeFrom);
      info.TimeTo = range["to"].AsString().value_or(info.TimeTo);
    } else if (key == "links") {
      // Not ForEachItem, which would pass over null elements; here they count as links too.
      reader.BeginArray();
      while (reader.NextItem()) {
        reader.Skip();
        info.LinkCount++;
      }
    } else if (key == "panels") {
      ForEachItem(reader, [&] { info.Panels.push_back(ReadPanel()); });
    } else if (key == "refresh" && reader.Peek() == json::Kind::String) {
      // A refresh of another kind, such as false, doesn't meet the condition above and reaches the
      // last branch, which skips it without a failure.
      info.Refresh = reader.ReadString();
    } else if (key == "editable") {
      const bool editable = reader.ReadBool();
      // The second check keeps a value that isn't a boolean, such as 1, from passing for false and
      // marking the dashboard as read-only.
      info.ReadOnly = !editable && !reader.Failed();
    } else if (key == "schemaVersion") {
      ReadSchemaVersion();
    } else if (key == "templating") {
      ForEachMember(reader, [&](std::string_view part) {
        if (part == "list") {
          ForEachItem(reader, [&] { ReadTemplateVariable(); });
        } else {
          reader.Skip();
        }
      });
    } else {
      reader.Skip();
    }
  }

  void ReadSchemaVersion() {
    if (reader.Peek() == json::Kind::String) {
      // Both "36" and 36 give 36. Text that isn't a number leaves the version at 0 and isn't a
      // failure.
      if (const Result<int64_t> version = text::ParseInt(reader.ReadString())) {
        info.SchemaVersion = *version;
      }
    } else if (reader.Peek() == json::Kind::Number) {
      info.SchemaVersion = reader.ReadInt64();
    } else {
      reader.Skip();
    }
  }

  void ReadTemplateVariable() {
    std::string name;
    std::string type;
    json::Value query;
    json::Value current;
    ForEachMember(reader, [&](std::string_view key) {
      if (key == "name") {
        name = reader.ReadString();
        // Listed whatever the variable's type; only those of the type "datasource" also get an
        // entry in `variables`.
        info.TemplateVars.push_back(name);
      } else if (key == "type") {
        type = reader.ReadString();
      } else if (key == "query") {
        query = reader.ReadValue();
      } else if (key == "current") {
        ForEachMember(reader, [&](std::string_view part) {
          if (part == "value") {
            current = reader.ReadValue();
          } else {
            reader.Skip();
          }
        });
      } else {
        reader.Skip();
      }
    });
    // The keys may come in any order, and the type even last, so the parts are gathered first and
    // judged only here.
    if (type != "datasource") {
      return;
    }
    Collection meant;
    // For a data source variable the query is the type of data source to choose from. If it isn't
    // a string, the variable stands for nothing.
    if (const std::optional<std::string_view> sourceType = query.AsString()) {
      // The current value may be one string or an array of them, so both the value itself and its
      // items are tried. With ["default","p1","Metrics","gone"], where "Metrics" is the name of p1
      // and "gone" is unknown, p1 is kept once and "gone" adds nothing.
      AddChosen(meant, current, *sourceType);
      for (const json::Value& item : current.Items()) {
        AddChosen(meant, item, *sourceType);
      }
    }
    // When two variables share a name, the later one replaces the earlier.
    variables[name] = std::move(meant).Take();
  }

  /// What one current value of a variable stands for.
  void AddChosen(Collection& meant, const json::Value& value, std::string_view sourceType) const {
    const std::optional<std::string_view> chosen = value.AsString();
    if (!chosen || chosen->empty() || *chosen == "No data sources found") {
      return;
    }
    // The choice of all covers just the data sources of the variable's type, not the whole
    // organisation's.
    if (*chosen == "$__all") {
      for (const DataSourceRef& reference : lookup.ByType(sourceType)) {
        meant.Add(&reference);
      }
      return;
    }
    const DataSourceRef* found = lookup.ByRef(DataSourceRef{.UID = std::string(*chosen)});
    // Tried only after the lookup, so a data source that is really named "default" wins over the
    // organisation's default.
    if (found == nullptr && *chosen == "default") {
      found = lookup.ByRef(std::nullopt);
    }
    meant.Add(found);
  }

  PanelInfo ReadPanel() {
    PanelInfo panel;
    Collection sources;
    reader.BeginObject();
    // Not ForEachMember, which drops nulls: "datasource": null has to reach ReadReference, where
    // it means the default data source.
    while (const std::optional<std::string_view> next = reader.NextKey()) {
      const std::string key(*next);
      if (key == "datasource") {
        ReadReference(sources);
      } else if (key == "targets") {
        ForEachValue(reader, [&] { ReadTarget(sources); });
      } else if (!reader.SkipNull()) {
        ReadPanelMember(key, panel);
      }
    }
    panel.Datasource = std::move(sources).Take();
    return panel;
  }

  void ReadPanelMember(std::string_view key, PanelInfo& panel) {
    if (key == "id") {
      panel.ID = reader.ReadInt64();
    } else if (key == "type") {
      panel.Type = reader.ReadString();
    } else if (key == "title") {
      panel.Title = reader.ReadString();
    } else if (key == "description") {
      panel.Description = reader.ReadString();
    } else if (key == "pluginVersion") {
      panel.PluginVersion = reader.ReadString();
    } else if (key == "panels") {
      // Inner panels are read the same way, but Read resolves only the outer ones. The data
      // sources of inner panels therefore don't enter the dashboard's own list.
      ForEachItem(reader, [&] { panel.Collapsed.push_back(ReadPanel()); });
    } else if (key == "transformations") {
      ForEachItem(reader, [&] {
        ForEachMember(reader, [&](std::string_view part) {
          if (part == "id" && reader.Peek() == json::Kind::String) {
            panel.Transformer.emplace_back(reader.ReadString());
          } else {
            reader.Skip();
          }
        });
      });
    } else {
      reader.Skip();
    }
  }

  void ReadTarget(Collection& sources) {
    if (reader.SkipNull()) {
      return;
    }
    reader.BeginObject();
    while (const std::optional<std::string_view> key = reader.NextKey()) {
      if (*key == "datasource") {
        ReadReference(sources);
      } else {
        reader.Skip();
      }
    }
  }

  // Accepts a plain string, an object with uid and type, or null. Null, or an object with only a
  // type, leaves the uid empty, and ByRef turns that into the default. Values of other kinds are
  // skipped and add nothing.
  void ReadReference(Collection& sources) {
    DataSourceRef written;
    if (reader.Peek() == json::Kind::String) {
      written.UID = reader.ReadString();
    } else if (reader.Peek() == json::Kind::Object) {
      ForEachMember(reader, [&](std::string_view key) {
        if (key == "uid") {
          written.UID = reader.ReadString();
        } else if (key == "type") {
          written.Type = reader.ReadString();
        } else {
          reader.Skip();
        }
      });
    } else if (!reader.SkipNull()) {
      reader.Skip();
      return;
    }
    // After a failure the uid may be empty because it couldn't be read; going on would then add
    // the default, which the document never named.
    if (reader.Failed()) {
      return;
    }
    // Variables and markers are kept as written, since Read needs them later. Anything else is
    // resolved now, and an unknown uid or name gives null, which Add ignores.
    sources.Add(IsVariable(written) || IsMarker(written) ? &written : lookup.ByRef(written));
  }

  void ReplaceVariables(References& references) {
    // Moves the variables to the end and keeps the order of the rest: "$a", p1, "$b" becomes p1,
    // "$a", "$b". They are then copied out and erased, because inserting into the list while
    // walking it would invalidate the iterators.
    const auto firstVariable = std::ranges::stable_partition(references, std::not_fn(IsVariable)).begin();
    const References replaced(firstVariable, references.end());
    references.erase(firstVariable, references.end());
    for (const DataSourceRef& reference : replaced) {
      const auto found = variables.find(VariableName(reference.UID));
      // A variable without an entry, such as one of the type "query", is dropped. The limit is
      // checked before a list is added, so the total can pass it, but by less than the length of
      // that one list.
      if (found != variables.end() && countOfReplaced < MaxReplaced) {
        countOfReplaced += found->second.size();
        references.insert(references.end(), found->second.begin(), found->second.end());
      }
    }
  }

  json::Reader reader;
  // Held by reference, so the lookup must live as long as this reader.
  const DatasourceLookup& lookup;
  DashboardInfo info;
  std::map<std::string, References, std::less<>> variables;  ///< The data sources that each one stands for.
  // Summed over all panels of the document, not for each panel.
  size_t countOfReplaced = 0;
};

}  // namespace

ReadDashboardResult ReadDashboard(std::string_view document, const DatasourceLookup& lookup) {
  return DashboardReader(document, lookup).Read();
}

}  // namespace lumeris::extract
