// An OpenID provider whose tokens are as odd as the authorisation code says, which is a JSON object: "claims" replace
// those of the identity token, and "answer" members of the token endpoint's answer.
// Usage: node odd_provider.mjs PORT

import { OAuth2Server } from 'oauth2-mock-server';

const server = new OAuth2Server();
await server.issuer.keys.generate('RS256');
const wishes = (request) => JSON.parse(request.body.code ?? '{}');
server.service.on('beforeTokenSigning', (token, request) => Object.assign(token.payload, wishes(request).claims));
server.service.on('beforeResponse', (response, request) => Object.assign(response.body, wishes(request).answer));
await server.start(Number(process.argv[2]), '127.0.0.1');
console.log('ready for requests');
