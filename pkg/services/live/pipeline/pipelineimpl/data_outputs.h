#pragma once

#include "pkg/services/live/pipeline/pipelineimpl/components.h"

namespace lumeris::live {
class ChannelHandlerGetter;
}

namespace lumeris::pipeline {

/// Fails like the functions of components.h, with "unknown data output type: %s".
Result<std::unique_ptr<DataOutputter>> NewDataOutputter(const DataOutputterConfig& config,
                                                        live::ChannelHandlerGetter& channels,
                                                        const OutputContext& context);

}  // namespace lumeris::pipeline
