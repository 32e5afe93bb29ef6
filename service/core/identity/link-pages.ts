/**
 * Serves the pages behind the links in our emails. Opening a page changes nothing, because mail programs open links
 * by themselves. The user has to press a button.
 */
import type { Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { pageRoute } from "../http/page.ts";
import { readForm, text } from "../http/read.ts";
import type { Refusal } from "../refusal.ts";
import type { Service } from "../service.ts";
import { identityById } from "./directory.ts";
import { deleteLinks, type Link, type LinkPurpose, openLink } from "./links.ts";
import { changeEmail } from "./login-emails.ts";
import { hashPassword, newPassword } from "./passwords.ts";
import { checkPassword } from "./proof.ts";
import { endSessions } from "./sessions.ts";
import { isOpenToAll } from "./sign-up-rules.ts";
import { limitTries, resetTries, uncountTry } from "./tries.ts";

interface LinkPage {
  title: string;
  text: (email: string) => string;
  button: string;
  asksOwnPassword?: true;
  act: (service: Service, link: Link, password: string) => void | Promise<void>;
  done: string;
}

const PAGES: Record<LinkPurpose, LinkPage> = {
  "confirm-email": {
    title: "Confirm your email",
    text: (email) =>
      `Is ${email} your address? Then choose the password that you will sign in with.`,
    button: "Yes, confirm it",
    // The password from the sign-up no longer works, because somebody else may have signed up with this address.
    act: setPassword,
    done: "Your address is confirmed. Go back to Halvery and sign in with this password.",
  },
  "change-email": {
    title: "Change your login email",
    text: (email) => `From now on you sign in with ${email}.`,
    button: "Use this address",
    // If the address was mistyped, a stranger has received this email.
    asksOwnPassword: true,
    act: (service, link) =>
      changeEmail(service, identityById(service.directory, link.user_id), link.email),
    done: "Done. Sign in with your new address from now on.",
  },
  "reset-password": {
    title: "Set a new password",
    text: (email) =>
      `For ${email}. You will be signed out everywhere, and assistants have to be connected again.`,
    button: "Save password",
    act: setPassword,
    done: "Your password is changed. Go back to Halvery and sign in.",
  },
};

export function serveLinkPages(app: Hono, service: Service): void {
  for (const [purpose, page] of Object.entries(PAGES) as [LinkPurpose, LinkPage][]) {
    app.get(
      `/account/${purpose}`,
      pageRoute(async (c) => {
        const token = c.req.query("token") ?? "";
        const { email } = openLink(service, purpose, token);
        return {
          title: page.title,
          body: html`<p>${page.text(email)}</p>
            <form method="post">
              <input type="hidden" name="token" value="${token}">
              ${page.asksOwnPassword ? OWN_PASSWORD : newPasswordField(email)}
              <button>${page.button}</button>
            </form>`,
        };
      }),
    );

    app.post(
      `/account/${purpose}`,
      pageRoute(async (c) => {
        const password = page.asksOwnPassword ? text(1_000) : newPassword;
        const form = await readForm(c, z.object({ token: text(100), password }));
        const link = openLink(service, purpose, form.token);
        if (page.asksOwnPassword) {
          await checkOwnerPassword(service, link, form.password);
          // Check again, because two clicks at the same time would both get here.
          openLink(service, purpose, form.token);
        }
        deleteLinks(service, link.user_id);
        await page.act(service, link, form.password);
        return { title: page.title, body: page.done };
      }),
    );
  }
}

/** Checks the account's password. After too many wrong ones the link stops working, but the owner can still sign in. */
async function checkOwnerPassword(
  service: Service,
  { user_id }: Link,
  password: string,
): Promise<void> {
  try {
    await limitTries(service, `link:${user_id}`, () =>
      checkPassword(identityById(service.directory, user_id), password),
    );
  } catch (error) {
    if ((error as Refusal).code === "RATE_LIMITED") deleteLinks(service, user_id, "change-email");
    throw error;
  }
}

/** Sets a new password. This also confirms the address, because the user has read an email that was sent there. */
export async function setPassword(service: Service, link: Link, password: string): Promise<void> {
  const { signed_up_from } = identityById(service.directory, link.user_id);
  const hash = await hashPassword(password);
  const change = () =>
    service.directory.run(
      `UPDATE identities SET password_hash = ?, email_verified_at = coalesce(email_verified_at, ?), signed_up_from = NULL
       WHERE id = ? AND email = ?`,
      hash,
      service.now().toISOString(),
      link.user_id,
      link.email,
    );
  await endSessions(service, link.user_id, { change });
  // A whole office may sign up in one morning, so a confirmed account no longer counts against the caller's limit. If
  // anybody may sign up, it still counts, because strangers confirm their accounts, too.
  if (signed_up_from !== null && !isOpenToAll(service)) {
    uncountTry(service, `signup:${signed_up_from}`);
  }
  // Users often come here after too many wrong passwords. Let them sign in at once.
  resetTries(service, `login:${link.email}`);
}

/** Contains the email address, so that password managers save the password for the right account. */
const newPasswordField = (email: string) => html`
  <input hidden name="email" value="${email}" autocomplete="username">
  <label>New password (8+ characters)
    <input type="password" name="password" minlength="8" autocomplete="new-password" required autofocus>
  </label>`;

const OWN_PASSWORD = html`
  <label>Password of your account
    <input type="password" name="password" autocomplete="current-password" required autofocus>
  </label>`;
