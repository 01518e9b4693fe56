#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/time/time.h"

namespace lumeris::searchV2 {

struct DashboardRecord;

/// The fields whose values are compared as a whole, and can be counted.
enum class Field : uint8_t { Kind, Location, Tag, DsUID, DsType, PanelType, Transformer };

/// As queries name it. Nothing for fields that hold no such values.
std::optional<Field> FieldNamed(std::string_view name);

inline constexpr std::string_view KindFolder = "folder";
inline constexpr std::string_view KindDashboard = "dashboard";
inline constexpr std::string_view KindPanel = "panel";

struct Keyword {
  Field In;
  std::string Value;

  auto operator<=>(const Keyword&) const = default;
};

/// What one hit is made of.
struct Document {
  std::optional<int64_t> Panel;  ///< The panel's number; nothing for the folder or dashboard itself.
  std::string Name;
  std::vector<Keyword> Keywords;
};

/// A folder, or a dashboard with its panels: the documents that are replaced, removed and permitted together.
struct Entity {
  int64_t RowID = 0;
  std::string UID;
  std::string Slug;
  bool IsFolder = false;
  int64_t FolderID = 0;  ///< The `RowID` of the folder in which it is; 0 for none.
  Time Created;
  Time Updated;
  std::vector<Document> Documents;  ///< The first is the folder or dashboard itself.
};

/// Rows have no documents, nor have the panels in collapsed ones.
Entity ToEntity(const DashboardRecord& record);

/// Says in the documents of a dashboard in which folder they are.
void SetLocation(Entity& dashboard, std::string_view folderUID);

}  // namespace lumeris::searchV2
