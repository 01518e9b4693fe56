/*
 * Encodes spans for Jaeger in the Thrift protocol chosen at construction. Spans are encoded one by
 * one and joined into a batch afterwards, so a caller can measure each before deciding which batch
 * it goes into.
 */
#pragma once

// Spans as the structs of Jaeger's Thrift interface.

#include "base/thrift/writer.h"
#include "pkg/infra/tracing/tracingimpl/span_data.h"

namespace lumeris::tracing::tracingimpl {

class JaegerEncoder {
 public:
  JaegerEncoder(thrift::Protocol protocol, const Origin& origin);

  std::string EncodeSpan(const SpanData& span) const;

  /// The process together with encoded spans.
  std::string EncodeBatch(std::span<const std::string> spans) const;

 private:
  std::string EncodeProcess(const Attributes& resource) const;
  std::vector<std::string> EncodeTags(const Attributes& attributes) const;
  std::vector<std::string> EncodeLogs(std::span<const Event> events) const;
  std::vector<std::string> EncodeReferences(std::span<const SpanContext> links) const;

  // Must stay above `process`, whose initializer already encodes with it.
  const thrift::Protocol protocol;
  const std::string scope;
  const std::string process;
};

}  // namespace lumeris::tracing::tracingimpl
