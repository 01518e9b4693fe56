"""An image renderer on a real browser, which shares no code with us.

Usage: renderer.py PORT    serves it over HTTP on 127.0.0.1
       renderer.py plugin  plays a renderer plug-in

Whatever it is not asked as docs/images.md says, it refuses.
"""

import atexit
import base64
import csv
import email
import json
import os
import signal
import subprocess
import sys
import tempfile
import threading
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from urllib.parse import parse_qs, urlsplit

HERE = os.path.dirname(os.path.abspath(__file__))
ROOT = os.path.join(HERE, "../../../../..")


class Browser:
    """Chromium, started by the first page that it is to load. It loads one at a time."""

    def __init__(self):
        self.process = None
        self.last_call = 0
        self.lock = threading.Lock()

    def start(self):
        self.profile = tempfile.TemporaryDirectory(ignore_cleanup_errors=True)
        theirs_in, ours_out = os.pipe()
        ours_in, theirs_out = os.pipe()
        command = ["chromium", "--headless", "--remote-debugging-pipe", "--disable-gpu", "--no-first-run",
                   "--disable-background-networking", "--disable-component-update", "--disable-sync",
                   "--user-data-dir=" + self.profile.name, *(["--no-sandbox"] if os.geteuid() == 0 else [])]
        # It reads commands from descriptor 3 and writes to 4.
        self.process = subprocess.Popen(
            ["/bin/bash", "-c", f'exec "$@" 3<&{theirs_in} 4>&{theirs_out}', "browser", *command],
            pass_fds=(theirs_in, theirs_out), start_new_session=True, stdout=subprocess.DEVNULL,
            stderr=subprocess.DEVNULL)
        os.close(theirs_in)
        os.close(theirs_out)
        self.commands = os.fdopen(ours_out, "wb", buffering=0)
        self.answers = os.fdopen(ours_in, "rb")
        atexit.register(self.stop)

    def stop(self):
        # All of its processes, or one might write into the folder again.
        os.killpg(self.process.pid, signal.SIGKILL)
        self.process.wait()
        self.profile.cleanup()

    def receive(self):
        message = bytearray()
        while not message.endswith(b"\0"):
            byte = self.answers.read(1)
            if not byte:
                raise RuntimeError("the browser has ended")
            message += byte
        return json.loads(message[:-1])

    def call(self, method, session=None, **parameters):
        self.last_call += 1
        message = {"id": self.last_call, "method": method, "params": parameters}
        if session:
            message["sessionId"] = session
        self.commands.write(json.dumps(message).encode() + b"\0")
        while True:
            answer = self.receive()
            if answer.get("id") == self.last_call:
                if "error" in answer:
                    raise RuntimeError(f"{method}: {answer['error']}")
                return answer["result"]
            if answer.get("method") == "Page.loadEventFired":
                self.loaded = True

    def visit(self, address, work, cookies=(), width=800, height=400, scale=1.0, timezone="", headers=None):
        """Loads a page in a profile of its own, and answers what `work` makes of it."""
        if scale < 0:  # As on a screen that many times as large, scaled down.
            width, height, scale = int(width * -scale), int(height * -scale), -1 / scale
        with self.lock:
            if not self.process:
                self.start()
            context = self.call("Target.createBrowserContext")["browserContextId"]
            try:
                target = self.call("Target.createTarget", url="about:blank", browserContextId=context)["targetId"]
                session = self.call("Target.attachToTarget", targetId=target, flatten=True)["sessionId"]

                def page(method, **parameters):
                    return self.call(method, session, **parameters)

                page("Page.enable")
                page("Network.enable")
                page("Emulation.setDeviceMetricsOverride", width=width, height=height, deviceScaleFactor=scale,
                     mobile=False)
                if timezone:
                    page("Emulation.setTimezoneOverride", timezoneId=timezone)
                page("Network.setExtraHTTPHeaders", headers=headers or {})
                for cookie in cookies:
                    page("Network.setCookie", **cookie)
                self.loaded = False
                page("Page.navigate", url=address)
                while not self.loaded:
                    self.loaded = self.receive().get("method") == "Page.loadEventFired"
                return work(page)
            finally:
                self.call("Target.disposeBrowserContext", browserContextId=context)


browser = Browser()


def evaluate(page, expression):
    answer = page("Runtime.evaluate", expression=expression, returnByValue=True, awaitPromise=True)
    if "exceptionDetails" in answer:
        raise RuntimeError(answer["exceptionDetails"]["exception"]["description"])
    return answer["result"].get("value")


def render_key(key, domain):
    return [{"name": "renderKey", "value": key, "domain": domain, "path": "/"}]


def picture(page):
    return base64.b64decode(page("Page.captureScreenshot", format="png")["data"])


def table(page):
    """The page's title, and the text of the page as one column."""
    return evaluate(page, "[document.title, document.body.innerText.split('\\n').filter(line => line)]")


def write_csv(path, rows):
    with open(path, "w", newline="") as file:
        csv.writer(file).writerows([row] for row in rows)


