#!/usr/bin/env bash
# A file of 10 KiB from the public static files, read with a session's cookie, against a ping with it.
# Usage: bench/storage.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1
port=$(free_port)
url=http://127.0.0.1:$port

mkdir "$scratch/conf"
cp conf/defaults.ini "$scratch/conf"
cp -r public "$scratch"
head --bytes 10240 /dev/urandom >"$scratch/public/img/bench.bin"
in_background taskset -c "0-$((server_cores - 1))" "$build/bin/tessaly" server --homepath "$scratch" \
  cfg:server.http_addr=127.0.0.1 "cfg:server.http_port=$port" cfg:feature_toggles.enable=storage >/dev/null
await_url "$url/api/health"
cookie=$(curl --silent --fail --noproxy '*' --json '{"user":"admin","password":"admin"}' --output /dev/null \
  --cookie-jar - "$url/login" | awk '$6 == "zephrin_session" { print $6 "=" $7 }')

# rate PATH
rate() {
  run_wrk --threads "$server_cores" --connections 64 --header "Cookie: $cookie" "$url$1" |
    awk '/^Requests\/sec/ { printf "%d\n", $2 }'
}
print_ratio "Files of 10 KiB a second, against pings" "$(rate /api/storage/read/public-static/img/bench.bin)" \
  "$(rate /api/login/ping)" "0.5 or more"
