#!/usr/bin/env bash
# The rate of a small JSON answer behind the middleware, beside the same answer from the bare HTTP server.
# Usage: bench/middleware.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1

# measure PROGRAM: leaves its answers a second in $rate.
measure() {
  local address
  address=127.0.0.1:$(free_port)
  in_background "$build/bin/$1" "$address" "$server_cores"
  await_url "http://$address/api/things/1"
  rate=$(requests_per_second "http://$address/api/things/1")
  stop_started
}

measure http_server
bare=$rate
measure middleware_server
print_ratio "Small JSON answers a second, behind the middleware against bare" "$rate" "$bare" "0.5 or more"
