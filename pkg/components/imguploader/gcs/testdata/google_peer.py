"""Google's token service, metadata server and Cloud Storage with the one bucket "pictures".

Arguments: the port, and the key file of the one service account.
"""

import hashlib
import json
import sys
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from urllib.parse import parse_qsl, unquote, urlsplit

import jwt
from cryptography.exceptions import InvalidSignature
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import padding

SCOPE = "https://www.googleapis.com/auth/devstorage.read_write"
TOKEN = {"access_token": "granted", "token_type": "Bearer", "expires_in": 3600}

with open(sys.argv[2]) as key_file:
    account = json.load(key_file)
public_key = serialization.load_pem_private_key(account["private_key"].encode(), None).public_key()
objects = {}


class Google(BaseHTTPRequestHandler):
    def answer(self, status, body, content_type="application/json"):
        body = body if isinstance(body, bytes) else json.dumps(body).encode()
        self.send_response(status)
        self.send_header("Content-Type", content_type)
        self.send_header("Content-Length", len(body))
        self.send_header("Metadata-Flavor", "Google")
        self.end_headers()
        self.wfile.write(body)

    def refuse(self, status, message):
        self.answer(status, {"error": {"code": status, "message": message}})

    def log_message(self, *_):
        pass

    def do_POST(self):
        url = urlsplit(self.path)
        query = dict(parse_qsl(url.query))
        body = self.rfile.read(int(self.headers["Content-Length"]))
        if url.path == "/token":
            self.grant(dict(parse_qsl(body.decode())))
        elif self.headers["Authorization"] != "Bearer granted":
            self.refuse(401, "Invalid Credentials")
        elif (self.headers["Host"], url.path) != ("storage.googleapis.com", "/upload/storage/v1/b/pictures/o"):
            self.refuse(404, "The specified bucket does not exist.")
        elif query["uploadType"] != "media" or query.get("predefinedAcl") not in (None, "publicRead"):
            self.refuse(400, "Invalid argument")
        else:
            objects["/pictures/" + query["name"]] = (body, self.headers["Content-Type"], "predefinedAcl" in query)
            self.answer(200, {"bucket": "pictures", "name": query["name"]})

    def grant(self, form):
        try:
            assert form["grant_type"] == "urn:ietf:params:oauth:grant-type:jwt-bearer"
            claims = jwt.decode(form["assertion"], public_key, algorithms=["RS256"], audience=account["token_uri"],
                                issuer=account["client_email"], options={"require": ["exp", "iat"]})
            assert claims["scope"] == SCOPE
        except (AssertionError, jwt.InvalidTokenError) as error:
            self.answer(400, {"error": "invalid_grant", "error_description": str(error)})
        else:
            self.answer(200, TOKEN)

    def do_GET(self):
        url = urlsplit(self.path)
        if url.path.startswith("/computeMetadata/") and dict(parse_qsl(url.query)) == {"scopes": SCOPE}:
            self.answer(200, TOKEN)
        elif unquote(url.path) not in objects:
            self.refuse(404, "No such object")
        else:
            content, content_type, is_public = objects[unquote(url.path)]
            if is_public or self.is_signed(url):
                self.answer(200, content, content_type)
            else:
                self.refuse(403, "Access denied")

    def is_signed(self, url):
        query, _, signature = url.query.partition("&X-Goog-Signature=")
        if not signature:
            return False
        values = dict(parse_qsl(query))
        request = f"GET\n{url.path}\n{query}\nhost:{self.headers['Host']}\n\nhost\nUNSIGNED-PAYLOAD"
        scope = values["X-Goog-Credential"].partition("/")[2]
        digest = hashlib.sha256(request.encode()).hexdigest()
        signed = "\n".join([values["X-Goog-Algorithm"], values["X-Goog-Date"], scope, digest])
        try:
            public_key.verify(bytes.fromhex(signature), signed.encode(), padding.PKCS1v15(), hashes.SHA256())
        except InvalidSignature:
            return False
        return True


server = ThreadingHTTPServer(("127.0.0.1", int(sys.argv[1])), Google)
print("listening", flush=True)
server.serve_forever()
