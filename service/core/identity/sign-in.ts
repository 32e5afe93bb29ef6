/** Routes for people without a session: sign-up, sign-in, and the two emails that they can request. */
import type { Context, Hono } from "hono";
import { z } from "zod";
import type { SignInOptions, SignInReply, SignUpReply } from "../../../domain/api/identity.ts";
import { callerOf } from "../http/caller.ts";
import { readBody, SMALL_BODY, text } from "../http/read.ts";
import { mailReply, noMailServerMessage, senderAddress } from "../mail/mail.ts";
import { googleSignIn } from "../providers/google.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { userOf } from "../settings/profile.ts";
import { createAccount, signUpAgain } from "./accounts.ts";
import { type Identity, identityByEmail } from "./directory.ts";
import { type KnownComputer, makeComputerToken, readComputer } from "./known-computers.ts";
import { setPassword } from "./link-pages.ts";
import { sendConfirmation, sendPasswordReset } from "./login-emails.ts";
import { hashPassword, isPassword, NOBODYS_PASSWORD, newPassword } from "./passwords.ts";
import { checkSecondFactor, type Proof, wrongLogin } from "./proof.ts";
import { startSession } from "./sessions.ts";
import { isProgram } from "./sign-up-rules.ts";
import { countTry, limitTries, slowDown, uncountTry } from "./tries.ts";

export const emailAddress = text(254)
  .trim()
  .toLowerCase()
  .regex(/^[^\s@]+@[^\s@]+\.[^\s@]+$/, "is not an email address")
  // With these characters, a mail server would read a different address, or several.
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
  computer: text(4_000).optional(),
});

const MAX_MAILS_PER_CALLER = 30;
/** Wrong passwords of one caller, for all accounts together. */
const MAX_GUESSES_PER_CALLER = 50;

export function serveSignIn(app: Hono, service: Service): void {
  app.get("/ways-in", (c) =>
    c.json({
      google: googleSignIn(service.env) !== null,
      email: isProgram(service, c) ? lastEmail(service) : undefined,
      isNew: service.ownComputer && !service.directory.get("SELECT 1 FROM identities LIMIT 1"),
    } satisfies SignInOptions),
  );

  app.post("/signup", async (c) => {
    const { email, password, display_name } = await readBody(c, signUp, SMALL_BODY);
    const signed_up_from = service.ownComputer ? undefined : callerOf(c);
    if (signed_up_from !== undefined) await slowDown(service, `signup:${signed_up_from}`);
    const passwordHash = await hashPassword(password, "stranger");
    const details = { passwordHash, signed_up_from, display_name: display_name || undefined };
    const existing = identityByEmail(service.directory, email);
    const user =
      existing && !existing.email_verified_at
        ? signUpAgain(service, c, existing, details)
        : createAccount(service, c, { ...details, email, confirmed: service.ownComputer });
    if (service.ownComputer) {
      const identity = { id: user.id, password_hash: passwordHash };
      const token = await startSession(service, identity, c.req.header("user-agent"));
      return c.json({ ok: true, user, token } satisfies SignUpReply);
    }
    // The account exists even if the email can't be sent. The sign-in page offers to send it again.
    const isSent = await sendConfirmation(service, user).then(
      () => true,
      () => false,
    );
    const message = isSent
      ? noMailServerMessage(service)
      : "Your account is ready, but the mail to confirm your address could not be sent. Sign in to have it sent again.";
    const sender = message ? undefined : senderAddress(service);
    return c.json({ ok: true, user, message, sender } satisfies SignUpReply);
  });

  app.post("/login", async (c) => {
    const { email, password, mfa_code, recovery_code, ...shown } = await readBody(
      c,
      signIn,
      SMALL_BODY,
    );
    const computer = await readComputer(service, shown.computer);
    const login = { email, password, code: mfa_code ?? recovery_code };
    const known = identityByEmail(service.directory, email);
    if (isProgram(service, c)) {
      if (!known) throw refuse("INVALID_CREDENTIALS", notOnThisComputer(email));
      // Other programs on this computer may send wrong passwords, and the owner must still be able to sign in.
      computer.users.push(known.id);
    }
    const identity = await checkLogin(service, login, callerOf(c), computer);
    const token = await startSession(service, identity, c.req.header("user-agent"));
    return c.json({
      token,
      user: userOf(service, identity.id),
      computer: await makeComputerToken(service, computer, identity.id),
    } satisfies SignInReply);
  });

  app.post("/resend-verification", async (c) => {
    const { email } = await readBody(c, z.object({ email: emailAddress }), SMALL_BODY);
    countMail(service, c);
    const identity = identityByEmail(service.directory, email);
    if (identity && !identity.email_verified_at) await sendConfirmation(service, identity);
    return c.json(mailReply(service));
  });

  app.post("/password/reset-request", async (c) => {
    const { email } = await readBody(c, z.object({ email: emailAddress }), SMALL_BODY);
    countMail(service, c);
    const reply = mailReply(service);
    // Send the email after the reply, so that neither the reply nor its time shows whether the account exists.
    if (!reply.isHere) setImmediate(() => sendPasswordReset(service, email).catch(() => {}));
    return c.json(reply);
  });

  // Sets a new password in Halvery's own window. Without a mail server, the link would be in a file that everybody at
  // this computer can read.
  app.post("/password/here", async (c) => {
    const { email, password } = await readBody(
      c,
      z.object({ email: emailAddress, password: newPassword }),
      SMALL_BODY,
    );
    if (!isProgram(service, c)) throw refuse("FORBIDDEN", "This is for Halvery's own window.");
    const identity = identityByEmail(service.directory, email);
    if (!identity) throw refuse("NOT_FOUND", `Nobody has signed up with ${email} here.`);
    await setPassword(service, { user_id: identity.id, email }, password);
    return c.json({ ok: true });
  });
}

