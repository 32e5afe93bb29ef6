export const TAG_COLORS = {
  green: "#059669",
  amber: "#D97706",
  blue: "#2563EB",
  accent: "#B91C1C",
  neutral: "#A1A1AA",
};

/** Accepts #RRGGBB or the name of a colour. Returns undefined for anything else. */
export function normalizeTagColor(value: unknown): string | undefined {
  const text = String(value ?? "").trim();
  if (/^#[0-9a-f]{6}$/i.test(text)) return text;
  const name = text.toLowerCase();
  return Object.hasOwn(TAG_COLORS, name) ? TAG_COLORS[name as keyof typeof TAG_COLORS] : undefined;
}
