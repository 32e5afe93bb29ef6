/** Returns the HTML of each type of block that holds no other blocks. The editor and the sent email use the same. */
import { escapeHtml } from "../../email-text.ts";
import { leadsToProfile, MISSING_ADDRESS, REASON_TO_WRITE, SAMPLE } from "../defaults.ts";
import type { BlockProps, BlockType } from "../design.ts";
import { safeLink, safePictureUrl, textColorOn } from "../look.ts";
import { agentCard, listingCard, marketStats } from "./cards.ts";
import {
  alignOf,
  box,
  buttonTo,
  colorOr,
  escaped,
  linked,
  picture,
  picturePlaceholder,
  pixels,
  type RenderOptions,
  SIDE_PADDING_PX,
  spacing,
  TABLE,
  toText,
  validEntries,
  visibleText,
} from "./markup.ts";
import { sanitizeHtml } from "./sanitize.ts";
import { hasLineTags, typedToHtml } from "./typed-lines.ts";

export type LayoutType = "columns" | "columns3" | "columns_asym" | "container";
export type LeafType = Exclude<BlockType, LayoutType>;

type Render<Type extends BlockType> = (
  props: Partial<BlockProps[Type]>,
  options: RenderOptions,
) => string;

/** The service replaces this with the recipient's link to unsubscribe. */
const UNSUBSCRIBE = "{{unsubscribe_url}}";

