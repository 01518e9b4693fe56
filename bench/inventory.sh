#!/usr/bin/env bash
# The inventory service: its size, start and idle memory beside a bare program with TLS, and its longest list beside curl.
# Usage: bench/inventory.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1
datacenters=100

print_stripped_size "$build/bin/inventory"

# The registry is a folder of files: $1 Ardentix servers in each data centre.
make_registry() {
  mkdir -p "$scratch/registry/portal/app/v1/datacenters"
  python3 - "$scratch/registry/portal/app/v1" "$datacenters" "$1" <<'EOF'
import json, os, sys

root, datacenters, servers = sys.argv[1], int(sys.argv[2]), int(sys.argv[3])

def write(path, value):
    os.makedirs(os.path.dirname(f"{root}/{path}"), exist_ok=True)
    with open(f"{root}/{path}", "w") as file:
        json.dump(value, file)

def server(datacenter, number):
    name = f"server-{datacenter}-{number}"
    return {"id": name, "type": "Ardentix", "displayType": "Ardentix server", "name": name, "scheme": "https",
            "hostname": f"{name}.example", "port": 443, "baseUri": f"https://{name}.example/ardentix",
            "oidcEnabled": True, "oidcRedirectUris": [f"https://{name}.example/*"], "internalVersion": 1}

tied = {f"dc-{i}": [server(i, k) for k in range(servers)] for i in range(datacenters)}
write("application-services.json", [one for some in tied.values() for one in some])
write("datacenters.json", [{"id": id, "name": id, "attributes": {"latitude": "59.91", "longitude": "10.75"}} for id in tied])
for id, some in tied.items():
    write(f"datacenters/{id}/application-services.json", some)
EOF
  chmod -R a+rX "$scratch/registry"
}

registry=127.0.0.1:$(free_port)
mkdir "$scratch/registry"
make_registry 10
start_nginx_with registry 1 "server { listen $registry; root .; location / { try_files \$uri.json =404; } }"

port=$(free_port)
export LUMERIS_INVENTORY_PORT=$port VTR_URI=http://$registry VTR_CLIENT_ID=a VTR_CLIENT_SECRET=b VTR_TOKEN_URI=c
export QZT_QJ_SKIP_CA_CERT_VERIFICATION=true
compare_start "$build" "$port" "$build/bin/inventory"

in_background "$build/bin/inventory" 2>/dev/null
await_url "http://127.0.0.1:$port/"
addresses=("http://$registry/portal/app/v1/application-services" "http://$registry/portal/app/v1/datacenters")
for ((i = 0; i < datacenters; i++)); do
  addresses+=("http://$registry/portal/app/v1/datacenters/dc-$i/application-services")
done

# median_of COMMAND...: the median of the microseconds that it takes.
median_of() {
  local times=() begun
  for _ in {1..31}; do
    begun=${EPOCHREALTIME/./}
    "$@" >"$scratch/output"
    times+=($((${EPOCHREALTIME/./} - begun)))
  done
  median "${times[@]}"
}
list() {
  curl --silent --fail --noproxy '*' --header 'X-Access-Token: t' "http://127.0.0.1:$port/inventory/v1/ardentixs"
}
few=$(median_of list)
print_ratio "Microseconds for the servers of $datacenters data centres, against curl that fetches what they are made of" \
  "$few" "$(median_of curl --silent --fail --noproxy '*' "${addresses[@]}")" "1.0 or less"
make_registry 100
print_ratio "The same with ten times the servers, against before" "$(median_of list)" "$few" "10 or less"
