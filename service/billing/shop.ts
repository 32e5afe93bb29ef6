/** The account as guests see it, on public pages and in emails. */

import type { Shop } from "../ground/guests/shop.ts";
import { identityById } from "../ground/identity/directory.ts";
import type { Service } from "../ground/service.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import { businessOf, imageAddress } from "./settings.ts";

export function shopOf(service: Service, account: Account | Tx): Shop {
  const id = "userId" in account ? account.userId : account.id;
  const { email: replyTo } = identityById(service.directory, id);
  const { name, logo, phone, email } = businessOf(account);
  const shopName = name || replyTo.replace(/@.*$/, "");
  return { name: shopName, replyTo, phone, email, logo: imageAddress(id, logo) };
}
