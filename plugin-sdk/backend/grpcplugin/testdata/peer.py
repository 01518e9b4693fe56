"""A plug-in and a host on Debian's gRPC library. The plug-in behaves like TestPlugin of plugins_test.cpp.

Usage: peer.py FOLDER_FOR_GENERATED_CODE TARGET serve|SCENARIO
"""

import os
import subprocess
import sys
import threading
from concurrent import futures

import grpc

folder, target, role = sys.argv[1:]
schemas = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "..", "pluginv2")
subprocess.run(["protoc", f"--python_out={folder}", "backend.proto"], cwd=schemas, check=True)
sys.path.insert(0, folder)
import backend_pb2 as pb

OPTIONS = [("grpc.max_receive_message_length", -1), ("grpc.enable_http_proxy", 0)]
CROWD = 300
PACKET = bytes(64 << 10)
STREAMING = ("CallResource", "RunStream")


def methods():
    """All that backend.proto declares, each with the classes of its request and its response."""
    for service in pb.DESCRIPTOR.services_by_name.values():
        for method in service.methods:
            yield service.full_name, method.name, getattr(pb, method.input_type.name), getattr(pb, method.output_type.name)


class Plugin:
    def __init__(self):
        self.sent = 0
        self.ended = threading.Event()
        self.crowd = threading.Barrier(CROWD)

    def QueryData(self, request, _):
        answers = {query.refId: pb.DataResponse(frames=[query.json], error=query.queryType) for query in request.queries}
        return pb.QueryDataResponse(responses=answers)

    def CheckHealth(self, request, _):
        return pb.CheckHealthResponse(status="ERROR", message=request.pluginContext.user.login,
                                      jsonDetails=request.headers["name"].encode())

    def CollectMetrics(self, request, _):
        return pb.CollectMetricsResponse(metrics={"prometheus": b"org %d" % request.pluginContext.orgId})

    def CallResource(self, request, call):
        yield pb.CallResourceResponse(code=201, headers=request.headers)
        yield pb.CallResourceResponse(body=request.body)
        if request.path == "fail":
            call.abort(grpc.StatusCode.NOT_FOUND, "100% für nichts")

    def SubscribeStream(self, request, _):
        if request.path == "ended":
            self.ended.wait()
        return pb.SubscribeStreamResponse(status="PERMISSION_DENIED", data=b"%d" % self.sent)

    def PublishStream(self, request, _):
        if request.path == "crowd":
            self.crowd.wait()
        return pb.PublishStreamResponse(status="NOT_FOUND", data=request.data)

    def RunStream(self, request, call):
        call.add_callback(self.ended.set)
        while request.path == "flood":
            self.sent += 1
            yield pb.StreamPacket(data=PACKET)
        if request.path == "wait":
            yield pb.StreamPacket(data=b"%d" % round(call.time_remaining() / 3600))
            self.ended.wait()
        else:
            yield pb.StreamPacket(data=request.data)


def serve():
    plugin = Plugin()
    server = grpc.server(futures.ThreadPoolExecutor(CROWD + 10), options=OPTIONS)
    for service, name, request, response in methods():
        kind = grpc.unary_stream_rpc_method_handler if name in STREAMING else grpc.unary_unary_rpc_method_handler
        handler = kind(getattr(plugin, name), request.FromString, response.SerializeToString)
        server.add_generic_rpc_handlers([grpc.method_handlers_generic_handler(service, {name: handler})])
    server.add_insecure_port(target)
    server.start()
    print("listening", flush=True)
    server.wait_for_termination()


class Host:
    def __init__(self):
        channel = grpc.insecure_channel(target, OPTIONS)
        for service, name, request, response in methods():
            kind = channel.unary_stream if name in STREAMING else channel.unary_unary
            setattr(self, name, kind(f"/{service}/{name}", request.SerializeToString, response.FromString))

    def echo(self, size):
        payload = os.urandom(size)
        answer = self.QueryData(pb.QueryDataRequest(queries=[{"refId": "A", "json": payload, "queryType": "bad"}]))
        assert answer.responses["A"] == pb.DataResponse(frames=[payload], error="bad")

    def all_methods(self):
        context = {"orgId": 7, "user": {"login": "ann"}}
        self.echo(10)
        health = self.CheckHealth(pb.CheckHealthRequest(pluginContext=context, headers={"name": "{}"}))
        assert health == pb.CheckHealthResponse(status="ERROR", message="ann", jsonDetails=b"{}")
        assert self.CollectMetrics(pb.CollectMetricsRequest(pluginContext=context)).metrics.prometheus == b"org 7"
        headers = {"name": pb.StringList(values=["z", "a"])}
        assert list(self.CallResource(pb.CallResourceRequest(headers=headers, body=b"body"))) == [
            pb.CallResourceResponse(code=201, headers=headers), pb.CallResourceResponse(body=b"body")]
        assert self.SubscribeStream(pb.SubscribeStreamRequest()).status == pb.SubscribeStreamResponse.PERMISSION_DENIED
        assert self.PublishStream(pb.PublishStreamRequest(data=b"1")) == pb.PublishStreamResponse(status="NOT_FOUND", data=b"1")
        assert list(self.RunStream(pb.RunStreamRequest(data=b"2"))) == [pb.StreamPacket(data=b"2")]

    def many_calls(self):
        calls = [self.PublishStream.future(pb.PublishStreamRequest(path="crowd", data=b"%d" % i)) for i in range(CROWD)]
        assert [int(call.result().data) for call in calls] == list(range(CROWD))

    def huge_message_beside_stalled_stream(self):
        stream = self.RunStream(pb.RunStreamRequest(path="flood"))
        next(stream)
        self.echo(64 << 20)
        sent = int(self.SubscribeStream(pb.SubscribeStreamRequest()).data)
        assert sent < 2000, sent  # This library's windows grow with the traffic.
        for _ in range(sent + 100):
            assert next(stream).data == PACKET

    def cancellation_and_deadline(self):
        stream = self.RunStream(pb.RunStreamRequest(path="wait"), timeout=100 * 3600)
        assert next(stream).data == b"100"
        stream.cancel()
        self.SubscribeStream(pb.SubscribeStreamRequest(path="ended"))

    def status_within_stream(self):
        stream = self.CallResource(pb.CallResourceRequest(path="fail", body=b"body"))
        assert [next(stream).code, next(stream).body] == [201, b"body"]
        assert (stream.code(), stream.details()) == (grpc.StatusCode.NOT_FOUND, "100% für nichts")

    def wait_to_be_killed(self):
        for _ in self.RunStream(pb.RunStreamRequest(path="wait"), timeout=3600):
            print("waiting", flush=True)


serve() if role == "serve" else getattr(Host(), role)()