export const RENDERERS: { [Type in LeafType]: Render<Type> } = {
  text({ html, align, color, padding }, options) {
    const written = toText(html);
    if (!written && !options.isDraft) return "";
    return box(
      options,
      {
        padding: spacing(padding, "16px 24px"),
        align: alignOf(align),
        style: `color:${colorOr(color, options.look.text)}`,
      },
      written ? paragraphs(written) : `<span style="color:#A8A29E">Click to edit text…</span>`,
    );
  },

  header({ html, level }, options) {
    const written = toText(html);
    if (!written && !options.isDraft) return "";
    const [tag, size] = { 1: ["h1", 28], 3: ["h3", 18] }[Number(level)] ?? ["h2", 22];
    const content = sanitizeHtml(written || "Headline");
    return box(
      options,
      { padding: "24px 24px 8px" },
      `<${tag} style="margin:0;font-size:${size}px;line-height:1.2;font-weight:bold;color:${options.look.text}">${content}</${tag}>`,
    );
  },

  section_header({ title, subtitle, align, dividerColor }, options) {
    const side = alignOf(align);
    const bar = colorOr(dividerColor, options.look.brand);
    return box(
      options,
      { padding: "24px 24px 8px", align: side },
      `<h2 style="margin:0 0 4px;font-size:22px;line-height:1.2;font-weight:bold;color:#1C1917">${escaped(title)}</h2>${
        toText(subtitle) &&
        `<div style="padding-bottom:10px;font-size:14px;color:#57534E">${escaped(subtitle)}</div>`
      }<table role="presentation" align="${side === "center" ? "center" : "left"}" width="48" cellspacing="0" cellpadding="0" border="0"><tr><td height="3" style="height:3px;font-size:0;line-height:3px;border-radius:2px;background-color:${bar}">&nbsp;</td></tr></table>`,
    );
  },

  image({ src, alt, width, align }, options) {
    const room = options.width - SIDE_PADDING_PX;
    const shown = picture({ src, alt, width: Math.min(pixels(width, 600) || 600, room) });
    return shown || options.isDraft
      ? pictureBox(options, align, shown || picturePlaceholder("📷 Click to upload an image", 40))
      : "";
  },

  video({ url, thumbnailUrl, alt, width, align }, options) {
    if (!safeLink(url) && !options.isDraft) return "";
    const room = Math.min(pixels(width, 560) || 560, options.width - SIDE_PADDING_PX);
    const label = escaped(alt, "Watch video");
    const thumbnail = picture({
      src: thumbnailOf({ url, thumbnailUrl }),
      alt: "",
      width: room,
      style: "display:block;border-radius:6px 6px 0 0",
    });
    // Emails can't put a play button over a picture, so it is shown below.
    const playBar = `<div style="padding:10px 16px;background-color:#1C1917;color:#FFFFFF;font-size:15px;font-weight:600;text-align:center;border-radius:${thumbnail ? "0 0 6px 6px" : "6px"}">&#9654;&#xFE0E;&nbsp; ${label}</div>`;
    const player = `<table role="presentation" align="${alignOf(align, "center")}" width="${room}" cellspacing="0" cellpadding="0" border="0" style="width:100%;max-width:${room}px"><tr><td>${linked(url, thumbnail + playBar)}</td></tr></table>`;
    return pictureBox(options, align, player);
  },

  button({ text, url, align, bgColor, textColor }, options) {
    const ground = colorOr(bgColor, options.look.button);
    const style = `padding:12px 24px;background-color:${ground};color:${colorOr(textColor, textColorOn(ground))}`;
    const button = buttonTo(url, escaped(text, SAMPLE.button), style, options.isDraft);
    return (
      button && box(options, { padding: "16px 24px", align: alignOf(align, "center") }, button)
    );
  },

  quote({ quote, author, role, avatarUrl }, options) {
    const avatar = picture({
      src: avatarUrl,
      alt: "",
      width: 40,
      style: "border-radius:20px;vertical-align:middle",
    });
    const byline = [
      toText(author) && `<strong>${escaped(author)}</strong>`,
      toText(role) && `<span style="color:#78716C">${escaped(role)}</span>`,
    ].filter(Boolean);
    return box(
      options,
      { padding: "16px 24px" },
      `${TABLE}><tr><td style="padding-left:16px;border-left:3px solid ${options.look.brand};font-family:${options.look.font}"><div style="font-size:16px;line-height:1.55;font-style:italic;color:#1C1917">"${escaped(quote)}"</div>${
        byline.length > 0
          ? `<div style="padding-top:12px;font-size:14px;color:#57534E">${avatar}${avatar && "&nbsp; "}${byline.join(" &middot; ")}</div>`
          : ""
      }</td></tr></table>`,
    );
  },

  star_rating({ rating, size, color, align }, options) {
    const full = Math.floor(Math.min(Math.max(Number(rating ?? 5) || 0, 0), 5));
    const star = (count: number, tone: string) =>
      `<span style="color:${tone}">${"&#9733;".repeat(count)}</span>`;
    const both = star(full, colorOr(color, "#F59E0B")) + star(5 - full, "#D6D3D1");
    return box(
      options,
      { padding: "12px 24px", align: alignOf(align, "center") },
      `<span style="font-size:${pixels(size, 20, 96)}px;line-height:1.2">${both}</span>`,
    );
  },

  logo_bar({ logos, height, align }, options) {
    const size = pixels(height, 32, 200);
    const logoHtml = validEntries(logos).map(({ src, url, alt }) => {
      if (!safePictureUrl(src)) {
        return options.isDraft
          ? `<span style="display:inline-block;width:80px;height:${size}px;background-color:#E7E5E4;border-radius:4px;vertical-align:middle">&nbsp;</span>`
          : "";
      }
      const shown = `<img src="${escaped(src)}" alt="${escaped(alt)}" height="${size}" style="height:${size}px;max-width:120px;border:0;vertical-align:middle">`;
      return linked(url, shown);
    });
    const spacedLogos = logoHtml
      .filter(Boolean)
      .map((logo) => `<span style="display:inline-block;padding:6px 12px">${logo}</span>`);
    return spacedLogos.length > 0
      ? box(
          options,
          { padding: "16px 24px", align: alignOf(align, "center") },
          spacedLogos.join(""),
        )
      : "";
  },

  social({ links, align }, options) {
    const circle = `display:inline-block;width:32px;height:32px;line-height:32px;border-radius:16px;background-color:${options.look.brand};color:${textColorOn(options.look.brand)};font-size:15px;text-align:center`;
    const signs = validEntries(links).flatMap(({ platform, url }) => {
      const name = toText(platform).toLowerCase();
      const sign = `<span title="${escaped(platform)}" style="${circle}">${SOCIAL_SIGNS[name] ?? "&bull;"}</span>`;
      return leadsToProfile(url) || options.isDraft
        ? `<span style="display:inline-block;padding:3px">${linked(url, sign)}</span>`
        : [];
    });
    return signs.length > 0
      ? box(options, { padding: "16px 24px", align: alignOf(align, "center") }, signs.join(""))
      : "";
  },

  agent_card: (props, options) => box(options, CARD, agentCard(props, options)),
  listing_card: (props, options) => box(options, CARD, listingCard(props, options)),
  market_stats: (props, options) => box(options, CARD, marketStats(props, options)),

  divider: ({ color }, options) =>
    box(
      options,
      { padding: "8px 24px" },
      `${TABLE}><tr><td height="1" style="height:1px;font-size:0;line-height:1px;background-color:${colorOr(color, "#E7E5E4")}">&nbsp;</td></tr></table>`,
    ),

  spacer({ height }) {
    const size = pixels(height, 24, 400);
    return size > 0
      ? `<div style="height:${size}px;line-height:${size}px;font-size:1px">&nbsp;</div>`
      : "";
  },

  footer({ tagline, businessName, businessAddress, unsubText }, options) {
    const ownAddress = toText(businessAddress);
    const address =
      ownAddress && ownAddress !== MISSING_ADDRESS
        ? ownAddress
        : options.address || MISSING_ADDRESS;
    const name = visibleText(businessName || "{{user.business_name}}", options);
    return box(
      options,
      { padding: "24px", align: "center", style: "font-size:12px;line-height:1.6;color:#78716C" },
      [
        escaped(tagline ?? REASON_TO_WRITE),
        (name && `<strong>${escaped(name)}</strong> &middot; `) + escaped(address),
        `<a href="${UNSUBSCRIBE}" style="color:#78716C;text-decoration:underline">${escaped(unsubText, "Unsubscribe")}</a>`,
      ]
        .filter(Boolean)
        .map((part) => `<div style="padding-bottom:6px">${part}</div>`)
        .join(""),
    );
  },

  html({ html }, options) {
    const written = toText(html);
    const isBlank = !written.replace(/<!--[\s\S]*?(-->|$)/g, "").trim();
    if (isBlank && !options.isDraft) return "";
    const source = `<div style="padding:12px;border:1px dashed #A8A29E;font-family:'Courier New',monospace;font-size:12px;white-space:pre-wrap;word-break:break-word">${escapeHtml(written || "<!-- Empty HTML block -->")}</div>`;
    return box(options, { padding: "8px 24px" }, options.isDraft ? source : sanitizeHtml(written));
  },
};

