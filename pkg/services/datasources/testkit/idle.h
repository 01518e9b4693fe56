/*
 * Gives tests a DataSourceService whose overrides all end in errors::Fail, so a double derived
 * from it need only supply the calls that its test expects. An unexpected call thus leaves by an
 * exception, and not as a failed Result that the code under test could handle quietly. The class
 * keeps no state, and its methods ignore their arguments.
 */
#pragma once

#include "pkg/services/datasources/datasources.h"

namespace lumeris::datasources::testkit {

/// The base of a test double: every call throws unless the test overrides it.
class IdleDataSources : public DataSourceService {
 public:
  // No return follows Fail, here or in the methods below, so each of them relies on it to throw:
  // coming back would run off the end of a function that has a result, which is undefined
  // behavior. The text is the same everywhere and doesn't tell which method was called.
  Result<DataSource> GetDataSource(const Context&, const GetDataSourceQuery&) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<DataSource>> GetDataSources(const Context&, const GetDataSourcesQuery&) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<DataSource>> GetAllDataSources(const Context&) override { errors::Fail("not asked for"); }
  Result<std::vector<DataSource>> GetDataSourcesByType(const Context&, const GetDataSourcesByTypeQuery&) override {
    errors::Fail("not asked for");
  }
  Result<DataSource> GetDefaultDataSource(const Context&, int64_t) override { errors::Fail("not asked for"); }
  Result<DataSource> AddDataSource(const Context&, const AddDataSourceCommand&) override {
    errors::Fail("not asked for");
  }
  Result<DataSource> UpdateDataSource(const Context&, const UpdateDataSourceCommand&) override {
    errors::Fail("not asked for");
  }
  Result<int64_t> DeleteDataSource(const Context&, const DeleteDataSourceCommand&) override {
    errors::Fail("not asked for");
  }
  Result<std::map<std::string, std::string>> DecryptedValues(const Context&, const DataSource&) override {
    errors::Fail("not asked for");
  }
  Result<std::optional<std::string>> DecryptedValue(const Context&, const DataSource&, std::string_view) override {
    errors::Fail("not asked for");
  }
  Result<std::string> DecryptedBasicAuthPassword(const Context&, const DataSource&) override {
    errors::Fail("not asked for");
  }
  Result<std::string> DecryptedPassword(const Context&, const DataSource&) override { errors::Fail("not asked for"); }
  Result<http::Sender> GetHTTPTransport(const Context&, const DataSource&, const httpclient::Provider&,
                                        std::vector<httpclient::Middleware>) override {
    errors::Fail("not asked for");
  }
};

}  // namespace lumeris::datasources::testkit
