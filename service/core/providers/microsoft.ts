/**
 * Sign-in with Microsoft for mailboxes and calendars. `MICROSOFT_CLIENT_ID` turns it on. Set
 * `MICROSOFT_CLIENT_SECRET` if the registration has one. `MICROSOFT_LOGIN_URL` sets another address.
 */
import { type OAuthProvider, oauthProvider } from "./oauth.ts";

export function microsoft(env: Record<string, string | undefined>): OAuthProvider | null {
  const { MICROSOFT_CLIENT_ID: clientId, MICROSOFT_CLIENT_SECRET: clientSecret } = env;
  const base = env.MICROSOFT_LOGIN_URL ?? "https://login.microsoftonline.com/common/oauth2/v2.0";
  if (!clientId) return null;
  return oauthProvider({
    name: "Microsoft",
    clientId,
    clientSecret,
    pageAddress: `${base}/authorize`,
    tokenAddress: `${base}/token`,
    identity: ["openid", "email", "profile", "offline_access"],
    page: { response_mode: "query", prompt: "select_account" },
    codes: { failed: "MICROSOFT_FAILED", signedOut: "MICROSOFT_SIGNED_OUT" },
  });
}
