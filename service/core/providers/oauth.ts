/**
 * Sign-in at a provider by authorization code with PKCE, so that Halvery can act there for the user:
 *
 *   const url = provider.pageUrl({ scopes, state, verifier, redirectUri });   the user signs in there
 *   const tokens = await provider.redeem(login, code);                        and comes back with a code
 *   const later = await provider.refresh(tokens.refresh_token, scopes);       keep the new refresh token
 */
import { createHash } from "node:crypto";
import { decodeJwt } from "jose";
import { z } from "zod";
import type { RefusalCode } from "../../../domain/errors.ts";
import { refuse } from "../refusal.ts";

export interface OAuthLogin {
  scopes: string[];
  /** The provider returns it together with the code. */
  state: string;
  /** Proves that the same program started the sign-in and uses the code. */
  verifier: string;
  redirectUri: string;
}

export interface OAuthTokens {
  access_token: string;
  refresh_token: string;
  /** Seconds until the access token expires. */
  expires_in: number;
  /** The user's address. Null after a refresh. */
  email: string | null;
  name: string | null;
  /** The login at the provider if it differs from the email. Users of a company's account may show any address. */
  login?: string | null;
}

export interface OAuthProvider {
  name: string;
  pageUrl(login: OAuthLogin): string;
  redeem(login: OAuthLogin, code: string): Promise<OAuthTokens>;
  refresh(refreshToken: string, scopes: string[]): Promise<OAuthTokens>;
}

interface ProviderOptions {
  name: string;
  clientId: string;
  clientSecret: string | undefined;
  pageAddress: string;
  tokenAddress: string;
  identity: string[];
  page: Record<string, string>;
  /** Error codes for a failed request, and for a sign-in that has expired. */
  codes: { failed: RefusalCode; signedOut: RefusalCode };
}

const TIMEOUT_MS = 15_000;
/** Errors that mean that the user has to sign in again, for example after a new password. */
const SIGNED_OUT = ["invalid_grant", "interaction_required", "consent_required", "login_required"];

const reply = z.object({
  access_token: z.string(),
  refresh_token: z.string().optional(),
  expires_in: z.coerce.number().default(3600),
  id_token: z.string().optional(),
});

export function oauthProvider(options: ProviderOptions): OAuthProvider {
  const { name, clientId, clientSecret, identity, codes } = options;

  async function token(fields: Record<string, string>): Promise<OAuthTokens> {
    const body = new URLSearchParams({
      client_id: clientId,
      ...(clientSecret && { client_secret: clientSecret }),
      ...fields,
    });
    const signal = AbortSignal.timeout(TIMEOUT_MS);
    const response = await fetch(options.tokenAddress, { method: "POST", body, signal }).catch(
      (error: Error) => {
        throw unreachable(error.message);
      },
    );
    const answer = await response.json().catch(() => null);
    const { status } = response;
    if (status === 429 || status >= 500) throw unreachable(`It answers with ${status}.`);
    if (!response.ok) throw refusalFor(answer);
    const { id_token, refresh_token, ...tokens } = reply.parse(answer);
    return {
      ...tokens,
      refresh_token: refresh_token ?? fields.refresh_token ?? "",
      ...personOf(id_token),
    };
  }

  function unreachable(reason: string): Error {
    console.error(`[${name}]`, reason);
    const message = `${name} could not be reached. Try again in a few minutes.`;
    return refuse(codes.failed, message, { unreached: name });
  }

  function refusalFor(answer: unknown): Error {
    const { error = "", error_description = "" } = Object(answer) as Record<
      string,
      string | undefined
    >;
    console.error(`[${name}]`, error, error_description.split("\n")[0]);
    return SIGNED_OUT.includes(error)
      ? refuse(codes.signedOut, `${name} has ended the sign-in. Sign in with ${name} again.`)
      : refuse(codes.failed, `${name} refused the sign-in. Try again in a few minutes.`);
  }

  return {
    name,
    pageUrl({ scopes, state, verifier, redirectUri }) {
      const query = new URLSearchParams({
        client_id: clientId,
        response_type: "code",
        redirect_uri: redirectUri,
        scope: [...identity, ...scopes].join(" "),
        state,
        code_challenge: createHash("sha256").update(verifier).digest("base64url"),
        code_challenge_method: "S256",
        ...options.page,
      });
      return `${options.pageAddress}?${query}`;
    },
    redeem: ({ scopes, verifier, redirectUri }, code) =>
      token({
        grant_type: "authorization_code",
        code,
        code_verifier: verifier,
        redirect_uri: redirectUri,
        scope: [...identity, ...scopes].join(" "),
      }),
    refresh: (refresh_token, scopes) =>
      token({ grant_type: "refresh_token", refresh_token, scope: scopes.join(" ") }),
  };
}

/** Reads the ID token without checking its signature, because it comes directly from the provider over TLS. */
function personOf(idToken: string | undefined): Pick<OAuthTokens, "email" | "name" | "login"> {
  const claims = idToken ? decodeJwt(idToken) : {};
  const text = (value: unknown) => (typeof value === "string" && value ? value : null);
  const login = text(claims.preferred_username);
  const email = text(claims.email) ?? login;
  return { email, name: text(claims.name), login: login === email ? null : login };
}
