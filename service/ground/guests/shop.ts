import type { Service } from "../service.ts";

/** The account as its guests see it: whom they book, pay, or sign for. */
export interface Shop {
  name: string;
  /** Where a reply to its mails goes. Pages don't tell it. */
  email: string;
  /** The address of its picture, below the service's own. */
  logo: string | null;
}

export const siteAddress = ({ publicUrl }: Service): string => publicUrl.replace(/\/+$/, "");
