import type { Service } from "../service.ts";

/** What guests see of an account. */
export interface Shop {
  name: string;
  /** The owner's login. Replies to emails for the shop go there. Pages don't show it. */
  replyTo: string;
  /** The contact details for customers. */
  phone: string | null;
  email: string | null;
  /** The path of the logo on this service. */
  logo: string | null;
}

export const siteAddress = ({ publicUrl }: Service): string => publicUrl.replace(/\/+$/, "");
