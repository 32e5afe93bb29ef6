/**
 * Sign-in with Google by OpenID Connect, with an authorization code and PKCE. `GOOGLE_CLIENT_ID` and
 * `GOOGLE_CLIENT_SECRET` turn it on, and `GOOGLE_ACCOUNTS_URL` sets another issuer.
 */
import { createHash } from "node:crypto";
import { createRemoteJWKSet, jwtVerify } from "jose";
import { z } from "zod";

export interface GoogleUser {
  id: string;
  email: string;
  /** Google has verified that the address is the user's. */
  confirmed: boolean;
  first_name?: string;
  last_name?: string;
}

export interface GoogleSignIn {
  /** Returns the address of Google's sign-in page, which redirects back with a code. */
  pageUrl(login: GoogleLogin): Promise<string>;
  userOf(login: GoogleLogin, code: string): Promise<GoogleUser>;
}

export interface GoogleLogin {
  /** Google returns it together with the code. */
  state: string;
  /** Part of Google's signed reply, so that the reply can't be used again. */
  nonce: string;
  /** Proves that the same program started the sign-in and uses the code. */
  verifier: string;
  redirectUri: string;
}

const TIMEOUT_MS = 15_000;

const configuration = z.object({
  issuer: z.string(),
  authorization_endpoint: z.url(),
  token_endpoint: z.url(),
  jwks_uri: z.url(),
});
const claims = z.object({
  sub: z.string(),
  email: z.string(),
  email_verified: z.boolean().default(false),
  given_name: z.string().optional(),
  family_name: z.string().optional(),
  nonce: z.string(),
});

export function googleSignIn(env: Record<string, string | undefined>): GoogleSignIn | null {
  const { GOOGLE_CLIENT_ID: id, GOOGLE_CLIENT_SECRET: secret = "" } = env;
  const issuer = env.GOOGLE_ACCOUNTS_URL ?? "https://accounts.google.com";
  if (!id) return null;
  const discover = async () => {
    const address = `${issuer}/.well-known/openid-configuration`;
    return configuration.parse(await readReply(fetch(address, { signal: timeout() })));
  };

  return {
    async pageUrl({ state, nonce, verifier, redirectUri }) {
      const page = new URL((await discover()).authorization_endpoint);
      page.search = new URLSearchParams({
        client_id: id,
        redirect_uri: redirectUri,
        response_type: "code",
        scope: "openid email profile",
        state,
        nonce,
        code_challenge: createHash("sha256").update(verifier).digest("base64url"),
        code_challenge_method: "S256",
        prompt: "select_account",
      }).toString();
      return page.href;
    },

    async userOf({ nonce, verifier, redirectUri }, code) {
      const google = await discover();
      const reply = await readReply(
        fetch(google.token_endpoint, {
          method: "POST",
          signal: timeout(),
          body: new URLSearchParams({
            grant_type: "authorization_code",
            code,
            client_id: id,
            client_secret: secret,
            code_verifier: verifier,
            redirect_uri: redirectUri,
          }),
        }),
      );
      const { id_token } = z.object({ id_token: z.string() }).parse(reply);
      const keys = createRemoteJWKSet(new URL(google.jwks_uri));
      const { payload } = await jwtVerify(id_token, keys, { issuer: google.issuer, audience: id });
      const user = claims.parse(payload);
      if (user.nonce !== nonce) throw new Error("Google answered for another sign-in.");
      return {
        id: user.sub,
        email: user.email.toLowerCase(),
        confirmed: user.email_verified,
        first_name: user.given_name,
        last_name: user.family_name,
      };
    },
  };
}

const timeout = () => AbortSignal.timeout(TIMEOUT_MS);

async function readReply(request: Promise<Response>): Promise<unknown> {
  const response = await request;
  if (!response.ok) throw new Error(`Google answered with ${response.status}.`);
  return response.json();
}
