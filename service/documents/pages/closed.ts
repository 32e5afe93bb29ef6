/** The signer's page while there is nothing to sign. It shows nothing of the document but the signed copy. */

import { html } from "hono/html";
import { DAY_MS } from "../../../domain/durations.ts";
import { shopOf } from "../../billing/shop.ts";
import { messageCard, showGuestPage } from "../../core/guests/frame.ts";
import type { Shop } from "../../core/guests/shop.ts";
import { contactLine } from "../../core/guests/shop-contact.ts";
import { publicAddress } from "../../core/http/public-address.ts";
import type { Service } from "../../core/service.ts";
import { canWriteToCustomers } from "../../email/customers.ts";
import { isTooLate, lastDay } from "../last-day.ts";
import type { OpenedLink } from "../links.ts";

const DAYS_WITH_COPY = 60;

/**
 * Signers can download the signed copy for 60 days, because some don't get it by email. Later, the link shows no copy.
 */
export function signedCopyFor({ account, request, signer }: OpenedLink): string | null {
  const { status, completed_at, signed_file } = request;
  const isSigned = status === "completed" && signer.status === "signed";
  const age = account.now().getTime() - Date.parse(completed_at ?? "");
  return isSigned && age < DAYS_WITH_COPY * DAY_MS ? signed_file : null;
}

export function showClosed(service: Service, opened: OpenedLink, path: string): Promise<Response> {
  const shop = shopOf(service, opened.account);
  const [title, text, more] = pageText(service, opened, shop, path);
  return showGuestPage({ title, shop, body: messageCard(title, text, more) });
}

function pageText(
  service: Service,
  opened: OpenedLink,
  shop: Shop,
  path: string,
): [title: string, text: unknown, more?: unknown] {
  const { account, request, signer } = opened;
  const question = contactLine(shop, "if you have a question");
  const isMailed = signer.email !== "" && canWriteToCustomers(service, account);
  const hasPublicAddress = publicAddress(service) !== null;
  const copyByHand = `${shop.name} gives you the signed copy`;
  if (signer.status === "pending" && isTooLate(request, account.now().toISOString())) {
    return [
      "Too late to sign",
      html`The time to sign this ran out on ${lastDay(account, request)}. ${contactLine(shop, "for a new link")}`,
    ];
  }
  if (request.status === "voided") {
    return ["Nothing to sign", html`This document is no longer open. ${question}`];
  }
  if (request.status === "declined") {
    return ["Nothing to sign", html`It was declined, so nobody has to sign any more. ${question}`];
  }
  if (signedCopyFor(opened)) {
    const copy = html`<p class="actions"><a class="plain" href="${path}/signed" download>Download the signed copy</a></p>`;
    const also = isMailed ? "You get the signed copy by email, too." : "Keep the signed copy.";
    return ["Everybody has signed", `Thank you. ${also}`, copy];
  }
  if (request.status === "completed") {
    if (request.signed_file) return ["Everybody has signed", `Thank you. ${copyByHand}.`];
    // The copy takes a few seconds, so the page reloads.
    const reload = html`<meta http-equiv="refresh" content="5">`;
    return ["You have signed", "Thank you. The signed copy is being made.", reload];
  }
  if (signer.status === "signed") {
    const where = [isMailed && "by email", hasPublicAddress && "behind this link"].filter(Boolean);
    const copy = where.length > 0 ? `you find the signed copy ${where.join(" and ")}` : copyByHand;
    return ["You have signed", `Thank you. Once everybody has, ${copy}.`];
  }
  return [
    "Not yet",
    isMailed && hasPublicAddress
      ? "Others sign first. You get an email when it is your turn."
      : "Others sign first. Open this link again after them.",
  ];
}