/** People look for their old records on a new computer. */
const notOnThisComputer = (email: string) =>
  `Nobody has signed up with ${email} on this computer. If your records are on another one, create an account here, then bring them over under Settings → Backup & export.`;

/** Doesn't count requests of our own program, so that other programs on the computer can't block it. */
function countMail(service: Service, c: Context): void {
  if (!isProgram(service, c)) countTry(service, `mails:${callerOf(c)}`, MAX_MAILS_PER_CALLER);
}

const lastEmail = ({ directory }: Service): string | undefined =>
  directory.get<Identity>("SELECT email FROM identities ORDER BY last_login_at DESC LIMIT 1")
    ?.email;

interface Login extends Proof {
  email: string;
  password: string;
}

/**
 * Checks email, password and code, and returns the account. If there is no such account, the error and the time it
 * takes are the same.
 */
export async function checkLogin(
  service: Service,
  { email, password, code }: Login,
  caller: string,
  computer?: Pick<KnownComputer, "id" | "users">,
): Promise<Identity> {
  const known = identityByEmail(service.directory, email);
  const isKnownHere = known && computer?.users.includes(known.id);
  const check = async () => {
    const stored = known?.password_hash ?? NOBODYS_PASSWORD;
    const isRight = await isPassword(password, stored, isKnownHere ? "known" : "stranger");
    if (!known?.password_hash || !isRight) throw wrongLogin();
    await checkSecondFactor(service, known, code);
    return known;
  };
  const identity = isKnownHere
    ? await limitTries(service, `login:${email}:${computer?.id}`, check)
    : await limitGuesses(service, caller, email, check);
  if (!identity.email_verified_at) {
    throw refuse("EMAIL_NOT_VERIFIED", "Confirm your email address before you sign in.");
  }
  return identity;
}

async function limitGuesses<T>(
  service: Service,
  caller: string,
  email: string,
  check: () => Promise<T>,
): Promise<T> {
  const guesses = `guesses:${caller}`;
  if (!service.ownComputer) countTry(service, guesses, MAX_GUESSES_PER_CALLER);
  const result = await limitTries(service, `login:${email}`, check);
  uncountTry(service, guesses);
  return result;
}
