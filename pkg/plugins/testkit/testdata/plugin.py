"""A plug-in's process on Debian's gRPC library.

Usage: plugin.py SERVICE...  serves these of the services below, and no others

It listens on the Unix socket that its setting "socket" names, or else on a TCP port.
"""

import json
import os
import subprocess
import sys
import tempfile
from concurrent import futures

import grpc

HERE = os.path.dirname(os.path.abspath(__file__))
SCHEMAS = [os.path.join(HERE, "../../../..", path) for path in (
    "plugin-sdk/backend/pluginv2/backend.proto",
    "pkg/plugins/backendplugin/pluginextensionv2/rendererv2.proto",
    "pkg/plugins/backendplugin/pluginextensionv2/sanitizer.proto",
    "pkg/plugins/backendplugin/secretsmanagerplugin/secretsmanager.proto",
)]


def load_schemas():
    with tempfile.TemporaryDirectory() as folder:
        sys.path.insert(0, folder)
        for path in SCHEMAS:
            schemas, name = os.path.split(path)
            subprocess.run(["protoc", f"--python_out={folder}", name], cwd=schemas, check=True)
            yield __import__(name.replace(".proto", "_pb2"))


backend, renderer, sanitizer, secrets = load_schemas()


def log(**record):
    print(json.dumps(record), file=sys.stderr, flush=True)


class Data:
    def QueryData(self, request, _):
        response = backend.QueryDataResponse()
        for query in request.queries:
            answer = response.responses[query.refId]
            model = json.loads(query.json)
            answer.error = model.get("error", "")
            if "values" in model:
                # Its frames are made by yet another hand.
                made = subprocess.run(["node", os.path.join(HERE, "frame.js"), json.dumps(model["values"])],
                                      check=True, stdout=subprocess.PIPE)
                answer.frames.append(made.stdout)
        return response


class Diagnostics:
    def CheckHealth(self, request, _):
        log(level="trace", msg="Health was asked for", user=request.pluginContext.user.login, timestamp="now")
        return backend.CheckHealthResponse(status="OK", message=request.headers["X"], jsonDetails=b"%d" % os.getpid())

    def CollectMetrics(self, _, __):
        return backend.CollectMetricsResponse(metrics={"prometheus": b"up 1\n"})


class Resource:
    def CallResource(self, request, call):
        traces = [value for name, value in call.invocation_metadata() if name == "x-test-trace"]
        headers = {"X": backend.StringList(values=[request.method, request.url, *traces])}
        yield backend.CallResourceResponse(code=201, headers=headers)
        for _ in range(2):
            yield backend.CallResourceResponse(body=request.body)


class Stream:
    def SubscribeStream(self, request, _):
        return backend.SubscribeStreamResponse(status="PERMISSION_DENIED", data=request.data)

    def PublishStream(self, request, _):
        return backend.PublishStreamResponse(status="NOT_FOUND", data=request.data)

    def RunStream(self, request, _):
        yield backend.StreamPacket(data=b"1")
        yield backend.StreamPacket(data=request.data)


class Renderer:
    def Render(self, request, _):
        headers = ",".join(f"{name}={value}" for name in request.headers for value in request.headers[name].values)
        with open(request.filePath, "w") as image:
            image.write(f"{request.url} {request.width}x{request.height}*{request.deviceScaleFactor} {headers}")
        return renderer.RenderResponse()

    def RenderCSV(self, request, _):
        return renderer.RenderCSVResponse(error=f"{request.timeout}s are too short", fileName=request.domain + ".csv")


class SecretsManager:
    def __init__(self):
        self.held = {}

    @staticmethod
    def address(key):
        return key.orgId, key.namespace, key.type

    def GetSecret(self, request, _):
        value = self.held.get(self.address(request.keyDescriptor))
        return secrets.GetSecretResponse(decryptedValue=value, exists=value is not None)

    def SetSecret(self, request, _):
        if request.value == "refused":
            return secrets.SetSecretResponse(userFriendlyError="The vault is sealed")
        self.held[self.address(request.keyDescriptor)] = request.value
        return secrets.SetSecretResponse()

    def DeleteSecret(self, request, _):
        self.held.pop(self.address(request.keyDescriptor), None)
        return secrets.DeleteSecretResponse()

    def ListSecrets(self, request, _):
        wanted = self.address(request.keyDescriptor)
        keys = [key for key in self.held if key[1:] == wanted[1:] and (request.allOrganizations or key == wanted)]
        return secrets.ListSecretsResponse(keys=[dict(zip(("orgId", "namespace", "type"), key)) for key in keys])

    def RenameSecret(self, request, _):
        old = self.address(request.keyDescriptor)
        self.held[old[0], request.newNamespace, old[2]] = self.held.pop(old)
        return secrets.RenameSecretResponse()

    def GetAllSecrets(self, _, __):
        return secrets.GetAllSecretsResponse(items=[
            {"key": dict(zip(("orgId", "namespace", "type"), key)), "value": value} for key, value in self.held.items()])


def handlers(schema, service, implementation):
    for method in service.methods:
        request = getattr(schema, method.input_type.name)
        response = getattr(schema, method.output_type.name)
        streams = method.name in ("CallResource", "RunStream")
        kind = grpc.unary_stream_rpc_method_handler if streams else grpc.unary_unary_rpc_method_handler
        yield method.name, kind(getattr(implementation, method.name), request.FromString, response.SerializeToString)


def serve(implementations):
    """Plays a plug-in with these services, by their names in the schemas, until it is killed."""
    server = grpc.server(futures.ThreadPoolExecutor(20), options=[("grpc.max_receive_message_length", -1)])
    for schema in (backend, renderer, sanitizer, secrets):
        for name, service in schema.DESCRIPTOR.services_by_name.items():
            if name in implementations:
                methods = dict(handlers(schema, service, implementations[name]))
                server.add_generic_rpc_handlers([grpc.method_handlers_generic_handler(service.full_name, methods)])

    socket = os.environ.get("ZQ_PLUGIN_SOCKET")
    if socket:
        server.add_insecure_port("unix:" + socket)
        endpoint = "unix|" + socket
    else:
        endpoint = "tcp|127.0.0.1:%d" % server.add_insecure_port("127.0.0.1:0")
    server.start()
    print(f"1|2|{endpoint}|grpc", flush=True)
    server.wait_for_termination()


if __name__ == "__main__":
    serve({name: globals()[name]() for name in sys.argv[1:]})