def sanitize(content, config_type, config):
    """Answers the SVG without what could run."""
    if config_type != "DOMPurify":
        raise ValueError(f"unknown configuration {config_type}")
    with open(os.path.join(ROOT, "node_modules/dompurify/dist/purify.min.js")) as script:
        purifier = script.read()

    def work(page):
        evaluate(page, purifier)
        return evaluate(page, f"DOMPurify.sanitize({json.dumps(content)}, {json.dumps(config['domPurifyConfig'])})")

    cleaned = browser.visit("about:blank", work)
    if "<svg" not in cleaned:
        raise ValueError("no SVG")
    return cleaned


class Server(BaseHTTPRequestHandler):
    token = "-"

    def answer(self, status, body, **headers):
        self.send_response(status)
        for name, value in headers.items():
            self.send_header(name.replace("_", "-"), value)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def do_GET(self):
        address = urlsplit(self.path)
        if self.headers["X-Auth-Token"] != self.token or not self.headers["User-Agent"].startswith("Zephrin/"):
            self.answer(401, b"")
        elif address.path == "/render/version":
            self.answer(200, b'{"version": "3.6.1"}')
        elif address.path in ("/render", "/render/csv"):
            self.render({name: value for name, [value] in parse_qs(address.query, keep_blank_values=True).items()},
                        as_csv=address.path.endswith("csv"))
        else:
            self.answer(404, b"")

    def render(self, wanted, as_csv):
        known = {"url", "renderKey", "domain", "timezone", "encoding", "timeout"}
        if not as_csv:
            known |= {"width", "height", "deviceScaleFactor"}
        if set(wanted) != known:
            self.answer(400, f"parameters: {sorted(wanted)}".encode())
            return
        options = {"cookies": render_key(wanted["renderKey"], wanted["domain"]), "timezone": wanted["timezone"],
                   "headers": {"Accept-Language": self.headers.get("Accept-Language", "en")}}
        if as_csv:
            title, rows = browser.visit(wanted["url"], table, **options)
            with tempfile.NamedTemporaryFile() as file:
                write_csv(file.name, rows)
                self.answer(200, file.read(), Content_Disposition=f'attachment; filename="{title}.csv"')
        else:
            self.answer(200, browser.visit(wanted["url"], picture, width=int(wanted["width"]),
                                           height=int(wanted["height"]), scale=float(wanted["deviceScaleFactor"]),
                                           **options))

    def do_POST(self):
        body = self.rfile.read(int(self.headers["Content-Length"]))
        form = email.message_from_bytes(f"Content-Type: {self.headers['Content-Type']}\r\n\r\n".encode() + body)
        parts = {part.get_param("name", header="content-disposition"): part for part in form.get_payload()}
        config, file = parts["config"], parts["file"]
        if self.path != "/sanitize" or [config.get_content_type(), file.get_content_type()] != ["application/json",
                                                                                                 "image/svg+xml"]:
            self.answer(400, b"")
            return
        config = json.loads(config.get_payload(decode=True))
        try:
            cleaned = sanitize(file.get_payload(decode=True).decode(), config["configType"], config["config"])
            self.answer(200, cleaned.encode())
        except ValueError as error:
            self.answer(422, str(error).encode())

    def log_message(self, *_):
        pass


def play_plugin():
    sys.path.insert(0, os.path.join(ROOT, "pkg/plugins/testkit/testdata"))
    import plugin

    def options(request):
        return {"cookies": render_key(request.renderKey, request.domain), "timezone": request.timezone,
                "headers": {name: ", ".join(request.headers[name].values) for name in request.headers}}

    class Renderer:
        def Render(self, request, _):
            if request.authToken != Server.token:
                return plugin.renderer.RenderResponse(error="who are you?")
            image = browser.visit(request.url, picture, width=request.width, height=request.height,
                                  scale=request.deviceScaleFactor, **options(request))
            with open(request.filePath, "wb") as file:
                file.write(image)
            return plugin.renderer.RenderResponse()

        def RenderCSV(self, request, _):
            title, rows = browser.visit(request.url, table, **options(request))
            write_csv(request.filePath, rows)
            return plugin.renderer.RenderCSVResponse(fileName=title + ".csv")

    class Sanitizer:
        def Sanitize(self, request, _):
            try:
                cleaned = sanitize(request.content.decode(), request.configType, json.loads(request.config))
                return plugin.sanitizer.SanitizeResponse(sanitized=cleaned.encode())
            except ValueError as error:
                return plugin.sanitizer.SanitizeResponse(error=str(error))

    plugin.serve({"Renderer": Renderer(), "Sanitizer": Sanitizer()})


signal.signal(signal.SIGTERM, lambda *_: sys.exit())
if sys.argv[1] == "plugin":
    play_plugin()
else:
    server = ThreadingHTTPServer(("127.0.0.1", int(sys.argv[1])), Server)
    print("ready", flush=True)
    server.serve_forever()
