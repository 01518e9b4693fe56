"""The server's side of NTLM logins for tests, started by pellow/testkit/acceptor.cpp with the path of a socket.

Each connection to the socket is one login. A line is a message in hexadecimal; the answer is the next message, or
"accepted DOMAIN\\user", or "refused" with the reason.
"""

import socketserver
import sys

import gssapi

NTLM = gssapi.OID.from_int_seq("1.3.6.1.4.1.311.2.2.10")


class Login(socketserver.StreamRequestHandler):
    def handle(self):
        credentials = gssapi.Credentials(usage="accept", mechs=[NTLM])
        context = gssapi.SecurityContext(creds=credentials, usage="accept")
        for line in self.rfile:
            try:
                message = context.step(bytes.fromhex(line.decode()))
                name = str(context.initiator_name).rstrip("\0") if context.complete else None
                answer = f"accepted {name}" if name else message.hex()
            except gssapi.exceptions.GSSError as error:
                answer = "refused " + " ".join(str(error).split())
            self.wfile.write(answer.encode() + b"\n")


class Server(socketserver.ThreadingMixIn, socketserver.UnixStreamServer):
    daemon_threads = True


with Server(sys.argv[1], Login) as server:
    print("listening", flush=True)
    server.serve_forever()
