/** The accent colours and corner radii that users can choose, and their CSS variables. */

export type Theme = "light" | "dark";
export type Radius = "sharp" | "regular" | "rounded";

export interface Accent {
  id: string;
  name: string;
  color: string;
  strong: string;
  soft: string;
  dark: string;
  darkStrong: string;
  darkText: string;
}

// id, name; light theme: colour, strong shade; dark theme: colour, strong shade, text
export const ACCENTS: readonly Accent[] = [
  ["brick", "Brick", "#B91C1C", "#991B1B", "#DC2626", "#EF4444", "#F87171"],
  ["blue", "Blue", "#2563EB", "#1D4ED8", "#3B82F6", "#60A5FA", "#93C5FD"],
  ["green", "Green", "#059669", "#047857", "#10B981", "#34D399", "#6EE7B7"],
  ["purple", "Purple", "#7C3AED", "#6D28D9", "#8B5CF6", "#A78BFA", "#C4B5FD"],
  ["teal", "Teal", "#0D9488", "#0F766E", "#14B8A6", "#2DD4BF", "#5EEAD4"],
  ["amber", "Amber", "#D97706", "#B45309", "#F59E0B", "#FBBF24", "#FCD34D"],
  ["cyan", "Cyan", "#0891B2", "#0E7490", "#06B6D4", "#22D3EE", "#67E8F9"],
  ["magenta", "Magenta", "#DB2777", "#BE185D", "#EC4899", "#F472B6", "#F9A8D4"],
  ["navy", "Navy", "#1E40AF", "#1E3A8A", "#4F6BED", "#7C8FF5", "#A5B4FC"],
  ["slate", "Slate", "#475569", "#334155", "#7C8BA0", "#9AA9BC", "#BAC5D4"],
  ["graphite", "Graphite", "#3F3F46", "#27272A", "#8A8A96", "#A6A6B0", "#C7C7CE"],
  ["pine", "Pine", "#166534", "#14532D", "#2F8F4E", "#4CAF6A", "#86D89B"],
].map(
  ([id = "", name = "", color = "", strong = "", dark = "", darkStrong = "", darkText = ""]) => ({
    id,
    name,
    color,
    strong,
    soft: `rgba(${hexToRgbTriplet(color).replaceAll(" ", ",")},0.09)`,
    dark,
    darkStrong,
    darkText,
  }),
);

export const DEFAULT_ACCENT = "brick";

export const ACCENTS_BY_ID: ReadonlyMap<string, Accent> = new Map(
  ACCENTS.map((accent) => [accent.id, accent]),
);

export const RADIUS_PRESETS: Record<Radius, Record<"--r-sm" | "--r" | "--r-lg", string>> = {
  sharp: { "--r-sm": "2px", "--r": "3px", "--r-lg": "4px" },
  regular: { "--r-sm": "4px", "--r": "6px", "--r-lg": "8px" },
  rounded: { "--r-sm": "6px", "--r": "10px", "--r-lg": "14px" },
};

export function applyAccent(id: string, theme: Theme): void {
  setVariables(accentVariables(id, theme));
}

export function applyRadius(radius: Radius): void {
  setVariables(RADIUS_PRESETS[radius]);
}

/** The dark theme's version of an accent colour. Null for other colours. */
export function darkAccentColour(colour: string): string | null {
  const wanted = colour.toLowerCase();
  return ACCENTS.find((accent) => accent.color.toLowerCase() === wanted)?.dark ?? null;
}

export function accentVariables(id: string, theme: Theme): Record<string, string> {
  const accent = ACCENTS_BY_ID.get(id) ?? (ACCENTS[0] as Accent);
  const [fill, strong, text] =
    theme === "dark"
      ? [accent.dark, accent.darkStrong, accent.darkText]
      : [accent.color, accent.strong, accent.color];
  return {
    "--accent": fill,
    "--accent-strong": strong,
    "--accent-text": text,
    "--accent-rgb": hexToRgbTriplet(fill),
    "--accent-strong-rgb": hexToRgbTriplet(strong),
    "--accent-text-rgb": hexToRgbTriplet(text),
    "--accent-ink": theme === "light" && TOO_LIGHT_TO_READ.has(accent.id) ? strong : text,
    "--accent-soft": theme === "dark" ? accent.soft.replace("0.09", "0.18") : accent.soft,
    "--accent-label":
      theme === "dark" && TOO_LIGHT_FOR_WHITE.has(accent.id) ? "#1A1410" : "#FFFFFF",
    "--text-on-accent": "#FFFFFF",
    "--text-on-accent-rgb": "255 255 255",
  };
}

/** Text in these colours has a contrast below 4.5:1 on their own pale background, so it gets the strong shade. */
const TOO_LIGHT_TO_READ = new Set(["green", "teal", "amber", "cyan", "magenta"]);

/** White text has a contrast below 3:1 on these in the dark theme, so buttons get dark text. */
const TOO_LIGHT_FOR_WHITE = new Set(["green", "teal", "amber", "cyan"]);

/** Returns "185 28 28" for "#B91C1C". */
export function hexToRgbTriplet(hex: string): string {
  const digits = hex.replace("#", "");
  const full = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits.slice(0, 6);
  if (!/^[0-9a-f]{6}$/i.test(full)) return "185 28 28";
  return [0, 2, 4].map((at) => Number.parseInt(full.slice(at, at + 2), 16)).join(" ");
}

function setVariables(variables: Record<string, string>): void {
  for (const [name, value] of Object.entries(variables)) {
    document.documentElement.style.setProperty(name, value);
  }
}
