/** The account as guests see it, on public pages and in emails. */

import type { Shop } from "../core/guests/shop.ts";
import { identityById } from "../core/identity/directory.ts";
import type { Service } from "../core/service.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { businessOf, imageAddress } from "./settings.ts";

export function shopOf(service: Service, account: Account | Tx): Shop {
  const id = "userId" in account ? account.userId : account.id;
  const { email: replyTo } = identityById(service.directory, id);
  const { name, logo, phone, email } = businessOf(account);
  const shopName = name || replyTo.replace(/@.*$/, "");
  return { name: shopName, replyTo, phone, email, logo: imageAddress(id, logo) };
}
