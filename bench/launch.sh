#!/usr/bin/env bash
# A launch request, one at a time, beside the three exchanges that it consists of: with the browser, with the inventory
# and with an Ardentix server.
# Usage: bench/launch.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1

browser=127.0.0.1:$(free_port)
inventory=127.0.0.1:$(free_port)
ardentix=127.0.0.1:$(free_port)
start_nginx_with peers 1 "
  server { listen $browser; keepalive_timeout 0; location / { return 200; } }
  server { listen $inventory; location / { return 200 '[{\"datacenter\":{},\"id\":\"a\",\"url\":\"http://$ardentix\"}]'; } }
  server { listen $ardentix; location / { return 200 '{\"result\":[{\"signature\":\"vm#a\"}],\"status\":{\"matched\":1}}'; } }"

port=$(free_port)
mkdir -p "$scratch/launcher/bin" "$scratch/data/system"
cp "$build/bin/ujrw-launcher-server" "$scratch/launcher/bin"
touch "$scratch"/data/system/{.system_environment,.lumeris_host_info,.vtr_customize}
in_background env LUMERIS_LAUNCHER_PORT="$port" QZT_QJ_SKIP_CA_CERT_VERIFICATION=true \
  QZT_QJ_INVENTORY_ACCESS_PROTOCOL=http QZT_QJ_INVENTORY_ACCESS_PORT="${inventory#*:}" \
  QZT_QJ_INVENTORY_ACCESS_URL_CONTEXT_PATH= "$scratch/launcher/bin/ujrw-launcher-server" 2>/dev/null
await_url "http://127.0.0.1:$port/v1/status"

launch=http://127.0.0.1:$port/v1/vm?var-signatures=vm%23a
status=$(curl --silent --noproxy '*' --output /dev/null --write-out '%{http_code}' --header 'X-Access-Token: t' "$launch")
[[ $status == 307 ]]
exchanges=0
for url in "http://$browser" "http://$inventory" "http://$ardentix"; do
  exchanges=$((exchanges + $(median_microseconds "$url")))
done
print_ratio "Microseconds of a launch request, against its three exchanges with nginx" \
  "$(median_microseconds "$launch" --header 'X-Access-Token: t')" "$exchanges" "1.5 or less"
