/** `/unsubscribe/<token>`: mail programs post to it for their reader, who else finds a button there. */
import type { Hono } from "hono";
import { html } from "hono/html";
import { shopOf } from "../../billing/shop.ts";
import { message, showGuestPage } from "../../ground/guests/frame.ts";
import { openPrivateToken } from "../../ground/guests/private-links.ts";
import type { Shop } from "../../ground/guests/shop.ts";
import type { Service } from "../../ground/service.ts";
import { unlocked } from "../../ground/store/unlocked.ts";
import { addressOf, hasLeft, leave } from "./leaving.ts";

const PATH = "/unsubscribe/:token";

export function serveUnsubscribing(app: Hono, service: Service): void {
  app.get(PATH, (c) => {
    const found = openPrivateToken(service, "unsubscribe", c.req.param("token"));
    if (!found) return unknown();
    const { account, id } = found;
    const shop = shopOf(service, account);
    const address = addressOf(account, id);
    if (!address) return unmatched(shop);
    // Programs that look at links for safety only read them.
    const body = hasLeft(account, id)
      ? done(shop.name, address)
      : html`<main class="card small told">
          <h1>Unsubscribe?</h1>
          <p>${shop.name} will send no more newsletters and offers to ${address}.</p>
          <form method="post" class="actions"><button class="main">Unsubscribe</button></form>
        </main>`;
    return showGuestPage({ title: "Unsubscribe", shop, body });
  });

  app.post(PATH, async (c) => {
    const found = openPrivateToken(service, "unsubscribe", c.req.param("token"));
    if (!found) return unknown();
    const { account, id } = found;
    const shop = shopOf(service, account);
    if (!addressOf(account, id)) return unmatched(shop);
    await unlocked(account);
    account.write((tx) => leave(tx, id));
    return showGuestPage({
      title: "Unsubscribed",
      shop,
      body: done(shop.name, addressOf(account, id)),
    });
  });
}

const done = (shop: string, address: string | null) =>
  message("You are unsubscribed", `${shop} sends no more newsletters and offers to ${address}.`);

/** From a test, or from before the shop emptied its account. */
const unmatched = (shop: Shop) =>
  showGuestPage({
    title: "Unsubscribe",
    shop,
    status: 404,
    body: message(
      "This link names nobody any more",
      `Reply to the mail instead, and ${shop.name} can take you off the list.`,
    ),
  });

const unknown = () =>
  showGuestPage({
    title: "Nothing to unsubscribe from",
    status: 404,
    body: message("Nothing to unsubscribe from", "Check the link, or open it in the mail again."),
  });
