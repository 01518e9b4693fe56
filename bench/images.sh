#!/usr/bin/env bash
# 30 images at once, of 10 MiB each, by a renderer that takes a second: through the console, and fetched by curl alone.
# Usage: bench/images.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1
port=$(free_port)
url=http://127.0.0.1:$port
renderer=http://127.0.0.1:$(free_port)/render

cat >"$scratch/renderer.py" <<'EOF2'
import asyncio
import sys

ANSWER = b"HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: %d\r\n\r\n" % (10 << 20) + bytes(10 << 20)


async def answer(reader, writer):
    head = await reader.readuntil(b"\r\n\r\n")
    if b"/render/version " in head:
        writer.write(b"HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n")
    else:
        await asyncio.sleep(1)
        writer.write(ANSWER)
    await writer.drain()
    writer.close()


async def serve():
    async with await asyncio.start_server(answer, "127.0.0.1", int(sys.argv[1])) as server:
        await server.serve_forever()

asyncio.run(serve())
EOF2
renderer_port=${renderer%/render}
in_background /usr/bin/python3 "$scratch/renderer.py" "${renderer_port##*:}"

mkdir "$scratch/conf"
cp conf/defaults.ini "$scratch/conf"
cp -r public "$scratch"
in_background "$build/bin/tessaly" server --homepath "$scratch" cfg:server.http_addr=127.0.0.1 \
  "cfg:server.http_port=$port" "cfg:rendering.server_url=$renderer" >/dev/null
server=$pid
await_url "$url/api/health"
await_url "$renderer"

# milliseconds_for_30 URL: fetches it 30 times at once, and prints how long that took.
milliseconds_for_30() {
  local begun=${EPOCHREALTIME/./}
  curl --no-progress-meter --fail --noproxy '*' --user admin:admin --parallel --parallel-immediate --parallel-max 30 \
    --output /dev/null "$1?x=[1-30]"
  echo $(((${EPOCHREALTIME/./} - begun) / 1000))
}
milliseconds_for_30 "$url/render/d/x" >/dev/null
echo 5 >"/proc/$server/clear_refs" # Resets the peak.
before=$(process_status "$server" VmRSS)
print_ratio "Milliseconds for 30 images, against curl alone" "$(milliseconds_for_30 "$url/render/d/x")" \
  "$(milliseconds_for_30 "$renderer")" "1.2 or less"
echo "KiB of memory that they took: $(($(process_status "$server" VmHWM) - before)) (target: under 16384)"
