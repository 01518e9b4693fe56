"""A WebSocket server and client that share no code with ours.

  peer.py serve PORT [CERTIFICATE]   echoes; "close" makes it close, "ping" sends a message in pieces around a ping
  peer.py call URL                   talks to an echoing server and closes
"""
import asyncio
import ssl
import sys

import websockets


async def serve(port, certificate=None):
    async def echo(peer):
        try:
            while True:
                message = await peer.recv()
                if message == "close":
                    await peer.close(4001, "as you wish")
                elif message == "ping":
                    answered = await peer.ping(b"now?")
                    await peer.send(["in ", "", "pieces"])
                    await answered
                    await peer.send("answered")
                else:
                    await peer.send(message)
        except websockets.ConnectionClosed as closed:
            print("heard", closed.rcvd, flush=True)

    tls = None
    if certificate:
        tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        tls.load_cert_chain(certificate)
    async with websockets.serve(echo, "127.0.0.1", int(port), ssl=tls, max_size=None):
        print("listening", flush=True)
        await asyncio.Future()


async def call(url):
    async with websockets.connect(url, max_size=None) as peer:
        for message in ["", "h\u00e9", b"\x00\xff", "x" * 125, "x" * 126, b"x" * 65535, b"x" * 65536, "x" * 900000]:
            await peer.send(message)
            assert await peer.recv() == message, len(message)
        await peer.send(["in ", "", "pieces"])
        assert await peer.recv() == "in pieces"
        await (await peer.ping())
        await peer.close(4002, "enough")
        print("closed", peer.close_code)


asyncio.run({"serve": serve, "call": call}[sys.argv[1]](*sys.argv[2:]))
