/** The account as its guests see it: whom they book, pay, or sign for. */
import { identityById } from "../identity/directory.ts";
import type { Service } from "../service.ts";
import type { Account, Tx } from "../store/account.ts";

export interface Shop {
  name: string;
  /** Where a reply to its mails goes. Pages don't tell it. */
  email: string;
}

interface Names {
  company_name: string | null;
  display_name: string | null;
  first_name: string | null;
}

export function shopOf(service: Service, account: Account | Tx): Shop {
  const id = "userId" in account ? account.userId : account.id;
  const { email } = identityById(service.directory, id);
  const names = account.get<Names>("SELECT company_name, display_name, first_name FROM users");
  const name = names?.company_name || names?.display_name || names?.first_name;
  return { name: name || email.replace(/@.*$/, ""), email };
}

export const siteAddress = ({ publicUrl }: Service): string => publicUrl.replace(/\/+$/, "");
