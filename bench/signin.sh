#!/usr/bin/env bash
# What it costs to know the caller, on SQLite: a session's request beside its three statements alone, the same among a
# hundred times the users and sessions, a service account's token and a JSON Web Token beside a session, and basic
# authentication beside the password hash alone.
# Usage: bench/signin.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1
tool=$build/bin/signin_tool
port=$(free_port)
url=http://127.0.0.1:$port/api/login/ping
user=500
cookie="Cookie: zephrin_session=session-$user"
half=0-$((server_cores - 1))
other_half=$(($(nproc) - server_cores))-$(($(nproc) - 1))
all=0-$(($(nproc) - 1))

# start_server USERS CORES [SETTING...]: on a new database with so many users and sessions, whose path it leaves in $database.
start_server() {
  local home
  home=$(mktemp -d -p "$scratch")
  mkdir "$home/conf"
  cp conf/defaults.ini "$home/conf"
  cp -r public "$home"
  database=$home/signin.db
  in_background taskset -c "$2" "$build/bin/tessaly" server --homepath "$home" cfg:server.http_addr=127.0.0.1 \
    "cfg:server.http_port=$port" "cfg:database.path=$database" cfg:security.secret_key=bench "${@:3}" >/dev/null
  await_url "http://127.0.0.1:$port/api/health"
  "$tool" fill "$database" "$1"
}

# rate WRK_ARGUMENT...: on the other cores, or the load would be drawn onto those of the server that wakes it.
rate() (
  taskset --cpu-list --pid "$other_half" "$BASHPID" >/dev/null
  run_wrk "$@" "$url" | awk '/^Requests\/sec/ { printf "%d\n", $2 }'
)

# create PATH MEMBER: posts a name as the administrator, and prints one member of the answer.
create() {
  curl --silent --fail --noproxy '*' --user admin:admin --json '{"name":"bench"}' "http://127.0.0.1:$port$1" |
    sed -E 's/.*"'"$2"'":"?([^",]*).*/\1/'
}

start_server 1000 "$half"
ours=$(rate --threads "$server_cores" --connections 64 --header "$cookie")
theirs=$(taskset -c "$half" "$tool" statements "$database" "$user" "$server_cores" "$load_seconds")
print_ratio "Pings with a cookie a second, against their three statements alone" "$ours" "$theirs" "0.5 or more"
few=$(rate --threads 1 --connections 1 --header "$cookie")

bearer="Authorization: Bearer $(create "/api/serviceaccounts/$(create /api/serviceaccounts id)/tokens" key)"
for round in first second; do
  tokens=$(rate --threads "$server_cores" --connections 64 --header "$bearer")
  echo "After the $round load with a token: $(process_status "$pid" Threads) threads, $(process_status "$pid" VmRSS) KiB"
done
print_ratio "Pings with a service account's token a second, against those with a cookie" "$tokens" "$ours" "0.7 or more"
stop_started

start_server 100000 "$half"
many=$(rate --threads 1 --connections 1 --header "$cookie")
print_ratio "Nanoseconds of a ping among 100,000 sessions, against 1,000" $((10 ** 9 / many)) $((10 ** 9 / few)) \
  "1.2 or less"
stop_started

base64url() { basenc --base64url --wrap=0 | tr -d =; }
openssl genrsa -out "$scratch/jwt.pem" 2048 2>/dev/null
signed=$(printf '{"alg":"RS256"}' | base64url).$(printf '{"sub":"user%d"}' "$user" | base64url)
jwt="X-JWT: $signed.$(printf %s "$signed" | openssl dgst -sha256 -sign "$scratch/jwt.pem" | base64url)"
start_server 1000 "$half" cfg:auth.jwt.{enabled=true,header_name=X-JWT,username_claim=sub,key_file="$scratch/jwt.pem"}
theirs=$(rate --threads "$server_cores" --connections 64 --header "$cookie")
for round in first second; do
  ours=$(rate --threads "$server_cores" --connections 64 --header "$jwt")
  echo "After the $round load of JWTs: $(process_status "$pid" Threads) threads, $(process_status "$pid" VmRSS) KiB"
done
print_ratio "Pings with an RS256 JWT a second, against those with a cookie" "$ours" "$theirs" "0.7 or more"
stop_started

start_server 1000 "$all"
ours=$(rate --threads 1 --connections $((2 * $(nproc))) --header "Authorization: Basic $(printf admin:admin | base64)")
theirs=$("$tool" passwords "$(nproc)" "$load_seconds")
print_ratio "Pings with basic authentication a second, against the password hash alone" "$ours" "$theirs" "0.85 or more"
