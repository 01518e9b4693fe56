"""A gRPC server of Debian's library, whose messages are each a BytesValue. Usage: server.py PORT"""

import sys
import threading
from concurrent import futures

import grpc
from google.protobuf.wrappers_pb2 import BytesValue


def hang(*_):
    print("hanging", flush=True)
    threading.Event().wait()


def mirror(_, call):
    fields = [(name, value) for name, value in call.invocation_metadata() if name.startswith("x-")]
    call.send_initial_metadata(fields)
    call.set_trailing_metadata(fields[::-1])
    return b""


def unpack(message):
    return BytesValue.FromString(message).value


def pack(value):
    return BytesValue(value=value).SerializeToString()


METHODS = {
    "Echo": lambda request, _: request,
    "Peer": lambda _, call: call.peer().encode(),
    "Minutes": lambda _, call: str(round(call.time_remaining() / 60)).encode(),
    "Huge": lambda *_: bytes(5 << 20),
    "Refuse": lambda _, call: call.abort(grpc.StatusCode.UNAVAILABLE, "100% busy"),
    "Hang": hang,
    "Mirror": mirror,
}

handlers = {name: grpc.unary_unary_rpc_method_handler(method, unpack, pack) for name, method in METHODS.items()}
server = grpc.server(futures.ThreadPoolExecutor(4), [grpc.method_handlers_generic_handler("test.Service", handlers)])
server.add_insecure_port(f"127.0.0.1:{sys.argv[1]}")
server.start()
print("listening", flush=True)
server.wait_for_termination()
