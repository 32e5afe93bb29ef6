/**
 * `/unsubscribe/<token>`: mail programs send a POST for their reader. Readers whose mail program doesn't do that find a
 * button on the page.
 */
import type { Hono } from "hono";
import { html } from "hono/html";
import { shopOf } from "../../billing/shop.ts";
import { messageCard, showGuestPage } from "../../core/guests/frame.ts";
import type { Shop } from "../../core/guests/shop.ts";
import type { Service } from "../../core/service.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { isSuppressed } from "../../sending/do-not-contact.ts";
import { readUnsubscribeLink } from "./links.ts";
import { unsubscribeAddress } from "./unsubscribe.ts";

const PATH = "/unsubscribe/:token";

export function serveUnsubscribing(app: Hono, service: Service): void {
  app.get(PATH, (c) => {
    const found = readUnsubscribeLink(service, c.req.param("token"));
    if (!found) return unknown();
    const { account, unsubscriber } = found;
    const shop = shopOf(service, account);
    if (!unsubscriber) return unmatched(shop);
    const { address } = unsubscriber;
    // Only the POST unsubscribes, because security programs open links to check them.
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
    const found = readUnsubscribeLink(service, c.req.param("token"));
    if (!found) return unknown();
    const { account, unsubscriber } = found;
    const shop = shopOf(service, account);
    if (!unsubscriber) return unmatched(shop);
    await writeWhenFree(account, (tx) => unsubscribeAddress(tx, unsubscriber));
    return showGuestPage({
      title: "Unsubscribed",
      shop,
      body: done(shop.name, unsubscriber.address),
    });
  });
}

const done = (shop: string, address: string) =>
  messageCard(
    "You are unsubscribed",
    `${shop} sends no more newsletters and offers to ${address}.`,
  );

/** Shown for links from a test message, or from older emails whose recipient was deleted. */
const unmatched = (shop: Shop) =>
  showGuestPage({
    title: "Unsubscribe",
    shop,
    status: 404,
    body: messageCard(
      "This link names nobody any more",
      `Reply to the mail instead, and ${shop.name} can take you off the list.`,
    ),
  });

const unknown = () =>
  showGuestPage({
    title: "Nothing to unsubscribe from",
    status: 404,
    body: messageCard(
      "Nothing to unsubscribe from",
      "Check the link, or open it in the mail again.",
    ),
  });
