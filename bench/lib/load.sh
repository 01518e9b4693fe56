# Shell functions for load benchmarks. Source this file; what it starts ends with the script.

scratch=$(mktemp -d)
chmod 755 "$scratch"
started=()

stop_started() {
  if ((${#started[@]})); then
    kill "${started[@]}" 2>/dev/null || true
    wait "${started[@]}" 2>/dev/null || true
  fi
  started=()
}
trap 'stop_started; rm -rf "$scratch"' EXIT

# The servers get half of the cores, the load the other half.
server_cores=$((($(nproc) + 1) / 2))
load_seconds=${BENCH_SECONDS:-5}
ulimit -n "$(ulimit -Hn)"

# in_background COMMAND...: starts the command and leaves its process id in $pid.
in_background() {
  "$@" &
  pid=$!
  started+=("$pid")
}

# free_port: prints a port, below the range of outgoing connections, on which nothing listens.
free_port() {
  local port
  while port=$((20000 + RANDOM % 10000)); (: <>"/dev/tcp/127.0.0.1/$port") 2>/dev/null; do :; done
  echo "$port"
}

# await_url URL: returns when the address answers; fails after ten seconds.
await_url() {
  for _ in {1..200}; do
    curl --silent --fail --noproxy '*' --output /dev/null "$1" && return
    sleep 0.05
  done
  echo "no answer from $1" >&2
  return 1
}

# start_nginx_with NAME WORKERS DIRECTIVES: starts nginx in the folder $scratch/NAME, with DIRECTIVES in its http block.
start_nginx_with() {
  mkdir -p "$scratch/$1"
  cat >"$scratch/$1/nginx.conf" <<EOF
daemon off;
worker_processes $2;
pid nginx.pid;
events { worker_connections 16384; }
http {
  access_log off;
  sendfile on;
  keepalive_requests 1000000000;
  default_type application/json;
  client_body_temp_path .; proxy_temp_path .; fastcgi_temp_path .; uwsgi_temp_path .; scgi_temp_path .;
  $3
}
EOF
  in_background env PATH="$PATH:/usr/sbin" nginx -e stderr -p "$scratch/$1" -c nginx.conf
}

# start_nginx BODY: starts nginx with BODY as its fixed JSON answer; leaves the address in $nginx_url.
start_nginx() {
  local address
  address=127.0.0.1:$(free_port)
  start_nginx_with fixed "$server_cores" "server { listen $address reuseport; location / { return 200 '$1'; } }"
  nginx_url=http://$address/
  await_url "$nginx_url"
}

# run_wrk ARGUMENT...: prints wrk's report; fails when a request did.
run_wrk() {
  local report
  report=$(wrk --duration "${load_seconds}s" --latency "$@") || return
  if grep -E 'Non-2xx|Socket errors' <<<"$report" >&2; then
    return 1
  fi
  echo "$report"
}

# requests_per_second URL [CONNECTIONS]
requests_per_second() {
  run_wrk --threads "$server_cores" --connections "${2:-64}" "$1" | awk '/^Requests\/sec/ { printf "%d\n", $2 }'
}

# median_microseconds URL [OPTION...]: the median time of a request on one connection.
median_microseconds() {
  run_wrk --threads 1 --connections 1 "$@" |
    awk '$1 == "50%" { printf "%d\n", $2 * ($2 ~ /us$/ ? 1 : $2 ~ /ms$/ ? 1e3 : 1e6) }'
}

# median NUMBER...
median() {
  printf '%s\n' "$@" | sort --numeric-sort | sed --quiet "$((($# + 1) / 2))p"
}

# compare_start BUILD PORT COMMAND...: prints how much more time and memory the program, which answers at PORT, takes than
# a bare one with TLS.
compare_start() {
  local build=$1 port=$2 bare_port bare ours memory bare_times=() our_times=()
  shift 2
  bare_port=$(free_port)
  for _ in {1..20}; do
    first_answer "$bare_port" "$build/bin/bare_server" "$bare_port"
    bare=$pid bare_times+=("$took")
    first_answer "$port" "$@" 2>/dev/null
    ours=$pid our_times+=("$took")
    memory=$(($(process_status "$ours" VmRSS) - $(process_status "$bare" VmRSS)))
    kill "$bare" "$ours"
    wait "$bare" "$ours" || true
  done
  echo "Microseconds to the first answer beyond those of the bare program:" \
    "$(($(median "${our_times[@]}") - $(median "${bare_times[@]}"))) (target: 10000 or less)"
  echo "KiB of idle memory beyond that of the bare program: $memory (target: 5120 or less)"
}

# first_answer PORT COMMAND...: leaves the microseconds from the start to the first answer in $took.
first_answer() {
  local port=$1 begun=${EPOCHREALTIME/./}
  shift
  in_background "$@"
  until (exec 3<>"/dev/tcp/127.0.0.1/$port" && printf 'GET / HTTP/1.0\r\n\r\n' >&3 && read -r <&3) 2>/dev/null; do :; done
  took=$((${EPOCHREALTIME/./} - begun))
}

# print_stripped_size PROGRAM
print_stripped_size() {
  strip -o "$scratch/stripped" "$1"
  echo "KiB of the program, stripped: $(($(stat --format %s "$scratch/stripped") / 1024)) (target: 4096 or less)"
}

# process_status PID FIELD: a number from the kernel's status of the process, such as Threads or VmRSS (KiB).
process_status() {
  awk -v field="$2:" '$1 == field { print $2 }' "/proc/$1/status"
}

# print_ratio TITLE OURS THEIRS TARGET
print_ratio() {
  awk -v title="$1" -v ours="$2" -v theirs="$3" -v target="$4" \
    'BEGIN { printf "%s: %d against %d, ratio %.2f (target: %s)\n", title, ours, theirs, ours / theirs, target }'
}
