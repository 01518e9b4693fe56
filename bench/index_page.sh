#!/usr/bin/env bash
# The index page of an Editor with 20 data sources, beside /api/health. Each request makes its boot data anew.
# Usage: bench/index_page.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1
home=$scratch/home
port=$(free_port)
url=http://127.0.0.1:$port

mkdir -p "$home/conf"
cp conf/defaults.ini "$home/conf"
cp -r public "$home"
in_background "$build/bin/tessaly" server --homepath "$home" cfg:server.http_addr=127.0.0.1 \
  "cfg:server.http_port=$port" "cfg:database.path=$scratch/index.db" cfg:security.secret_key=bench >/dev/null
await_url "$url/api/health"

for number in {1..20}; do
  curl --silent --fail --noproxy '*' --user admin:admin --output /dev/null "$url/api/datasources" --json \
    '{"name":"Data source '"$number"'","type":"mixed","access":"proxy","url":"http://localhost","jsonData":{"a":true}}'
done
"$build/bin/signin_tool" fill "$scratch/index.db" 10
sqlite3 "$scratch/index.db" "UPDATE org_user SET role = 'Editor' WHERE user_id = 5"
cookie="Cookie: zephrin_session=session-5"

echo "Bytes of the page: $(curl --silent --fail --noproxy '*' --header "$cookie" "$url/" | wc --bytes)"
health=$(requests_per_second "$url/api/health")
page=$(run_wrk --threads "$server_cores" --connections 64 --header "$cookie" "$url/" |
  awk '/^Requests\/sec/ { printf "%d\n", $2 }')
print_ratio "Index pages a second, against answers to /api/health" "$page" "$health" "0.02 or more"
