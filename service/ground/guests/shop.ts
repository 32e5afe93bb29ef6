import type { Service } from "../service.ts";

/** The account as its guests see it: whom they book, pay, or sign for. */
export interface Shop {
  name: string;
  /** With which the owner signs in, and where a reply to mails on the shop's behalf goes. Pages don't tell it. */
  replyTo: string;
  /** By which customers reach it, as the business says. */
  phone: string | null;
  email: string | null;
  /** The address of its picture, below the service's own. */
  logo: string | null;
}

export const siteAddress = ({ publicUrl }: Service): string => publicUrl.replace(/\/+$/, "");
