#!/usr/bin/env bash
# The bare HTTP server beside nginx: its rate, a quick request among waiting ones, and the cost of idle connections.
# Usage: bench/http.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1

start_server() {
  port=$(free_port)
  url=http://127.0.0.1:$port/
  in_background "$build/bin/http_server" "127.0.0.1:$port" "$server_cores"
  server=$pid
  await_url "$url"
}

measure_rate() {
  local ours theirs
  start_nginx '{"message":"ok"}'
  start_server
  theirs=$(requests_per_second "$nginx_url")
  ours=$(requests_per_second "$url")
  print_ratio "Small JSON answers a second, ours against nginx" "$ours" "$theirs" "0.8 or more"
}

measure_quick_request_among_slow_ones() {
  local alone beside
  cat >"$scratch/mixed.lua" <<'LUA'
function init() quick, slow, sent = wrk.format("GET", "/"), wrk.format("GET", "/slow"), 0 end
function request() sent = sent + 1; return sent % 10 == 0 and slow or quick end
LUA
  start_server
  alone=$(median_microseconds "$url")
  load_seconds=$((load_seconds + 2)) run_wrk --threads 2 --connections 512 --script "$scratch/mixed.lua" "$url" \
    >"$scratch/mixed" &
  local load=$!
  sleep 1
  beside=$(median_microseconds "$url")
  wait "$load"
  print_ratio "Microseconds for a quick request, beside 512 connections with every tenth handler waiting against alone" \
    "$beside" "$alone" "under 1000 microseconds"
  awk '/^Requests\/sec/ { printf "  those connections meanwhile: %d requests a second\n", $2 }' "$scratch/mixed"
}

# A subshell, whose end closes the connections.
report_idle_connections() (
  local threads memory connection
  threads=$(process_status "$server" Threads)
  memory=$(process_status "$server" VmRSS)
  for _ in {1..10000}; do
    exec {connection}<>"/dev/tcp/127.0.0.1/$port"
    printf 'GET / HTTP/1.1\r\nHost: bench\r\n\r\n' >&"$connection"
    read -r -N 12 -u "$connection" status
    [[ $status == "HTTP/1.1 200" ]]
  done
  print_ratio "Threads with 10,000 idle connections against none" \
    "$(process_status "$server" Threads)" "$threads" "no thread each"
  print_ratio "KiB of memory with 10,000 idle connections against none" \
    "$(process_status "$server" VmRSS)" "$memory" "under 204800 KiB"
)

measure_rate
stop_started
measure_quick_request_among_slow_ones
stop_started
start_server
report_idle_connections
