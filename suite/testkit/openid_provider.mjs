// An OpenID provider with one client; see openid_provider.h. Its login form takes any name and any password.
// Usage: node openid_provider.mjs FOLDER BROWSER_PORT SERVER_PORT CLIENT_JSON

import { readFileSync } from 'node:fs';
import http from 'node:http';
import https from 'node:https';
import Provider from 'oidc-provider';

const [folder, browserPort, serverPort, clientJSON] = process.argv.slice(2);
const { insists_on_pkce, ...client } = JSON.parse(clientJSON);
const read = (name) => readFileSync(`${folder}/${name}`, 'utf8');

const provider = new Provider(`http://127.0.0.1:${browserPort}`, {
  clients: [{ ...client, grant_types: ['authorization_code', 'refresh_token'] }],
  pkce: { required: () => insists_on_pkce },
  claims: { email: ['email'], profile: ['name', 'preferred_username', 'groups'] },
  conformIdTokenClaims: false,
  issueRefreshToken: () => true,
  rotateRefreshToken: true,
  ttl: { AccessToken: 3600 },
  findAccount: (context, sub) => ({
    accountId: sub,
    claims(use) {
      const { groups, ...claims } = JSON.parse(read(`account-${sub}`));
      return use === 'userinfo' ? { sub, groups, ...claims } : { sub, ...claims };
    },
  }),
});

provider.Client.prototype.redirectUriAllowed = function (uri) {
  return this.redirectUris.some((allowed) =>
    allowed.endsWith('*') ? uri.startsWith(allowed.slice(0, -1)) : uri === allowed);
};

// By itself it takes the secret from either place, which many providers don't.
provider.use(async (context, next) => {
  const method = context.get('Authorization') ? 'client_secret_basic' : 'client_secret_post';
  if (context.path !== '/token' || method === client.token_endpoint_auth_method) {
    return next();
  }
  context.status = 401;
  context.body = { error: 'invalid_client' };
});

const tls = { cert: read('server.crt'), key: read('server.key'), ca: read('root.crt'), requestCert: true };
const listen = (server, port) => new Promise((listening) => server.listen(port, '127.0.0.1', listening));
await listen(http.createServer(provider.callback()), browserPort);
await listen(https.createServer(tls, provider.callback()), serverPort);
console.log('ready for requests');
