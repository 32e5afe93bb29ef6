/** Each kind of block that holds no others, as it looks on the canvas and in the mail. */
import { escapeHtml } from "../../email-text.ts";
import { ADDRESS_TO_COME } from "../defaults.ts";
import type { BlockProps, BlockType } from "../letter.ts";
import { readableOn, safePicture } from "../look.ts";
import { agentCard, listingCard, marketStats } from "./cards.ts";
import {
  alignOf,
  box,
  buttonTo,
  colorOr,
  type Drawing,
  emptyPicture,
  linked,
  picture,
  pixels,
  plain,
  said,
  spacing,
  TABLE,
  words,
} from "./markup.ts";
import { tidyHtml } from "./tidy.ts";

export type LayoutType = "columns" | "columns3" | "columns_asym" | "container";
export type LeafType = Exclude<BlockType, LayoutType>;

type Draw<Type extends BlockType> = (props: Partial<BlockProps[Type]>, drawing: Drawing) => string;

/** Where the service puts the link by which this recipient unsubscribes. */
const UNSUBSCRIBE = "{{unsubscribe_url}}";

const SIDES = 48;

export const DRAWINGS: { [Type in LeafType]: Draw<Type> } = {
  text({ html, align, color, padding }, drawing) {
    const written = plain(html);
    if (!written && !drawing.isDraft) return "";
    return box(
      drawing,
      {
        padding: spacing(padding, "16px 24px"),
        align: alignOf(align),
        style: `color:${colorOr(color, drawing.look.text)}`,
      },
      written ? paragraphs(written) : `<span style="color:#A8A29E">Click to edit text…</span>`,
    );
  },

  header({ html, level }, drawing) {
    const [tag, size] = { 1: ["h1", 28], 3: ["h3", 18] }[Number(level)] ?? ["h2", 22];
    const content = tidyHtml(plain(html) || "Headline");
    return box(
      drawing,
      { padding: "24px 24px 8px" },
      `<${tag} style="margin:0;font-size:${size}px;line-height:1.2;font-weight:bold;color:${drawing.look.text}">${content}</${tag}>`,
    );
  },

  section_header({ title, subtitle, align, dividerColor }, drawing) {
    const side = alignOf(align);
    const bar = colorOr(dividerColor, drawing.look.brand);
    return box(
      drawing,
      { padding: "24px 24px 8px", align: side },
      `<h2 style="margin:0 0 4px;font-size:22px;line-height:1.2;font-weight:bold;color:#1C1917">${words(title)}</h2>${
        plain(subtitle) &&
        `<div style="padding-bottom:10px;font-size:14px;color:#57534E">${words(subtitle)}</div>`
      }<table role="presentation" align="${side === "center" ? "center" : "left"}" width="48" cellspacing="0" cellpadding="0" border="0"><tr><td height="3" style="height:3px;font-size:0;line-height:3px;border-radius:2px;background-color:${bar}">&nbsp;</td></tr></table>`,
    );
  },

  image({ src, alt, width, align }, drawing) {
    const room = drawing.width - SIDES;
    const shown = picture({ src, alt, width: Math.min(pixels(width, 600) || 600, room) });
    return shown || drawing.isDraft
      ? pictureBox(drawing, align, shown || emptyPicture("📷 Click to upload an image", 40))
      : "";
  },

  video({ url, thumbnailUrl, alt, width, align }, drawing) {
    const room = Math.min(pixels(width, 560) || 560, drawing.width - SIDES);
    const label = words(alt, "Watch video");
    const still = picture({
      src: thumbnailOf({ url, thumbnailUrl }),
      alt: "",
      width: room,
      style: "display:block;border-radius:6px 6px 0 0",
    });
    // Nothing lies over anything in a mail, so the mark to press stands below the picture.
    const strip = `<div style="padding:10px 16px;background-color:#1C1917;color:#FFFFFF;font-size:15px;font-weight:600;text-align:center;border-radius:${still ? "0 0 6px 6px" : "6px"}">&#9654;&#xFE0E;&nbsp; ${label}</div>`;
    const whole = `<table role="presentation" align="${alignOf(align, "center")}" width="${room}" cellspacing="0" cellpadding="0" border="0" style="width:100%;max-width:${room}px"><tr><td>${linked(url, still + strip)}</td></tr></table>`;
    return pictureBox(drawing, align, whole);
  },

  button({ text, url, align, bgColor, textColor }, drawing) {
    const ground = colorOr(bgColor, drawing.look.button);
    const style = `padding:12px 24px;background-color:${ground};color:${colorOr(textColor, readableOn(ground))}`;
    const button = buttonTo(url, words(text, "Click me"), style, drawing.isDraft);
    return (
      button && box(drawing, { padding: "16px 24px", align: alignOf(align, "center") }, button)
    );
  },

  quote({ quote, author, role, avatarUrl }, drawing) {
    const face = picture({
      src: avatarUrl,
      alt: "",
      width: 40,
      style: "border-radius:20px;vertical-align:middle",
    });
    const by = [
      plain(author) && `<strong>${words(author)}</strong>`,
      plain(role) && `<span style="color:#78716C">${words(role)}</span>`,
    ].filter(Boolean);
    return box(
      drawing,
      { padding: "16px 24px" },
      `${TABLE}><tr><td style="padding-left:16px;border-left:3px solid ${drawing.look.brand};font-family:${drawing.look.font}"><div style="font-size:16px;line-height:1.55;font-style:italic;color:#1C1917">"${words(quote)}"</div>${
        by.length > 0
          ? `<div style="padding-top:12px;font-size:14px;color:#57534E">${face}${face && "&nbsp; "}${by.join(" &middot; ")}</div>`
          : ""
      }</td></tr></table>`,
    );
  },

  star_rating({ rating, size, color, align }, drawing) {
    const full = Math.floor(Math.min(Math.max(Number(rating ?? 5) || 0, 0), 5));
    const star = (count: number, tone: string) =>
      `<span style="color:${tone}">${"&#9733;".repeat(count)}</span>`;
    const both = star(full, colorOr(color, "#F59E0B")) + star(5 - full, "#D6D3D1");
    return box(
      drawing,
      { padding: "12px 24px", align: alignOf(align, "center") },
      `<span style="font-size:${pixels(size, 20, 96)}px;line-height:1.2">${both}</span>`,
    );
  },

  logo_bar({ logos, height, align }, drawing) {
    const size = pixels(height, 32, 200);
    const each = list(logos).map(({ src, url, alt }) => {
      if (!safePicture(src)) {
        return drawing.isDraft
          ? `<span style="display:inline-block;width:80px;height:${size}px;background-color:#E7E5E4;border-radius:4px;vertical-align:middle">&nbsp;</span>`
          : "";
      }
      const shown = `<img src="${words(src)}" alt="${words(alt)}" height="${size}" style="height:${size}px;max-width:120px;border:0;vertical-align:middle">`;
      return linked(url, shown);
    });
    const spaced = each
      .filter(Boolean)
      .map((logo) => `<span style="display:inline-block;padding:6px 12px">${logo}</span>`);
    return spaced.length > 0
      ? box(drawing, { padding: "16px 24px", align: alignOf(align, "center") }, spaced.join(""))
      : "";
  },

  social({ links, align }, drawing) {
    const circle = `display:inline-block;width:32px;height:32px;line-height:32px;border-radius:16px;background-color:${drawing.look.brand};color:${readableOn(drawing.look.brand)};font-size:15px;text-align:center`;
    const each = list(links).flatMap(({ platform, url }) => {
      const name = plain(platform).toLowerCase();
      const sign = `<span title="${words(platform)}" style="${circle}">${GLYPHS[name] ?? "&bull;"}</span>`;
      const shown = linked(url, sign);
      return shown !== sign || drawing.isDraft
        ? `<span style="display:inline-block;padding:3px">${shown}</span>`
        : [];
    });
    return each.length > 0
      ? box(drawing, { padding: "16px 24px", align: alignOf(align, "center") }, each.join(""))
      : "";
  },

  agent_card: (props, drawing) => box(drawing, CARD, agentCard(props, drawing)),
  listing_card: (props, drawing) => box(drawing, CARD, listingCard(props, drawing)),
  market_stats: (props, drawing) => box(drawing, CARD, marketStats(props, drawing)),

  divider: ({ color }, drawing) =>
    box(
      drawing,
      { padding: "8px 24px" },
      `${TABLE}><tr><td height="1" style="height:1px;font-size:0;line-height:1px;background-color:${colorOr(color, "#E7E5E4")}">&nbsp;</td></tr></table>`,
    ),

  spacer({ height }) {
    const size = pixels(height, 24, 400);
    return size > 0
      ? `<div style="height:${size}px;line-height:${size}px;font-size:1px">&nbsp;</div>`
      : "";
  },

  footer({ tagline, businessName, businessAddress, unsubText }, drawing) {
    const typed = plain(businessAddress);
    const address = typed && typed !== ADDRESS_TO_COME ? typed : drawing.address || ADDRESS_TO_COME;
    const name = said(businessName || "{{user.business_name}}", drawing);
    return box(
      drawing,
      { padding: "24px", align: "center", style: "font-size:12px;line-height:1.6;color:#78716C" },
      [
        words(tagline, "You're receiving this because you signed up for updates."),
        (name && `<strong>${words(name)}</strong> &middot; `) + words(address),
        `<a href="${UNSUBSCRIBE}" style="color:#78716C;text-decoration:underline">${words(unsubText, "Unsubscribe")}</a>`,
      ]
        .map((part) => `<div style="padding-bottom:6px">${part}</div>`)
        .join(""),
    );
  },

  html({ html }, drawing) {
    const written = plain(html);
    const isBlank = !written.replace(/<!--[\s\S]*?(-->|$)/g, "").trim();
    if (isBlank && !drawing.isDraft) return "";
    const source = `<div style="padding:12px;border:1px dashed #A8A29E;font-family:'Courier New',monospace;font-size:12px;white-space:pre-wrap;word-break:break-word">${escapeHtml(written || "<!-- Empty HTML block -->")}</div>`;
    return box(drawing, { padding: "8px 24px" }, drawing.isDraft ? source : tidyHtml(written));
  },
};

