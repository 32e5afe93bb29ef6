/**
 * By forms and bookings strangers could make an account larger without end, and fill the disk of all. What customers do in
 * their own matters, such as paying, signing and opting out, is little, and always taken.
 */
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";
import { type Asked, askInWords } from "./ask.ts";

export function assertNotFull(service: Service, account: Account, shop: Asked): void {
  const full = service.sizes.whyFull(account);
  if (!full) return;
  throw refuse(
    full.code,
    `This can't be taken here at the moment. ${askInWords(shop, "directly")}`,
  );
}
