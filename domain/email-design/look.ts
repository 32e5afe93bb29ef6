/** The colours and fonts of emails, and checks for their links. */
import type { DesignStyles } from "./design.ts";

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

/** The styles of a design with all defaults filled in. Colours are checked, so they can't contain anything else. */
export interface Look {
  brand: string;
  text: string;
  button: string;
  /** The colour around the email. */
  backdrop: string;
  width: number;
  font: string;
}

export function lookOf(styles: DesignStyles = {}): Look {
  const brand = hexColor(styles.brandColor) ?? "#B91C1C";
  return {
    brand,
    text: hexColor(styles.textColor) ?? DARK_TEXT,
    button: hexColor(styles.buttonColor) ?? brand,
    backdrop: hexColor(styles.bgColor) ?? "#F5F5F4",
    width: Math.min(Math.max(Number(styles.containerWidth) || 600, 280), 1_000),
    font: (FONTS.find(({ value }) => value === styles.font) ?? FONTS[0]).stack,
  };
}

/** Only accepts # and six digits. */
export const hexColor = (value: unknown): string | null =>
  typeof value === "string" && /^#[0-9a-f]{6}$/i.test(value) ? value : null;

const DARK_TEXT = "#1C1917";

/** Returns a text colour that is readable on the given background. */
export function textColorOn(color: unknown): string {
  const digits = hexColor(color)?.slice(1);
  if (!digits) return "#FFFFFF";
  const [red = 0, green = 0, blue = 0] = [0, 2, 4].map((at) => {
    const part = Number.parseInt(digits.slice(at, at + 2), 16) / 255;
    return part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.4 ? DARK_TEXT : "#FFFFFF";
}

/**
 * Returns the trimmed link, or null unless it leads to a web page, an email address or a phone number. A link that
 * begins with a placeholder is checked again after it is filled in (`merge.ts`).
 */
export function safeLink(value: unknown): string | null {
  const link = typeof value === "string" ? value.trim() : "";
  if (/^https?:\/\/$/i.test(link)) return null;
  return /^(https?:|mailto:|tel:|\{\{)/i.test(link) ? link : null;
}

/** Accepts pictures on the web, and uploaded ones, whose address has no host. */
export function safePictureUrl(value: unknown): string | null {
  const link = typeof value === "string" ? value.trim() : "";
  if (UPLOADED_PICTURE.test(link)) return link;
  return /^(https?:|\{\{)/i.test(link) ? safeLink(link) : null;
}

const UPLOADED_PICTURE = /^\/images\/[\w-]+\/[\w-]+$/;
