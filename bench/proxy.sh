#!/usr/bin/env bash
# The API proxy: its size, start and idle memory beside a bare program with TLS, the price of a forwarded request, its
# throughput beside nginx, and what sign-ins cost that nobody finishes.
# Usage: bench/proxy.sh BUILD_FOLDER
set -euo pipefail
source "$(dirname "$0")/lib/load.sh"
build=$1

print_stripped_size "$build/bin/apigard-server"

gateway=$(free_port)  # Speaks TLS.
plain=$(free_port)
port=$(free_port)
site=http://127.0.0.1:$plain
export QZT_QJ_INVENTORY_ACCESS_PROTOCOL=https QZT_QJ_INVENTORY_ACCESS_HOST=localhost LUMERIS_INTERNAL_IP=192.0.2.1
export QZT_QJ_INVENTORY_ACCESS_PORT=$gateway LUMERIS_APIGW_PORT=443 QZT_QJ_SKIP_CA_CERT_VERIFICATION=true
export VTR_CLIENT_ID=bench VTR_CLIENT_SECRET=b VTR_ISSUER_URI=$site VTR_AUTHORIZATION_URI=$site/auth
export VTR_TOKEN_URI=$site/token VTR_USER_INFO_URI=$site/me VTR_LOGOUT_URI=$site/logout VTR_SCOPES=openid
command=("$build/bin/apigard-server" --host 127.0.0.1 --port "$port")
compare_start "$build" "$port" "${command[@]}"

# One nginx is the sign-on server, the gateway with the target behind it, and the proxy to compare with.
www=$scratch/www
mkdir -p "$www/.well-known" "$www/inventory/v1"
openssl req -x509 -newkey rsa:2048 -nodes -keyout "$scratch/key.pem" -out "$scratch/cert.pem" -subj /CN=localhost \
  2>/dev/null
base64url() {
  openssl base64 -A | tr '+/' '-_' | tr --delete '='
}
modulus=$(openssl rsa -in "$scratch/key.pem" -noout -modulus | cut --delimiter = --fields 2)
modulus=$(python3 -c 'import sys; sys.stdout.buffer.write(bytes.fromhex(sys.argv[1]))' "$modulus" | base64url)
echo "{\"issuer\":\"$site\",\"jwks_uri\":\"$site/keys\"}" >"$www/.well-known/openid-configuration"
echo "{\"keys\":[{\"kty\":\"RSA\",\"alg\":\"RS256\",\"e\":\"AQAB\",\"n\":\"$modulus\"}]}" >"$www/keys"
head --bytes 1K /dev/zero >"$www/inventory/v1/small"
truncate --size 1G "$www/inventory/v1/large"
start_nginx_with . 1 "
  ssl_certificate cert.pem;
  ssl_certificate_key key.pem;
  proxy_max_temp_file_size 0;
  root www;
  server { listen 127.0.0.1:$gateway ssl; }
  server {
    listen 127.0.0.1:$plain;
    location = /token { error_page 405 =200 /token; }
    location /proxied/ { proxy_pass https://127.0.0.1:$gateway/inventory/v1/; }
  }"
await_url "$site/keys"

first_answer "$port" "${command[@]}" 2>/dev/null
proxy=$pid
calls=http://127.0.0.1:$port/v1
browser=(curl --silent --noproxy '*' --output /dev/null)

"${browser[@]}" --dump-header "$scratch/head" "$calls/inventory/x/"
cookie=$(grep --only-matching 'lumeris_api_session=[^;]*' "$scratch/head")
parameter() {
  sed --quiet --regexp-extended "s/^Location:.*[?&]$1=([-0-9a-f]+).*/\1/p" "$scratch/head"
}
claims="{\"iss\":\"$site\",\"aud\":\"bench\",\"exp\":$((EPOCHSECONDS + 3600)),\"nonce\":\"$(parameter nonce)\"}"
signed=$(printf '{"alg":"RS256"}' | base64url).$(printf %s "$claims" | base64url)
signature=$(printf %s "$signed" | openssl dgst -sha256 -sign "$scratch/key.pem" -binary | base64url)
echo "{\"access_token\":\"a\",\"id_token\":\"$signed.$signature\"}" >"$www/token"
"${browser[@]}" --fail --header "Cookie: $cookie" "$calls/oidc-callback?code=c&state=$(parameter state)"

sum=0
for url in "$site/inventory/v1/small" "$site/.well-known/openid-configuration" "$site/keys" \
  "https://127.0.0.1:$gateway/inventory/v1/small"; do
  sum=$((sum + $(median_microseconds "$url")))
done
print_ratio "Microseconds for a forwarded GET of 1 KiB, against the four exchanges that it is made of" \
  "$(median_microseconds "$calls/inventory/x/small" --header "Cookie: $cookie")" "$sum" "1.5 or less"

megabytes_per_second() {
  "${browser[@]}" --fail --header "Cookie: $cookie" --write-out '%{speed_download}\n' "$1" |
    awk '{ printf "%d\n", $1 / 1e6 }'
}
before=$(process_status "$proxy" VmRSS)
print_ratio "MB/s of 1 GiB through the proxy, against nginx" \
  "$(megabytes_per_second "$calls/inventory/x/large")" "$(megabytes_per_second "$site/proxied/large")" "0.5 or more"
echo "KiB of memory that it took for that: $(($(process_status "$proxy" VmHWM) - before)) (target: below 8192)"

before=$(process_status "$proxy" VmRSS)
"${browser[@]}" "$calls/inventory/x/[1-10000]"
echo "Bytes for each of 10000 sign-ins that nobody finishes:" \
  "$((($(process_status "$proxy" VmRSS) - before) * 1024 / 10000)) (target: 2048 or less)"
