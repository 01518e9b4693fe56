#include "pkg/expr/data_source.h"

#include "pkg/plugins/adapters/adapters.h"
#include "pkg/services/datasources/datasources.h"

namespace lumeris::expr {

Result<backend::DataSourceInstanceSettings> InstanceSettings(const Context& ctx,
                                                             datasources::DataSourceService& dataSources,
                                                             const datasources::DataSource& dataSource) {
  std::map<std::string, std::string> decrypted;
  // Secrets lie under a data source's name, which a stored one may share with one that is not stored.
  if (dataSource.Id > 0) {
    decrypted = TRY(dataSources.DecryptedValues(ctx, dataSource));
  }
  return adapters::ModelToInstanceSettings(dataSource, std::move(decrypted));
}

}  // namespace lumeris::expr
