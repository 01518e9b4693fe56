#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"

/// Links from one data source to another. They have no organisation of their own: those whose data sources have the
/// same uids share them.
namespace lumeris::correlations {

inline constexpr errors::Named ErrSourceDataSourceDoesNotExists{"source data source does not exist"};
inline constexpr errors::Named ErrTargetDataSourceDoesNotExists{"target data source does not exist"};
inline constexpr errors::Named ErrSourceDataSourceReadOnly{"source data source is read only"};
inline constexpr errors::Named ErrCorrelationNotFound{"correlation not found"};
inline constexpr errors::Named ErrUpdateCorrelationEmptyParams{"not enough parameters to edit correlation"};

/// A row of the table "correlation".
struct Correlation {
  std::string UID;
  std::string SourceUID;
  std::string TargetUID;
  std::string Label;
  std::string Description;
};
RECORD(Correlation);

struct CreateCorrelationCommand {
  std::string TargetUID;
  std::string Label;
  std::string Description;

  // Not of the JSON form.
  std::string SourceUID;
  int64_t OrgId = 0;
  bool SkipReadOnlyCheck = false;  ///< For provisioning, to which the read-only data sources belong.
};
RECORD(CreateCorrelationCommand);

/// What is absent stays as it is.
struct UpdateCorrelationCommand {
  std::optional<std::string> Label;
  std::optional<std::string> Description;

  // Not of the JSON form.
  std::string UID;
  std::string SourceUID;
  int64_t OrgId = 0;
};
RECORD(UpdateCorrelationCommand);

struct DeleteCorrelationCommand {
  std::string UID;
  std::string SourceUID;
  int64_t OrgId = 0;
};

struct GetCorrelationQuery {
  std::string UID;
  std::string SourceUID;
  int64_t OrgId = 0;
};

struct GetCorrelationsBySourceUIDQuery {
  std::string SourceUID;
  int64_t OrgId = 0;
};

struct GetCorrelationsQuery {
  int64_t OrgId = 0;
};

struct DeleteCorrelationsBySourceUIDCommand {
  std::string SourceUID;
};

struct DeleteCorrelationsByTargetUIDCommand {
  std::string TargetUID;
};

/// Calls that name a source fail with `ErrSourceDataSourceDoesNotExists` when the organisation lacks it, and changes
/// fail with `ErrSourceDataSourceReadOnly`. Correlations are read only while the organisation has both data sources.
/// Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Also fails with `ErrTargetDataSourceDoesNotExists`.
  virtual Result<Correlation> CreateCorrelation(const Context& ctx, const CreateCorrelationCommand& command) = 0;

  /// Returns the correlation as it is then; `ErrUpdateCorrelationEmptyParams` when the command says nothing.
  virtual Result<Correlation> UpdateCorrelation(const Context& ctx, const UpdateCorrelationCommand& command) = 0;

  virtual Result<> DeleteCorrelation(const Context& ctx, const DeleteCorrelationCommand& command) = 0;

  virtual Result<Correlation> GetCorrelation(const Context& ctx, const GetCorrelationQuery& query) = 0;
  virtual Result<std::vector<Correlation>> GetCorrelationsBySourceUID(const Context& ctx,
                                                                      const GetCorrelationsBySourceUIDQuery& query) = 0;
  virtual Result<std::vector<Correlation>> GetCorrelations(const Context& ctx, const GetCorrelationsQuery& query) = 0;

  // In all organisations, whether the data sources exist or not.

  virtual Result<> DeleteCorrelationsBySourceUID(const Context& ctx,
                                                 const DeleteCorrelationsBySourceUIDCommand& command) = 0;
  virtual Result<> DeleteCorrelationsByTargetUID(const Context& ctx,
                                                 const DeleteCorrelationsByTargetUIDCommand& command) = 0;
};

}  // namespace lumeris::correlations
