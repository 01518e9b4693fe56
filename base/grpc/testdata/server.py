"""A gRPC server of Debian's library, whose messages are plain bytes. Usage: server.py PORT"""

import sys
import threading
from concurrent import futures

import grpc


def hang(*_):
    print("hanging", flush=True)
    threading.Event().wait()


METHODS = {
    "Echo": lambda request, _: request,
    "Peer": lambda _, call: call.peer().encode(),
    "Minutes": lambda _, call: str(round(call.time_remaining() / 60)).encode(),
    "Huge": lambda *_: bytes(5 << 20),
    "Refuse": lambda _, call: call.abort(grpc.StatusCode.UNAVAILABLE, "100% busy"),
    "Hang": hang,
}

handlers = {name: grpc.unary_unary_rpc_method_handler(method) for name, method in METHODS.items()}
server = grpc.server(futures.ThreadPoolExecutor(4), [grpc.method_handlers_generic_handler("test.Service", handlers)])
server.add_insecure_port(f"127.0.0.1:{sys.argv[1]}")
server.start()
print("listening", flush=True)
server.wait_for_termination()
