#!/usr/bin/env bash
# The console server itself: its start, its memory when idle, and /api/health through the whole chain beside nginx.
# Usage: bench/server.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1
home=$scratch/home
port=$(free_port)
url=http://127.0.0.1:$port/api/health

mkdir -p "$home/conf"
cp conf/defaults.ini "$home/conf"
cp -r public "$home"
mkfifo "$scratch/output"

# Leaves the milliseconds from the start to the first answer in $took.
start_server() {
  local begun=${EPOCHREALTIME/./}
  "$build/bin/tessaly" server --homepath "$home" cfg:server.http_addr=127.0.0.1 "cfg:server.http_port=$port" \
    >"$scratch/output" &
  server=$!
  started+=("$server")
  exec 3<"$scratch/output"
  grep --quiet 'HTTP Server Listen' <&3
  curl --silent --fail --noproxy '*' --output /dev/null "$url"
  took=$(((${EPOCHREALTIME/./} - begun) / 1000))
}

start_server
echo "Milliseconds to the first answer on a new database: $took"
stop_started
start_server
echo "Milliseconds to the first answer on an existing database: $took (target: under 100)"
echo "KiB of memory when idle: $(process_status "$server" VmRSS) (target: under 51200)"

start_nginx '{"commit": "0123456789", "database": "ok", "version": "0.1.0"}'
theirs=$(requests_per_second "$nginx_url")
ours=$(requests_per_second "$url")
print_ratio "Answers a second to /api/health, against nginx's static one" "$ours" "$theirs" "0.8 or more"
echo "KiB of memory after that load: $(process_status "$server" VmRSS)"
