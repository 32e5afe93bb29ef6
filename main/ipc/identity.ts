/** All operations except `waysIn` return errors instead of rejecting. */
import { auth, type GoogleSignInResult } from "../../bridge/contract/identity.ts";
import type { Shell } from "../../shell/shell.ts";
import * as authService from "../account/auth-service.ts";
import {
  continueGoogleSignIn,
  googleReopenBrowser,
  googleSignIn,
} from "../account/google-sign-in.ts";
import { ownServiceFolder } from "../account/service-process.ts";
import { workerApi } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";
import { failureResult, resultOf } from "./result.ts";

export function registerIdentityHandlers(
  endpoint: Endpoint,
  shell: Pick<Shell, "openExternal">,
): void {
  const open = (url: string) => shell.openExternal(url);
  let googleSignInController: AbortController | undefined;

  /** Call it after another sign-in, because a Google sign-in that finishes later would replace the user's account. */
  function stopGoogleSignIn(): void {
    googleSignInController?.abort();
    googleSignInController = undefined;
  }

  async function signInWithGoogle(agreed?: string): Promise<GoogleSignInResult> {
    stopGoogleSignIn();
    const controller = new AbortController();
    googleSignInController = controller;
    try {
      const { signal } = controller;
      const result = await (agreed
        ? continueGoogleSignIn(agreed, signal)
        : googleSignIn(signal, { open }));
      if ("user" in result) return { ok: true, user: result.user, created: result.created };
      return "whose" in result
        ? { ok: false, code: "GOOGLE_WHOSE", message: "Is this you?", email: result.whose }
        : { ok: false, code: "GOOGLE_PENDING", message: result.pendingMessage };
    } catch (error) {
      const { email = null } = error as { email?: string };
      return { ...failureResult(error, "Google sign-in failed"), email };
    } finally {
      if (googleSignInController === controller) googleSignInController = undefined;
    }
  }

  serve(
    endpoint,
    auth,
    {
      waysIn: authService.waysIn,
      async getActiveSession() {
        try {
          const session = await authService.getActiveSession();
          return session && { user: session.user, ownComputer: ownServiceFolder() !== undefined };
        } catch (error) {
          console.error("[auth:getActiveSession]", error);
          return null;
        }
      },
      signUp: (email, password, displayName) =>
        resultOf("Signup failed", async () => {
          const { user, token, ...mail } = await authService.signUp(email, password, displayName);
          if (token) stopGoogleSignIn();
          return token
            ? { user, signedIn: true, message: null }
            : { user, signedIn: false, ...mail };
        }),
      signIn: (email, password, second) =>
        resultOf("Signin failed", async () => {
          const { user } = await authService.signIn(email, password, second);
          stopGoogleSignIn();
          return { user };
        }),
      signOut() {
        authService.signOut();
        return { ok: true };
      },
      googleSignIn: signInWithGoogle,
      googleCancel() {
        stopGoogleSignIn();
        return { ok: true };
      },
      async googleReopen() {
        return { ok: await googleReopenBrowser(open).catch(() => false) };
      },

      setPasswordHere: (email, password) =>
        resultOf("The password could not be set.", async () => {
          await authService.setPasswordHere(email, password);
        }),
      changePassword: (_userId, currentPassword, newPassword) =>
        resultOf("Change failed", () => authService.changePassword(currentPassword, newPassword)),
      async sessionSignOut(id) {
        if (!id) return { ok: false, code: "BAD_REQUEST", message: "Which sign-in?" };
        return resultOf("Could not sign it out", async () => {
          await workerApi(`/me/sessions/${encodeURIComponent(id)}`, { method: "DELETE" });
        });
      },
      async mfaStatus() {
        try {
          const { user } = await workerApi<{ user?: { mfa_enabled_at?: string | null } }>("/me");
          return { enabled: user ? Boolean(user.mfa_enabled_at) : null };
        } catch {
          return { enabled: null };
        }
      },
      mfaSetup: (_userId, _email, password) =>
        resultOf("MFA setup failed", () => authService.mfaSetup(password ?? "")),
      mfaVerify: (_userId, code) =>
        resultOf("MFA verify failed", () => authService.mfaVerify(code)),
      mfaDisable: (_userId, body) =>
        resultOf("MFA disable failed", () => authService.mfaDisable(body)),
      mfaRegenerateRecovery: (_userId, code) =>
        resultOf("Regenerate failed", async () => ({
          recovery_codes: await authService.mfaRegenerateRecovery(code),
        })),
    },
    { logFailures: false },
  );
}
