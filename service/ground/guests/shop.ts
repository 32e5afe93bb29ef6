/** The account as its guests see it: whom they book, pay, or sign for. */
import { businessOf, imageAddress } from "../../billing/settings.ts";
import { identityById } from "../identity/directory.ts";
import type { Service } from "../service.ts";
import type { Account, Tx } from "../store/account.ts";

export interface Shop {
  name: string;
  /** Where a reply to its mails goes. Pages don't tell it. */
  email: string;
  /** The address of its picture, below the service's own. */
  logo: string | null;
}

export function shopOf(service: Service, account: Account | Tx): Shop {
  const id = "userId" in account ? account.userId : account.id;
  const { email } = identityById(service.directory, id);
  const { name, logo } = businessOf(account);
  return { name: name || email.replace(/@.*$/, ""), email, logo: imageAddress(id, logo) };
}

export const siteAddress = ({ publicUrl }: Service): string => publicUrl.replace(/\/+$/, "");
