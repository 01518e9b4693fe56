/*
 * Ties the fields of Settings to their JSON keys; those that DatasourceInfo adds, such as Token,
 * get no key here.
 */
#include "pkg/tsdb/influxdb/models/datasource_info.h"

namespace lumeris::influxdb::models {

DESCRIBE(Settings, FIELD(Version, .json = "version"), FIELD(HTTPMode, .json = "httpMode"),
         FIELD(TimeInterval, .json = "timeInterval"), FIELD(DefaultBucket, .json = "defaultBucket"),
         FIELD(Organization, .json = "organization"), FIELD(MaxSeries, .json = "maxSeries"));

}  // namespace lumeris::influxdb::models
