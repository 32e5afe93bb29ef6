/** `/unsubscribe/<token>`: mail programs post to it for their reader, who else finds a button there. */
import type { Hono } from "hono";
import { html } from "hono/html";
import { shopOf } from "../../billing/shop.ts";
import { message, showGuestPage } from "../../ground/guests/frame.ts";
import type { Shop } from "../../ground/guests/shop.ts";
import type { Service } from "../../ground/service.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { isSuppressed } from "../../sending/unwanted.ts";
import { leave } from "./leaving.ts";
import { openWayOut } from "./links.ts";

const PATH = "/unsubscribe/:token";

export function serveUnsubscribing(app: Hono, service: Service): void {
  app.get(PATH, (c) => {
    const found = openWayOut(service, c.req.param("token"));
    if (!found) return unknown();
    const { account, leaver } = found;
    const shop = shopOf(service, account);
    if (!leaver) return unmatched(shop);
    const { address } = leaver;
    // Programs that look at links for safety only read them.
    const body = isSuppressed(account, address)
      ? done(shop.name, address)
      : html`<main class="card small told">
          <h1>Unsubscribe?</h1>
          <p>${shop.name} will send no more newsletters and offers to ${address}.</p>
          <form method="post" class="actions"><button class="main">Unsubscribe</button></form>
        </main>`;
    return showGuestPage({ title: "Unsubscribe", shop, body });
  });

  app.post(PATH, async (c) => {
    const found = openWayOut(service, c.req.param("token"));
    if (!found) return unknown();
    const { account, leaver } = found;
    const shop = shopOf(service, account);
    if (!leaver) return unmatched(shop);
    await writeUnlocked(account, (tx) => leave(tx, leaver));
    return showGuestPage({ title: "Unsubscribed", shop, body: done(shop.name, leaver.address) });
  });
}

const done = (shop: string, address: string) =>
  message("You are unsubscribed", `${shop} sends no more newsletters and offers to ${address}.`);

/** From a test, or from an older letter whose recipient is gone. */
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
