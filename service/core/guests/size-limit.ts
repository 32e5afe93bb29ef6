/**
 * Refuses forms and bookings when an account is full, because strangers could otherwise fill the disk. Customers can
 * always pay, sign and opt out, because this needs little space.
 */
import { emailOwner } from "../mail/owner-mail.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";
import { count, countOf } from "../store/counts.ts";
import { contactLineText, type ShopContact } from "./shop-contact.ts";

export function assertNotFull(service: Service, account: Account, shop: ShopContact): void {
  const full = service.sizes.whyFull(account);
  if (!full) return;
  notifyOwner(account, full.message);
  throw refuse(
    full.code,
    `This can't be taken here at the moment. ${contactLineText(shop, "directly")}`,
  );
}

/** Emails the owner once a day. Otherwise they would wonder why nobody writes any more. */
function notifyOwner(account: Account, why: string): void {
  const today = account.now().toISOString().slice(0, 10);
  if (countOf(account, COUNTER, today) > 0) return;
  account.write((tx) => {
    count(tx, COUNTER, today);
    emailOwner(tx, {
      subject: "Forms and bookings aren't taken",
      text: ["Somebody filled in a form or wanted to book, and was told to ask you directly.", why],
    });
  });
}

const COUNTER = "turned away";
