/** The page where the user enters the key of their Stripe account, so that no other program sees the key. */
import { randomBytes } from "node:crypto";
import type { Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { siteAddress } from "../../core/guests/shop.ts";
import { pageRoute } from "../../core/http/page.ts";
import { readForm, text } from "../../core/http/read.ts";
import { countTry } from "../../core/identity/tries.ts";
import { askToConfirm } from "../../core/providers/confirm-connection.ts";
import { GO_BACK_PAGE } from "../../core/providers/connecting.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { connectStripe } from "./checkouts.ts";
import { ownerOf } from "./connection.ts";

const PATH = "/stripe/connect/:token";
const LINK_VALID_MS = 30 * 60_000;
const MAX_TRIES = 20;
/** How many links an account can start in 15 minutes. */
const MAX_LINKS = 50;

/** Links that were started in Halvery, by token. They are kept in memory, so after a restart the user starts again. */
const openLinks = new WeakMap<Service, Map<string, { account: string; until: number }>>();

export function startConnecting(service: Service, account: Account): string {
  countTry(service, `connect:${account.id}`, MAX_LINKS);
  const now = service.now().getTime();
  const token = randomBytes(24).toString("base64url");
  const validLinks = [...(openLinks.get(service) ?? [])].filter(([, { until }]) => until > now);
  openLinks.set(
    service,
    new Map([...validLinks, [token, { account: account.id, until: now + LINK_VALID_MS }]]),
  );
  return `${siteAddress(service)}/stripe/connect/${token}`;
}

export function serveConnectPage(app: Hono, service: Service): void {
  const accountFor = (token: string): Account => {
    const found = openLinks.get(service)?.get(token);
    if (found && found.until > service.now().getTime()) return service.account(found.account);
    throw refuse("LINK_EXPIRED", "This took too long. Start again in Halvery.");
  };

  app.get(
    PATH,
    pageRoute(async (c) => {
      accountFor(c.req.param("token") ?? "");
      return form();
    }),
  );

  app.post(
    PATH,
    pageRoute(async (c) => {
      const token = c.req.param("token") ?? "";
      const account = accountFor(token);
      countTry(service, `stripe:${account.id}`, MAX_TRIES);
      const { key } = await readForm(c, z.object({ key: text(300).trim() }));
      try {
        const whose = await ownerOf(service, key);
        const accept = () => connectStripe(service, account, key);
        askToConfirm(service, { account: account.id, what: "Connect Stripe", whose, accept });
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        return form(error.message);
      }
      openLinks.get(service)?.delete(token);
      return GO_BACK_PAGE;
    }),
  );
}

const form = (problem?: string) => ({
  title: "Connect Stripe",
  status: problem ? 400 : 200,
  body: html`
    ${problem && html`<p role="alert"><strong>${problem}</strong></p>`}
    <p>Your customers pay by card, straight into your own Stripe account. Copy its secret key from the
      <a href="https://dashboard.stripe.com/apikeys" target="_blank" rel="noreferrer">API keys page of Stripe</a>.</p>
    <p>A restricted key does, too, with write access to Checkout Sessions, Refunds and Webhook Endpoints, and read access to Events and your account.</p>
    <form method="post">
      <label>Secret key <input name="key" type="password" autocomplete="off" required autofocus placeholder="sk_live_…"></label>
      <button>Connect</button>
    </form>`,
});