const CARD = { padding: "16px 24px" };

const pictureBox = (options: RenderOptions, align: unknown, html: string) =>
  box(options, { padding: "8px 24px", align: alignOf(align, "center") }, html);

function paragraphs(written: string): string {
  const html = sanitizeHtml(typedToHtml(written));
  return hasLineTags(written) ? html : `<p style="margin:0 0 12px">${html}</p>`;
}

const SOCIAL_SIGNS: Record<string, string> = {
  twitter: "&#120143;",
  x: "&#120143;",
  instagram: "&#128247;",
  facebook: "f",
  linkedin: "in",
  youtube: "&#9654;&#xFE0E;",
  tiktok: "&#9834;",
  website: "&#127760;",
};

/** Without a chosen picture, a YouTube video shows its own. */
function thumbnailOf({ url, thumbnailUrl }: { url?: unknown; thumbnailUrl?: unknown }): string {
  if (toText(thumbnailUrl)) return toText(thumbnailUrl);
  const id =
    /^https?:\/\/(?:(?:www\.|m\.)?youtube\.com\/(?:watch\?(?:.*&)?v=|embed\/|shorts\/)|youtu\.be\/)([\w-]{11})(?![\w-])/.exec(
      toText(url),
    )?.[1];
  return id ? `https://img.youtube.com/vi/${id}/maxresdefault.jpg` : "";
}
