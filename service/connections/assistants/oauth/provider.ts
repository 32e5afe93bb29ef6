/** The sign-in of assistants by OAuth 2.1. Its library is loaded with the first request. */

import type { Configuration, Provider } from "oidc-provider";
import type { Service } from "../../../core/service.ts";
import { fetchAsNode } from "./as-node.ts";
import { recordsOf } from "./records.ts";

const MINUTE_SECONDS = 60;
const DAY_SECONDS = 24 * 60 * MINUTE_SECONDS;
/** The only scope, which stands for the whole account. */
export const SCOPE = "account";
export const SIGN_IN = "/oauth/sign-in";

export const endpointOf = ({ publicUrl }: Service): string => `${publicUrl}/mcp`;

/** Returns whether an assistant with this address runs on the user's computer. */
export function isOnThisComputer(address: string): boolean {
  // Programs may have a protocol of their own. "127.evil.test" is a website.
  const { hostname, protocol } = new URL(address);
  return !/^https?:$/.test(protocol) || /^(localhost|127(\.\d+){3}|\[::1\])$/.test(hostname);
}

const isSafe = (address: string): boolean =>
  URL.parse(address)?.protocol !== "http:" || isOnThisComputer(address);

const providers = new WeakMap<Service, Promise<Provider>>();

export function signInProvider(service: Service): Promise<Provider> {
  const provider = providers.get(service) ?? create(service);
  providers.set(service, provider);
  return provider;
}

async function create(service: Service): Promise<Provider> {
  const [{ default: Provider, errors }, { exportJWK, generateKeyPair }] = await Promise.all([
    import("oidc-provider"),
    import("jose"),
  ]);
  const { privateKey } = await generateKeyPair("ES256", { extractable: true });
  const resource = endpointOf(service);
  const configuration: Configuration = {
    adapter: recordsOf(service),
    cookies: { keys: [Buffer.from(service.secrets.key("sign-in cookies")).toString("base64url")] },
    // Only signs tokens that a client doesn't keep, so each start may have a new key.
    jwks: { keys: [{ ...(await exportJWK(privateKey)), alg: "ES256", use: "sig" }] },
    clientDefaults: { id_token_signed_response_alg: "ES256" },
    clientBasedCORS: () => true,
    extraClientMetadata: {
      properties: ["redirect_uris"],
      validator(_, __, addresses) {
        if ([addresses].flat().every((address) => isSafe(String(address)))) return;
        throw new errors.InvalidRedirectUri("others could read the answer on its way to http://");
      },
    },
    clientAuthMethods: ["none", "client_secret_basic", "client_secret_post"],
    // Otherwise strangers could make the service send requests within its own network.
    fetch: async () => {
      throw new Error("The sign-in of assistants asks nobody else.");
    },
    responseTypes: ["code"],
    scopes: ["openid", "offline_access", SCOPE],
    pkce: { required: () => true },
    features: {
      devInteractions: { enabled: false },
      registration: { enabled: true },
      revocation: { enabled: true },
      rpInitiatedLogout: { enabled: false },
      userinfo: { enabled: false },
      resourceIndicators: {
        enabled: true,
        defaultResource: () => resource,
        useGrantedResource: () => true,
        getResourceServerInfo(_, wanted) {
          if (wanted.replace(/\/$/, "") !== resource) throw new errors.InvalidTarget();
          return { scope: SCOPE, audience: resource, accessTokenFormat: "opaque" };
        },
      },
    },
    findAccount: (_, accountId) => ({ accountId, claims: () => ({ sub: accountId }) }),
    // Each sign-in asks for the password, also after an earlier one in the same browser.
    loadExistingGrant: async ({ oidc }) => {
      const grantId = oidc.result?.consent?.grantId;
      return grantId ? oidc.provider.Grant.find(grantId) : undefined;
    },
    issueRefreshToken: async (_, client) => client.grantTypeAllowed("refresh_token"),
    expiresWithSession: async () => false,
    // For errors that can't be sent to the assistant. The route shows this text on a page.
    renderError(ctx, { error_description }) {
      ctx.type = "text/plain";
      ctx.body = error_description;
    },
    interactions: { url: (_, { uid }) => `${SIGN_IN}/${uid}` },
    ttl: {
      AccessToken: 60 * MINUTE_SECONDS,
      AuthorizationCode: MINUTE_SECONDS,
      Interaction: 15 * MINUTE_SECONDS,
      Session: 15 * MINUTE_SECONDS,
      RefreshToken: 90 * DAY_SECONDS,
      Grant: 5 * 365 * DAY_SECONDS,
      IdToken: 60 * MINUTE_SECONDS,
    },
    routes: {
      authorization: "/oauth/authorize",
      token: "/oauth/token",
      registration: "/oauth/register",
      revocation: "/oauth/revoke",
      jwks: "/oauth/keys",
    },
  };
  const provider = new Provider(service.publicUrl, configuration);
  provider.on("server_error", (_, error) => console.error("[assistants]", error));
  return provider;
}

export async function answerSignIn(service: Service, request: Request): Promise<Response> {
  const provider = await signInProvider(service);
  return fetchAsNode(service, request, provider.callback());
}
