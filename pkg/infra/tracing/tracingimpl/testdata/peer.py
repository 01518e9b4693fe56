"""Receives spans with Debian's Thrift and gRPC libraries, and prints each batch as a line of JSON.

Usage: peer.py agent|collector|otlp FOLDER_FOR_GENERATED_CODE
"""

import http.server
import json
import os
import socket
import subprocess
import sys
from concurrent import futures

HERE = os.path.dirname(os.path.abspath(__file__))


def report(word, value):
    print(word, json.dumps(value), "end", flush=True)


def generate_thrift(folder):
    subprocess.run(["thrift", "--gen", "py", "-out", folder, f"{HERE}/jaeger.thrift"], check=True)


def plain_thrift(value):
    """Ids as hexadecimal digits, tags as one object, and without what is empty."""
    if isinstance(value, list):
        if value and hasattr(value[0], "vType"):
            return {tag.key: [tag.vStr, tag.vDouble, tag.vBool, tag.vLong][tag.vType] for tag in value}
        return [plain_thrift(item) for item in value]
    if not hasattr(value, "thrift_spec"):
        return value
    value.validate()
    return {
        name: f"{field % 2**64:016x}" if "Id" in name else plain_thrift(field)
        for name, field in vars(value).items()
        if field != []
    }


def plain_proto(message):
    """The same for Protocol Buffers, with the names of enumerations."""
    plain = {}
    for field, value in message.ListFields():
        if field.name == "attributes":
            value = {pair.key: getattr(pair.value, pair.value.WhichOneof("value")) for pair in value}
        elif field.label == field.LABEL_REPEATED:
            value = [plain_proto(item) for item in value]
        elif field.message_type:
            value = plain_proto(value)
        elif field.enum_type:
            value = field.enum_type.values_by_number[value].name
        plain[field.name] = value.hex() if isinstance(value, bytes) else value
    return plain


def serve_agent(folder):
    generate_thrift(folder)
    from jaeger import Agent
    from thrift.protocol.TCompactProtocol import TCompactProtocol
    from thrift.transport.TTransport import TMemoryBuffer

    class Handler:
        def emitBatch(self, batch):
            report("batch", plain_thrift(batch))

    server = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    server.bind(("127.0.0.1", 0))
    report("port", server.getsockname()[1])
    while True:
        protocol = TCompactProtocol(TMemoryBuffer(server.recv(65000)))
        Agent.Processor(Handler()).process(protocol, protocol)


def serve_collector(folder):
    generate_thrift(folder)
    from jaeger.ttypes import Batch
    from thrift.TSerialization import deserialize

    class Handler(http.server.BaseHTTPRequestHandler):
        def do_POST(self):
            body = self.rfile.read(int(self.headers["Content-Length"]))
            accepted = self.path == "/api/traces" and self.headers["Content-Type"] == "application/x-thrift"
            if accepted:
                report("batch", plain_thrift(deserialize(Batch(), body)) | {"auth": self.headers["Authorization"]})
            self.send_response(202 if accepted else 404)
            self.end_headers()

    server = http.server.HTTPServer(("127.0.0.1", 0), Handler)
    report("port", server.server_port)
    server.serve_forever()


def serve_otlp(folder):
    subprocess.run(["protoc", f"-I{os.path.dirname(HERE)}", f"--python_out={folder}", "otlp.proto"], check=True)
    import grpc
    import otlp_pb2

    def export(request, _):
        report("batch", plain_proto(request.resource_spans[0]))
        return otlp_pb2.ExportTraceServiceResponse().SerializeToString()

    service = otlp_pb2.DESCRIPTOR.services_by_name["TraceService"].full_name
    method = grpc.unary_unary_rpc_method_handler(export, otlp_pb2.ExportTraceServiceRequest.FromString)
    server = grpc.server(futures.ThreadPoolExecutor(1), [grpc.method_handlers_generic_handler(service, {"Export": method})])
    port = server.add_insecure_port("127.0.0.1:0")
    server.start()
    report("port", port)
    server.wait_for_termination()


if __name__ == "__main__":
    kind, generated = sys.argv[1:]
    sys.path.insert(0, generated)
    {"agent": serve_agent, "collector": serve_collector, "otlp": serve_otlp}[kind](generated)
