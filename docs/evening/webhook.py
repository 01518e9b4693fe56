"""Prints the titles of the notifications that it gets."""

import http.server
import json


class Webhook(http.server.BaseHTTPRequestHandler):
    def do_POST(self):
        notification = json.loads(self.rfile.read(int(self.headers["Content-Length"])))
        print(notification["title"], flush=True)
        self.send_response(200)
        self.end_headers()

    def log_message(self, *_):
        pass


http.server.HTTPServer(("localhost", 8000), Webhook).serve_forever()
