/**
 * Adds a header with the shop's name to emails for customers, like on the shop's pages. The logo is added if the
 * service has a public address. If pictures are blocked, the name is still there.
 */
import { escapeHtml } from "../../domain/email-text.ts";
import type { Shop } from "../core/guests/shop.ts";
import { publicAddress } from "../core/http/public-address.ts";
import type { Service } from "../core/service.ts";

const NAME = "font:600 18px/24px system-ui,sans-serif;color:#231e1a";

export function withShopHeader(service: Service, { name, logo }: Shop, html: string): string {
  const base = publicAddress(service);
  const picture =
    base && logo
      ? `<td style="padding:0 12px 12px 0"><img src="${escapeHtml(base + logo)}" alt="" height="36" style="display:block;height:36px;border:0"></td>`
      : "";
  return `<table role="presentation" cellspacing="0" cellpadding="0" style="width:100%;max-width:560px;margin-bottom:20px;border-bottom:1px solid #eae5df"><tr>${picture}<td style="width:100%;padding:0 0 12px;${NAME}">${escapeHtml(name)}</td></tr></table>${html}`;
}
