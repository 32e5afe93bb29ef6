/**
 * Microsoft's sign-in for mailboxes and calendars: OAuth by authorization code with PKCE. `MICROSOFT_CLIENT_ID` turns it
 * on; `MICROSOFT_CLIENT_SECRET` goes with a registration that has one, `MICROSOFT_LOGIN_URL` names another address.
 *
 *   const url = microsoft.pageUrl({ scopes, state, verifier, redirectUri });   the user signs in there
 *   const tokens = await microsoft.redeem(login, code);                        and comes back with a code
 *   const later = await microsoft.refresh(tokens.refresh_token, scopes);       keep the new refresh token
 */
import { createHash } from "node:crypto";
import { decodeJwt } from "jose";
import { z } from "zod";
import { refuse } from "../refusal.ts";

export interface MicrosoftLogin {
  scopes: string[];
  /** Comes back beside the code. */
  state: string;
  /** Proves that who redeems the code began the sign-in. */
  verifier: string;
  redirectUri: string;
}

export interface MicrosoftTokens {
  access_token: string;
  refresh_token: string;
  /** Seconds that the access token is good for. */
  expires_in: number;
  /** Whose account it is, after a sign-in. */
  email: string | null;
  name: string | null;
}

export interface Microsoft {
  pageUrl(login: MicrosoftLogin): string;
  redeem(login: MicrosoftLogin, code: string): Promise<MicrosoftTokens>;
  refresh(refreshToken: string, scopes: string[]): Promise<MicrosoftTokens>;
}

const PATIENCE = 15_000;
const IDENTITY = ["openid", "email", "profile", "offline_access"];

const reply = z.object({
  access_token: z.string(),
  refresh_token: z.string().optional(),
  expires_in: z.coerce.number().default(3600),
  id_token: z.string().optional(),
});

export function microsoft(env: Record<string, string | undefined>): Microsoft | null {
  const { MICROSOFT_CLIENT_ID: id, MICROSOFT_CLIENT_SECRET: secret } = env;
  const base = env.MICROSOFT_LOGIN_URL ?? "https://login.microsoftonline.com/common/oauth2/v2.0";
  if (!id) return null;

  async function token(fields: Record<string, string>): Promise<MicrosoftTokens> {
    const body = new URLSearchParams({
      client_id: id as string,
      ...(secret && { client_secret: secret }),
      ...fields,
    });
    const response = await fetch(`${base}/token`, {
      method: "POST",
      body,
      signal: AbortSignal.timeout(PATIENCE),
    }).catch((error: Error) => {
      console.error("[microsoft]", error.message);
      throw refuse(
        "MICROSOFT_FAILED",
        "Microsoft could not be reached. Try again in a few minutes.",
      );
    });
    const answer = await response.json().catch(() => null);
    if (!response.ok) throw refusalFor(answer);
    const { id_token, refresh_token, ...tokens } = reply.parse(answer);
    return {
      ...tokens,
      refresh_token: refresh_token ?? fields.refresh_token ?? "",
      ...personOf(id_token),
    };
  }

  return {
    pageUrl({ scopes, state, verifier, redirectUri }) {
      const query = new URLSearchParams({
        client_id: id,
        response_type: "code",
        redirect_uri: redirectUri,
        response_mode: "query",
        scope: [...IDENTITY, ...scopes].join(" "),
        state,
        code_challenge: createHash("sha256").update(verifier).digest("base64url"),
        code_challenge_method: "S256",
        prompt: "select_account",
      });
      return `${base}/authorize?${query}`;
    },
    redeem: ({ scopes, verifier, redirectUri }, code) =>
      token({
        grant_type: "authorization_code",
        code,
        code_verifier: verifier,
        redirect_uri: redirectUri,
        scope: [...IDENTITY, ...scopes].join(" "),
      }),
    refresh: (refresh_token, scopes) =>
      token({ grant_type: "refresh_token", refresh_token, scope: scopes.join(" ") }),
  };
}

/** It comes straight from Microsoft over TLS, so its signature adds nothing. */
function personOf(idToken: string | undefined): Pick<MicrosoftTokens, "email" | "name"> {
  const claims = idToken ? decodeJwt(idToken) : {};
  const text = (value: unknown) => (typeof value === "string" && value ? value : null);
  return { email: text(claims.email) ?? text(claims.preferred_username), name: text(claims.name) };
}

function refusalFor(answer: unknown): Error {
  const { error, error_description = "" } = Object(answer) as Record<string, string | undefined>;
  console.error("[microsoft]", error, error_description.split("\n")[0]);
  return error === "invalid_grant"
    ? refuse(
        "MICROSOFT_SIGNED_OUT",
        "Microsoft has ended the sign-in. Sign in with Microsoft again.",
      )
    : refuse("MICROSOFT_FAILED", "Microsoft refused the sign-in. Try again in a few minutes.");
}
