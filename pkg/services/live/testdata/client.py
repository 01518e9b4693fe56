"""A live client that knows only docs/live.md.

  client.py URL COOKIE [REQUEST...]   sends the requests one after the other, and writes all that the server says
"""
import asyncio
import json
import sys

import websockets


async def main(url, cookie, requests):
    async with websockets.connect(url, extra_headers={"Cookie": cookie}) as server:
        welcome = json.loads(await server.recv())
        assert welcome["event"] == "welcome" and welcome["version"] == 2, welcome
        for number, request in enumerate(requests, 1):
            await server.send(json.dumps({"id": number, **json.loads(request)}))
            message = None
            while not message or message.get("id") != number:
                message = json.loads(await server.recv())
                print(json.dumps(message, separators=(",", ":")), flush=True)
        try:
            async for message in server:
                print(json.dumps(json.loads(message), separators=(",", ":")), flush=True)
        except websockets.ConnectionClosed:
            pass
        print("closed", server.close_code, server.close_reason, flush=True)


asyncio.run(main(sys.argv[1], sys.argv[2], sys.argv[3:]))
