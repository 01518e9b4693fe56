#!/usr/bin/env bash
# The data source proxy beside nginx as a keep-alive proxy, both to one upstream: small answers, and one of 1 GiB. Then the
# rules of a Prometheus, as alerting shows them, beside the same through the data source proxy.
# Usage: bench/data_proxy.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1
port=$(free_port)
url=http://127.0.0.1:$port
upstream=127.0.0.1:$(free_port)
nginx_proxy=127.0.0.1:$(free_port)

start_nginx_with upstream "$server_cores" "server { listen $upstream reuseport; root .; }"
head --bytes 1024 /dev/zero | tr '\0' x >"$scratch/upstream/small"
truncate --size 1G "$scratch/upstream/large"
chmod -R a+rX "$scratch/upstream"
start_nginx_with proxy "$server_cores" "
  upstream source { server $upstream; keepalive 64; keepalive_requests 1000000000; }
  server {
    listen $nginx_proxy reuseport;
    location / {
      proxy_pass http://source;
      proxy_http_version 1.1;
      proxy_set_header Connection '';
      proxy_max_temp_file_size 0;
    }
  }"

mkdir "$scratch/conf"
cp conf/defaults.ini "$scratch/conf"
cp -r public "$scratch"
in_background "$build/bin/tessaly" server --homepath "$scratch" cfg:server.http_addr=127.0.0.1 \
  "cfg:server.http_port=$port" >/dev/null
server=$pid
await_url "$url/api/health"
await_url "http://$nginx_proxy/small"

post() {
  curl --silent --fail --noproxy '*' --cookie-jar "$scratch/cookies" --cookie "$scratch/cookies" --output /dev/null \
    --json "$2" "$url$1"
}
post /login '{"user": "admin", "password": "admin"}'
post /api/datasources "{\"name\": \"bench\", \"uid\": \"bench\", \"type\": \"testdata\", \"access\": \"proxy\",
  \"url\": \"http://$upstream\"}"
cookie="Cookie: $(awk '$6 ~ /_session$/ { printf "%s=%s", $6, $7 }' "$scratch/cookies")"
ours=$url/api/datasources/proxy/uid/bench

rate() {
  run_wrk --threads "$server_cores" --connections 64 --header "$cookie" "$1" |
    awk '/^Requests\/sec/ { printf "%d\n", $2 }'
}
print_ratio "Answers of 1 KiB a second through the data source proxy, against nginx" \
  "$(rate "$ours/small")" "$(rate "http://$nginx_proxy/small")" "0.3 or more"

mebibytes_per_second() {
  curl --silent --fail --noproxy '*' --header "$cookie" --output /dev/null --write-out '%{speed_download}' "$1" |
    awk '{ printf "%d\n", $1 / 1048576 }'
}
curl --silent --noproxy '*' --output /dev/null "http://$upstream/large" # Fills the page cache.
echo 5 >"/proc/$server/clear_refs"                                       # Resets the peak.
before=$(process_status "$server" VmRSS)
print_ratio "MiB a second of an answer of 1 GiB, against nginx" \
  "$(mebibytes_per_second "$ours/large")" "$(mebibytes_per_second "http://$nginx_proxy/large")" "0.5 or more"
echo "KiB of memory that it took: $(($(process_status "$server" VmHWM) - before)) (target: under 16384)"

{
  echo "groups:"
  for group in {1..10}; do
    echo "  - {name: group$group, rules: ["
    for rule in {1..10}; do
      echo "    {alert: rule$rule, expr: 'vector($rule) > 0', labels: {team: operations}, annotations: {summary: Full}},"
    done
    echo "  ]}"
  done
} >"$scratch/rules.yml"
echo "rule_files: [rules.yml]" >"$scratch/prometheus.yml"
prometheus=127.0.0.1:$(free_port)
in_background prometheus --config.file="$scratch/prometheus.yml" --storage.tsdb.path="$scratch/prometheus" \
  --web.listen-address="$prometheus" --log.level=error
await_url "http://$prometheus/-/ready"
post /api/datasources "{\"name\": \"rules\", \"uid\": \"rules\", \"type\": \"prometheus\", \"access\": \"proxy\",
  \"url\": \"http://$prometheus\"}"
print_ratio "Requests a second for the 100 rules of a Prometheus, against the data source proxy" \
  "$(rate "$url/api/prometheus/rules/api/v1/rules")" \
  "$(rate "$url/api/datasources/proxy/uid/rules/api/v1/rules")" "0.5 or more"
