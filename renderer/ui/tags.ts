/** Tag colours, and finding a tag by its name. */
import type { CSSProperties } from "react";
import type { TagRecord } from "../../domain/api/tags.ts";
import { normalizeTagColor as readTagColor, TAG_COLORS } from "../../domain/tag-colors.ts";
import { ACCENTS, darkAccentColour, hexToRgbTriplet } from "../theme/accents.ts";

export type Tag = Pick<TagRecord, "id" | "name" | "color">;

/** Offered for a new tag. The first is the default. */
export const NEW_TAG_COLORS = ["#16A34A", "#D97706", "#2563EB", "#9333EA", "#A1A1AA"] as const;

export const ACCENT_COLOR_VALUES: readonly string[] = ACCENTS.map((accent) => accent.color);
export const ACCENT_COLOR_NAMES: ReadonlyMap<string, string> = new Map(
  ACCENTS.map((accent) => [accent.color.toUpperCase(), accent.name]),
);
export const DEFAULT_TAG_COLOR = ACCENT_COLOR_VALUES[0] as string;

const NEUTRAL = TAG_COLORS.neutral;

/** As hex. Grey if it isn't a colour. */
export const normalizeTagColor = (color: string | null | undefined): string =>
  readTagColor(color) ?? NEUTRAL;

/** The CSS variables of the class `hv-tag`, for both themes. */
export function tagChipStyle(color: string | null | undefined): CSSProperties {
  const front = normalizeTagColor(color);
  const dark = darkAccentColour(front);
  return {
    "--tag-fg": front,
    "--tag-tint": tint(front, "0.10"),
    ...(dark && { "--tag-fg-dark": dark, "--tag-tint-dark": tint(dark, "0.18") }),
  } as CSSProperties;
}

const tint = (hex: string, share: string) =>
  `rgba(${hexToRgbTriplet(hex).replaceAll(" ", ", ")}, ${share})`;

export function findTagByName<T extends { name: string }>(
  tags: readonly T[],
  name: string,
): T | undefined {
  const wanted = name.trim().toLowerCase();
  return tags.find((tag) => tag.name.toLowerCase() === wanted);
}
