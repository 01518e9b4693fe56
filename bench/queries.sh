#!/usr/bin/env bash
# A query of six fixed values, signed in by cookie, beside the ping that does nothing but find out who calls.
# Usage: bench/queries.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1
port=$(free_port)
url=http://127.0.0.1:$port

mkdir "$scratch/conf"
cp conf/defaults.ini "$scratch/conf"
cp -r public "$scratch"
in_background "$build/bin/tessaly" server --homepath "$scratch" cfg:server.http_addr=127.0.0.1 \
  "cfg:server.http_port=$port" >/dev/null
await_url "$url/api/health"

post() {
  curl --silent --fail --noproxy '*' --cookie-jar "$scratch/cookies" --cookie "$scratch/cookies" --output /dev/null \
    --json "$2" "$url$1"
}
post /login '{"user": "admin", "password": "admin"}'
post /api/datasources '{"name": "bench", "uid": "bench", "type": "testdata", "access": "proxy"}'
query='{"from": "now-1h", "to": "now", "queries": [{"refId": "A", "datasource": {"uid": "bench"},
  "scenarioId": "csv_metric_values", "stringInput": "1,20,90,30,5,0"}]}'
post /api/ds/query "$query"
# For so long after a change its secrets are read from the database.
sleep 11

cat >"$scratch/query.lua" <<EOF
wrk.method = "POST"
wrk.headers["Content-Type"] = "application/json"
wrk.body = [[$query]]
EOF
cookie="Cookie: $(awk '$6 ~ /_session$/ { printf "%s=%s", $6, $7 }' "$scratch/cookies")"
rate() {
  run_wrk --threads "$server_cores" --connections 64 --header "$cookie" "$@" |
    awk '/^Requests\/sec/ { printf "%d\n", $2 }'
}
theirs=$(rate "$url/api/login/ping")
ours=$(rate --script "$scratch/query.lua" "$url/api/ds/query")
print_ratio "Queries of six values a second, against pings" "$ours" "$theirs" "0.6 or more"
