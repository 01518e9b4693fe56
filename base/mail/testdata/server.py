"""A mail server for tests, started by base/mail/testkit/server.cpp with its options as JSON.

It prints a line of JSON for each mail that it takes, as Python's own parser understands that mail.
"""

import asyncio
import base64
import email
import email.policy
import hmac
import html.parser
import itertools
import json
import logging
import ssl
import sys
import warnings

from aiosmtpd.smtp import SMTP, AuthResult

OPTIONS = json.loads(sys.argv[1])
FOLDER = sys.argv[2]
USER, PASSWORD = b"mailer", b"open sesame"


class LinkFinder(html.parser.HTMLParser):
    def __init__(self, page):
        super().__init__()
        self.links = []
        self.feed(page)

    def handle_starttag(self, tag, attributes):
        self.links += [value for name, value in attributes if name == "href"]


def structure(part):
    inner = f"({' '.join(map(structure, part.iter_parts()))})" if part.is_multipart() else ""
    return part.get_content_type() + inner


def describe(part):
    content = part.get_payload(decode=True)
    if not part.get_filename():
        content = part.get_content().replace("\r\n", "\n").encode()
    return {
        "Disposition": part.get_content_disposition(),
        "FileName": part.get_filename(),
        "ContentID": part["Content-ID"],
        "Content": base64.b64encode(content).decode(),
        "Links": LinkFinder(content.decode()).links if part.get_content_type() == "text/html" else [],
    }


def faults(raw, mail):
    found = [repr(defect) for part in mail.walk() for defect in part.defects]
    for line in raw.split(b"\r\n"):
        if len(line) > 998 or b"\r" in line or b"\n" in line:
            found.append(f"bad line {line[:40]!r}")
    return found


def authenticate(server, session, envelope, mechanism, given):
    return AuthResult(success=(given.login, given.password) == (USER, PASSWORD), handled=False, auth_data=mechanism)


class Handler:
    def __init__(self):
        self.drops = OPTIONS["Drops"]
        self.moods = itertools.cycle([True, False])

    async def auth_CRAM__MD5(self, server, arguments):
        challenge = b"<1896.697170952@example.org>"
        expected = USER + b" " + hmac.new(PASSWORD, challenge, "md5").hexdigest().encode()
        answer = await server.challenge_auth(challenge)
        return AuthResult(success=answer == expected, handled=False, auth_data="CRAM-MD5")

    async def handle_EHLO(self, server, session, envelope, name, lines):
        if OPTIONS["OnlyHELO"]:
            return ["502 Command not implemented"]
        session.host_name = name
        return [line for line in lines if OPTIONS["Mechanisms"] or not line.startswith("250-AUTH")]

    async def handle_MAIL(self, server, session, envelope, address, options):
        if self.drops > 0:
            self.drops -= 1
            server.transport.abort()
        envelope.mail_from = address
        return "250 OK"

    async def handle_RCPT(self, server, session, envelope, address, options):
        if address.startswith("unknown@"):
            return "550 No such user"
        if address.startswith("busy@") or (address.startswith("moody@") and next(self.moods)):
            return "451 Try later"
        if address.startswith("full@") or len(envelope.rcpt_tos) == OPTIONS["MaxRecipients"]:
            return "452 No room"
        envelope.rcpt_tos.append(address)
        return "250 OK"

    async def handle_DATA(self, server, session, envelope):
        raw = envelope.original_content
        mail = email.message_from_string(raw.decode(), policy=email.policy.default)
        if mail["Subject"] == "spam":
            return "554 Not wanted"
        if any(address.startswith("late@") for address in envelope.rcpt_tos):
            return "452 Mailbox full"
        certificate = server.transport.get_extra_info("peercert")
        report = {
            "Hello": session.host_name,
            "Encrypted": server.transport.get_extra_info("ssl_object") is not None,
            "Certified": bool(certificate),
            "Mechanism": session.auth_data,
            "International": envelope.smtp_utf8,
            "From": envelope.mail_from,
            "To": envelope.rcpt_tos,
            "Header": {name: str(value) for name, value in mail.items()},
            "Structure": structure(mail),
            "Parts": [describe(part) for part in mail.walk() if not part.is_multipart()],
            "Faults": faults(raw, mail),
        }
        print("mail", json.dumps(report), flush=True)
        return "250 OK"


async def serve():
    tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    tls.load_cert_chain(f"{FOLDER}/server.pem")
    if OPTIONS["WantsCertificate"]:
        tls.load_verify_locations(f"{FOLDER}/root.pem")
        tls.verify_mode = ssl.CERT_REQUIRED
    handler = Handler()

    def session():
        return SMTP(
            handler,
            hostname="mail.example.org",
            enable_SMTPUTF8=True,
            tls_context=tls if OPTIONS["StartTLS"] else None,
            authenticator=authenticate,
            auth_require_tls=False,
            auth_exclude_mechanism={"PLAIN", "LOGIN", "CRAM-MD5"} - set(OPTIONS["Mechanisms"]),
        )

    server = await asyncio.get_running_loop().create_server(
        session, "127.0.0.1", int(sys.argv[3]), ssl=tls if OPTIONS["ImplicitTLS"] else None
    )
    print("listening", flush=True)
    await server.serve_forever()


logging.disable()
warnings.simplefilter("ignore")
asyncio.run(serve())