const CARD = { padding: "16px 24px" };

const pictureBox = (drawing: Drawing, align: unknown, html: string) =>
  box(drawing, { padding: "8px 24px", align: alignOf(align, "center") }, html);

const list = <Entry extends object>(entries: Entry[] | undefined): Partial<Entry>[] =>
  (Array.isArray(entries) ? entries : []).filter((entry) => entry && typeof entry === "object");

const paragraphs = (written: string): string =>
  written.includes("<")
    ? tidyHtml(written)
    : `<p style="margin:0 0 12px">${escapeHtml(written).replace(/\r?\n/g, "<br>")}</p>`;

const GLYPHS: Record<string, string> = {
  twitter: "&#120143;",
  x: "&#120143;",
  instagram: "&#128247;",
  facebook: "f",
  linkedin: "in",
  youtube: "&#9654;&#xFE0E;",
  tiktok: "&#9834;",
  website: "&#127760;",
};

/** Of a video on YouTube, where no other was chosen. */
function thumbnailOf({ url, thumbnailUrl }: { url?: unknown; thumbnailUrl?: unknown }): string {
  if (plain(thumbnailUrl)) return plain(thumbnailUrl);
  const id =
    /^https?:\/\/(?:(?:www\.|m\.)?youtube\.com\/(?:watch\?(?:.*&)?v=|embed\/|shorts\/)|youtu\.be\/)([\w-]{11})(?![\w-])/.exec(
      plain(url),
    )?.[1];
  return id ? `https://img.youtube.com/vi/${id}/maxresdefault.jpg` : "";
}
