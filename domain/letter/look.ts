/** How a letter looks, and which of its links lead anywhere. */
import type { DesignStyles } from "./letter.ts";

export const FONTS = [
  {
    value: "system",
    label: "Clean (system)",
    stack: "-apple-system, 'Segoe UI', Roboto, Helvetica, Arial, sans-serif",
  },
  {
    value: "serif",
    label: "Classic (serif)",
    stack: "Georgia, Cambria, 'Times New Roman', Times, serif",
  },
  {
    value: "rounded",
    label: "Friendly",
    stack: "'Trebuchet MS', Verdana, Tahoma, sans-serif",
  },
  {
    value: "mono",
    label: "Typewriter (mono)",
    stack: "'Courier New', Courier, monospace",
  },
] as const;

/** A letter's styles with all that they leave open, and nothing in them that could be anything else than a colour. */
export interface Look {
  brand: string;
  text: string;
  button: string;
  /** Around the letter. */
  backdrop: string;
  width: number;
  font: string;
}

export function lookOf(styles: DesignStyles = {}): Look {
  const brand = hexColor(styles.brandColor) ?? "#B91C1C";
  return {
    brand,
    text: hexColor(styles.textColor) ?? DARK,
    button: hexColor(styles.buttonColor) ?? brand,
    backdrop: hexColor(styles.bgColor) ?? "#F5F5F4",
    width: Math.min(Math.max(Number(styles.containerWidth) || 600, 280), 1_000),
    font: (FONTS.find(({ value }) => value === styles.font) ?? FONTS[0]).stack,
  };
}

/** # and six digits; nothing else counts as a colour. */
export const hexColor = (value: unknown): string | null =>
  typeof value === "string" && /^#[0-9a-f]{6}$/i.test(value) ? value : null;

const DARK = "#1C1917";

/** For words on that colour. */
export function readableOn(color: unknown): string {
  const digits = hexColor(color)?.slice(1);
  if (!digits) return "#FFFFFF";
  const [red = 0, green = 0, blue = 0] = [0, 2, 4].map((at) => {
    const part = Number.parseInt(digits.slice(at, at + 2), 16) / 255;
    return part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.4 ? DARK : "#FFFFFF";
}

/**
 * The link without blanks around it; null for none, and for any that doesn't lead to a page, an address or a number. One
 * that begins with a placeholder is looked at again once it is filled in (`merge.ts`).
 */
export function safeLink(value: unknown): string | null {
  const link = typeof value === "string" ? value.trim() : "";
  if (/^https?:\/\/$/i.test(link)) return null;
  return /^(https?:|mailto:|tel:|\{\{)/i.test(link) ? link : null;
}

/** A picture's address: anywhere on the web, or one that was uploaded, below the service's own address. */
export function safePicture(value: unknown): string | null {
  const link = typeof value === "string" ? value.trim() : "";
  if (OWN_PICTURE.test(link)) return link;
  return /^(https?:|\{\{)/i.test(link) ? safeLink(link) : null;
}

const OWN_PICTURE = /^\/images\/[\w-]+\/[\w-]+$/;
