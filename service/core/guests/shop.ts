import type { Service } from "../service.ts";

export interface Shop {
  name: string;
  /** The owner's login. Replies to emails for the shop go there. Pages don't show it. */
  replyTo: string;
  phone: string | null;
  email: string | null;
  /** The path of the logo on this service. */
  logo: string | null;
}

export const siteAddress = ({ publicUrl }: Service): string => publicUrl.replace(/\/+$/, "");
