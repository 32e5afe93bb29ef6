/** The HTML of the contact card, the listing and the market figures. */
import type { BlockProps } from "../design.ts";
import { safeLink, safePictureUrl } from "../look.ts";
import {
  buttonTo,
  escaped,
  linked,
  picture,
  type RenderOptions,
  TABLE,
  toText,
  visibleText,
} from "./markup.ts";

const DOT = " &middot; ";
const line = (style: string, html: string) => (html ? `<div style="${style}">${html}</div>` : "");

export function agentCard(
  props: Partial<BlockProps["agent_card"]>,
  options: RenderOptions,
): string {
  const { look } = options;
  const { name, title, photoUrl, website, note } = props;
  const [phone, email, brokerage] = [props.phone, props.email, props.brokerage].map((value) =>
    visibleText(value, options),
  );
  const accent = `color:${look.brand}`;
  const contact = [
    phone && linked(`tel:${phone}`, escaped(phone), accent),
    email && linked(`mailto:${email}`, escaped(email), accent),
    safeLink(website) &&
      linked(website, escaped(toText(website).replace(/^https?:\/\//i, "")), accent),
  ];
  const photo = safePictureUrl(photoUrl);
  return `${TABLE} style="border-top:1px solid #E7E5E4;font-family:${look.font}"><tr>${
    photo
      ? `<td width="80" valign="top" style="padding:16px 14px 0 0">${picture({ src: photo, alt: "", width: 72, style: "border-radius:36px" })}</td>`
      : ""
  }<td valign="top" style="padding:16px 0 0;font-size:14px;line-height:1.5;color:#44403C">${[
    `<div style="font-size:17px;font-weight:bold;color:#1C1917">${escaped(name)}</div>`,
    line("color:#57534E", escaped(title)),
    line("padding-top:4px", contact.filter(Boolean).join(DOT)),
    line("padding-top:8px;color:#57534E", escaped(note)),
    line("padding-top:8px;font-size:12px;color:#78716C", escaped(brokerage)),
  ].join("")}</td></tr></table>`;
}

export function listingCard(
  props: Partial<BlockProps["listing_card"]>,
  { look, isDraft, width }: RenderOptions,
): string {
  const { imageUrl, url, status, price, address, beds, baths, sqft, buttonText } = props;
  const facts = [
    toText(beds) && `${escaped(beds)} bd`,
    toText(baths) && `${escaped(baths)} ba`,
    toText(sqft) && `${escaped(sqft)} sq ft`,
  ];
  const top = "border-radius:8px 8px 0 0";
  const photo =
    picture({ src: imageUrl, alt: address, width: width - 50, style: `display:block;${top}` }) ||
    (isDraft &&
      `<div style="height:180px;line-height:180px;background-color:#E7E5E4;color:#57534E;text-align:center;font-size:14px;${top}">Listing photo</div>`);
  const pill = `display:inline-block;padding:3px 9px;border-radius:12px;background-color:${look.brand};color:#FFFFFF;font-size:11px;font-weight:bold;text-transform:uppercase;letter-spacing:0.04em`;
  const button = `padding:9px 16px;background-color:${look.brand};color:#FFFFFF;font-size:14px`;
  return `${TABLE} style="border:1px solid #E7E5E4;border-radius:8px;font-family:${look.font}">${
    photo ? `<tr><td>${linked(url, photo)}</td></tr>` : ""
  }<tr><td style="padding:14px 16px 16px">${[
    toText(status) && `<span style="${pill}">${escaped(status)}</span>`,
    line("padding-top:8px;font-size:22px;font-weight:bold;color:#1C1917", escaped(price)),
    line("padding-top:2px;font-size:14px;color:#44403C", escaped(address)),
    line("padding-top:4px;font-size:13px;color:#78716C", facts.filter(Boolean).join(DOT)),
    line("padding-top:12px", buttonTo(url, escaped(buttonText, "View listing"), button)),
  ].join("")}</td></tr></table>`;
}

export function marketStats(
  { title, stats, footnote }: Partial<BlockProps["market_stats"]>,
  { look }: RenderOptions,
): string {
  const shown = (Array.isArray(stats) ? stats : [])
    .filter((stat) => toText(stat?.value) || toText(stat?.label))
    .slice(0, 4);
  const share = Math.floor(100 / shown.length);
  const cells = shown.map(
    ({ value, label, change }) =>
      `<td width="${share}%" valign="top" align="center" style="padding:12px 8px;border:1px solid #E7E5E4;text-align:center">${[
        `<div style="font-size:24px;font-weight:bold;line-height:1.2;color:#1C1917">${escaped(value)}</div>`,
        line(
          "padding-top:4px;font-size:11px;text-transform:uppercase;letter-spacing:0.05em;color:#78716C",
          escaped(label),
        ),
        line(
          `padding-top:4px;font-size:12px;font-weight:600;color:${changeColor(toText(change))}`,
          escaped(change),
        ),
      ].join("")}</td>`,
  );
  return `<div style="font-family:${look.font}">${[
    line("padding-bottom:10px;font-size:17px;font-weight:bold;color:#1C1917", escaped(title)),
    cells.length > 0 &&
      `${TABLE} style="border-collapse:collapse"><tr>${cells.join("")}</tr></table>`,
    line("padding-top:8px;font-size:12px;color:#78716C", escaped(footnote)),
  ]
    .filter(Boolean)
    .join("")}</div>`;
}

function changeColor(change: string): string {
  if (change.startsWith("+")) return "#15803D";
  return /^[-−]/.test(change) ? "#B91C1C" : "#78716C";
}
