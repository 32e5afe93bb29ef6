/**
 * Routes with which signed-in users change their login: password, email, two-factor sign-in, sessions, deleting the
 * account.
 */
import { randomBytes } from "node:crypto";
import { z } from "zod";
import type {
  AccountDeletedReply,
  EmailChangeReply,
  MfaSetupReply,
  ProofReply,
  RecoveryCodesReply,
  SessionsReply,
} from "../../../domain/api/identity.ts";
import type { App } from "../area.ts";
import { readBody, text } from "../http/read.ts";
import { noMailServerMessage } from "../mail/mail.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { closeAccount } from "./accounts.ts";
import { authenticatorUri, hashRecoveryCode, makeRecoveryCode, toBase32 } from "./codes.ts";
import { endTwoFactor, type Identity, identityById } from "./directory.ts";
import { deleteLinks } from "./links.ts";
import { startEmailChange } from "./login-emails.ts";
import { hashPassword, newPassword } from "./passwords.ts";
import {
  assertPasswordUnchanged,
  checkCode,
  checkPassword,
  makeProof,
  proveUser,
} from "./proof.ts";
import { endSession, endSessions, sessionsOf } from "./sessions.ts";
import { emailAddress } from "./sign-in.ts";
import { limitTries } from "./tries.ts";

const RECOVERY_CODES = 10;

const password = text(1_000);
const code = text(100);

export function serveSecurity(app: App, service: Service): void {
  const { directory, secrets, now } = service;

  app.post("/me/password", async (c) => {
    const body = await readBody(
      c,
      z.object({ current_password: password, new_password: newPassword }),
    );
    const { id, userId } = c.var.session;
    const identity = identityById(directory, userId);
    await limitTries(service, `prove:${userId}`, () =>
      checkPassword(identity, body.current_password),
    );
    const hash = await hashPassword(body.new_password);
    await endSessions(service, userId, {
      except: id,
      change() {
        assertPasswordUnchanged(service, identity);
        directory.run("UPDATE identities SET password_hash = ? WHERE id = ?", hash, userId);
        deleteLinks(service, userId);
      },
    });
    return c.json({ ok: true });
  });

  app.post("/me/proof", async (c) => {
    const body = await readBody(c, z.object({ password, code: code.optional() }));
    await proveUser(service, c.var.session.userId, body);
    return c.json({ proof: await makeProof(service, c.var.session) } satisfies ProofReply);
  });

  app.post("/me/email-change", async (c) => {
    const body = await readBody(
      c,
      z.object({ new_email: emailAddress, password, code: code.optional() }),
    );
    const identity = await proveUser(service, c.var.session.userId, body);
    const pending_email = await startEmailChange(service, identity, body.new_email);
    const message = pending_email ? noMailServerMessage(service) : undefined;
    return c.json({ pending_email, message } satisfies EmailChangeReply);
  });

  app.post("/me/delete-account", async (c) => {
    const body = await readBody(
      c,
      z.object({ password, code: code.optional(), confirm: z.literal("DELETE") }),
    );
    await proveUser(service, c.var.session.userId, body);
    const left = await closeAccount(service, c.var.session.userId);
    return c.json({ ok: true, left } satisfies AccountDeletedReply);
  });

  app.post("/me/mfa/setup", async (c) => {
    const body = await readBody(c, z.object({ password }));
    const { userId } = c.var.session;
    const identity = await proveUser(service, userId, body);
    requireTwoFactor(service, userId, false);
    const secret = randomBytes(20);
    directory.run(
      "UPDATE identities SET mfa_secret = ?, mfa_last_step = 0 WHERE id = ?",
      secrets.seal(secret.toString("hex"), userId),
      userId,
    );
    const text = toBase32(secret);
    const otpauth_uri = authenticatorUri(text, identity.email);
    return c.json({ secret: text, otpauth_uri } satisfies MfaSetupReply);
  });

  app.post("/me/mfa/verify", async (c) => {
    const body = await readBody(c, z.object({ code }));
    const { userId } = c.var.session;
    const identity = requireTwoFactor(service, userId, false);
    await limitTries(service, `prove:${userId}`, () => checkCode(service, identity, body.code));
    const { codes: recovery_codes, store } = await makeRecoveryCodes(service, userId);
    directory.transaction(() => {
      directory.run(
        "UPDATE identities SET mfa_enabled_at = ? WHERE id = ?",
        now().toISOString(),
        userId,
      );
      store();
    });
    return c.json({ recovery_codes } satisfies RecoveryCodesReply);
  });

  app.post("/me/mfa/regenerate-recovery", async (c) => {
    const body = await readBody(c, z.object({ code }));
    const { userId } = c.var.session;
    const identity = requireTwoFactor(service, userId, true);
    await limitTries(service, `prove:${userId}`, () => checkCode(service, identity, body.code));
    const { codes: recovery_codes, store } = await makeRecoveryCodes(service, userId);
    directory.transaction(store);
    return c.json({ recovery_codes } satisfies RecoveryCodesReply);
  });

  app.post("/me/mfa/disable", async (c) => {
    const body = await readBody(
      c,
      z.object({ password: password.optional(), code: code.optional() }),
    );
    const { userId } = c.var.session;
    await limitTries(service, `prove:${userId}`, async () => {
      const identity = identityById(directory, userId);
      if (body.code) await checkCode(service, identity, body.code);
      else await checkPassword(identity, body.password ?? "");
    });
    endTwoFactor(directory, userId);
    return c.json({ ok: true });
  });

  app.get("/me/sessions", (c) =>
    c.json({ sessions: sessionsOf(service, c.var.session) } satisfies SessionsReply),
  );

  app.post("/me/sessions/sign-out-others", async (c) => {
    const { id, userId } = c.var.session;
    return c.json({ signed_out: await endSessions(service, userId, { except: id }) });
  });

  app.delete("/me/sessions/:id", (c) => {
    endSession(service, { id: c.req.param("id"), userId: c.var.session.userId });
    return c.json({ ok: true });
  });

  app.post("/logout", (c) => {
    endSession(service, c.var.session);
    return c.json({ ok: true });
  });
}

function requireTwoFactor({ directory }: Service, userId: string, on: boolean): Identity {
  const identity = identityById(directory, userId);
  if (Boolean(identity.mfa_enabled_at) === on) return identity;
  throw refuse("CONFLICT", `Two-factor sign-in is ${on ? "off" : "on already"}.`);
}

/** Makes recovery codes, which are shown only once. `store` saves their hashes and deletes the former codes. */
async function makeRecoveryCodes({ directory }: Service, userId: string) {
  const codes = Array.from({ length: RECOVERY_CODES }, makeRecoveryCode);
  const hashes = await Promise.all(codes.map((code) => hashRecoveryCode(userId, code)));
  const store = () => {
    directory.run("DELETE FROM recovery_codes WHERE user_id = ?", userId);
    for (const hash of hashes) {
      directory.run("INSERT OR IGNORE INTO recovery_codes VALUES (?, ?)", userId, hash);
    }
  };
  return { codes, store };
}
