/** The way in and out: sign-up, sign-in, and the two mails that somebody without a session may ask for. */
import type { Hono } from "hono";
import { z } from "zod";
import type { MailReply, SignInReply, SignUpReply } from "../../domain/api/identity.ts";
import { readBody, text } from "../http/read.ts";
import { senderAddress, withoutMailServer } from "../mail/mail.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { userOf } from "../settings/profile.ts";
import { createAccount } from "./accounts.ts";
import { identityByEmail } from "./directory.ts";
import { sendConfirmation, sendPasswordReset } from "./mails.ts";
import { hashPassword, isPassword, newPassword } from "./passwords.ts";
import { checkSecondFactor } from "./proof.ts";
import { startSession } from "./sessions.ts";
import { limitTries } from "./tries.ts";

export const emailAddress = text(254)
  .trim()
  .toLowerCase()
  .regex(/^[^\s@]+@[^\s@]+\.[^\s@]+$/, "is not an email address")
  // By these signs a mail server would read another address in it, or several.
  .regex(/^[^,;:<>()"]+$/, "is not an email address");

const code = text(100).optional();
const signUp = z.object({
  email: emailAddress,
  password: newPassword,
  display_name: text(200).trim().nullish(),
});
const signIn = z.object({
  email: emailAddress,
  password: text(1_000),
  mfa_code: code,
  recovery_code: code,
});

export function serveSignIn(app: Hono, service: Service): void {
  app.post("/signup", async (c) => {
    const { email, password, display_name } = await readBody(c, signUp);
    const user = createAccount(service, {
      email,
      passwordHash: await hashPassword(password),
      confirmed: service.ownComputer,
      display_name,
    });
    if (service.ownComputer) {
      const token = await startSession(service, user.id, c.req.header("user-agent"));
      return c.json({ ok: true, user, token } satisfies SignUpReply);
    }
    // The account is there either way; signing in offers to send the mail again.
    const isSent = await sendConfirmation(service, user).then(
      () => true,
      () => false,
    );
    const message = isSent
      ? withoutMailServer(service)
      : "Your account is ready, but the mail to confirm your address could not be sent. Sign in to have it sent again.";
    const sender = message ? undefined : senderAddress(service);
    return c.json({ ok: true, user, message, sender } satisfies SignUpReply);
  });

  app.post("/login", async (c) => {
    const { email, password, mfa_code, recovery_code } = await readBody(c, signIn);
    const identity = await limitTries(service, `login:${email}`, async () => {
      const known = identityByEmail(service.directory, email);
      if (!known?.password_hash || !(await isPassword(password, known.password_hash))) {
        throw refuse("INVALID_CREDENTIALS", "Invalid email or password.");
      }
      await checkSecondFactor(service, known, mfa_code ?? recovery_code);
      return known;
    });
    if (!identity.email_verified_at) {
      throw refuse("EMAIL_NOT_VERIFIED", "Confirm your email address before you sign in.");
    }
    const token = await startSession(service, identity.id, c.req.header("user-agent"));
    return c.json({ token, user: userOf(service, identity.id) } satisfies SignInReply);
  });

  app.post("/resend-verification", async (c) => {
    const { email } = await readBody(c, z.object({ email: emailAddress }));
    const identity = identityByEmail(service.directory, email);
    if (identity && !identity.email_verified_at) await sendConfirmation(service, identity);
    return c.json({ ok: true, message: withoutMailServer(service) } satisfies MailReply);
  });

  app.post("/password/reset-request", async (c) => {
    const { email } = await readBody(c, z.object({ email: emailAddress }));
    // After the answer: neither that nor its time may tell whether there is such an account.
    setImmediate(() => sendPasswordReset(service, email).catch(() => {}));
    return c.json({ ok: true, message: withoutMailServer(service) } satisfies MailReply);
  });
}
