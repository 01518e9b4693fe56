#pragma once

#include "plugin-sdk/backend/pluginv2/services.h"

/// The kinds of plug-in, one for each service of the protocol. A kind has two hooks: in a plug-in's process
/// `GRPCServer` puts the implementation, which must be set, on the server; in the host `GRPCClient` makes the client.
namespace lumeris::backend::grpcplugin {

using pluginv2::DataClient;
using pluginv2::DataServer;
using pluginv2::DiagnosticsClient;
using pluginv2::DiagnosticsServer;
using pluginv2::ResourceClient;
using pluginv2::ResourceServer;
using pluginv2::StreamClient;
using pluginv2::StreamServer;

struct DataGRPCPlugin {
  void GRPCServer(grpc::Server& server) const { pluginv2::RegisterDataServer(server, *DataServer); }
  static DataClient GRPCClient(grpc::Channel& channel) { return {channel}; }

  grpcplugin::DataServer* DataServer = nullptr;
};

struct DiagnosticsGRPCPlugin {
  void GRPCServer(grpc::Server& server) const { pluginv2::RegisterDiagnosticsServer(server, *DiagnosticsServer); }
  static DiagnosticsClient GRPCClient(grpc::Channel& channel) { return {channel}; }

  grpcplugin::DiagnosticsServer* DiagnosticsServer = nullptr;
};

struct ResourceGRPCPlugin {
  void GRPCServer(grpc::Server& server) const { pluginv2::RegisterResourceServer(server, *ResourceServer); }
  static ResourceClient GRPCClient(grpc::Channel& channel) { return {channel}; }

  grpcplugin::ResourceServer* ResourceServer = nullptr;
};

struct StreamGRPCPlugin {
  void GRPCServer(grpc::Server& server) const { pluginv2::RegisterStreamServer(server, *StreamServer); }
  static StreamClient GRPCClient(grpc::Channel& channel) { return {channel}; }

  grpcplugin::StreamServer* StreamServer = nullptr;
};

}  // namespace lumeris::backend::grpcplugin
