/** The choices a person has over the look (accent, corners, light or dark), and how they reach the page. */

export type Theme = "light" | "dark";
export type Radius = keyof typeof RADIUS_PRESETS;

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

const accent = (
  id: string,
  name: string,
  color: string,
  strong: string,
  dark: string,
  darkStrong: string,
  darkText: string,
): Accent => {
  const soft = `rgba(${hexToRgbTriplet(color).replaceAll(" ", ",")},0.09)`;
  return { id, name, color, strong, soft, dark, darkStrong, darkText };
};

export const ACCENTS: readonly Accent[] = [
  accent("brick", "Brick", "#B91C1C", "#991B1B", "#DC2626", "#EF4444", "#F87171"),
  accent("blue", "Blue", "#2563EB", "#1D4ED8", "#3B82F6", "#60A5FA", "#93C5FD"),
  accent("green", "Green", "#059669", "#047857", "#10B981", "#34D399", "#6EE7B7"),
  accent("purple", "Purple", "#7C3AED", "#6D28D9", "#8B5CF6", "#A78BFA", "#C4B5FD"),
  accent("teal", "Teal", "#0D9488", "#0F766E", "#14B8A6", "#2DD4BF", "#5EEAD4"),
  accent("amber", "Amber", "#D97706", "#B45309", "#F59E0B", "#FBBF24", "#FCD34D"),
  accent("cyan", "Cyan", "#0891B2", "#0E7490", "#06B6D4", "#22D3EE", "#67E8F9"),
  accent("magenta", "Magenta", "#DB2777", "#BE185D", "#EC4899", "#F472B6", "#F9A8D4"),
  accent("navy", "Navy", "#1E40AF", "#1E3A8A", "#4F6BED", "#7C8FF5", "#A5B4FC"),
  accent("slate", "Slate", "#475569", "#334155", "#7C8BA0", "#9AA9BC", "#BAC5D4"),
  accent("graphite", "Graphite", "#3F3F46", "#27272A", "#8A8A96", "#A6A6B0", "#C7C7CE"),
  accent("pine", "Pine", "#166534", "#14532D", "#2F8F4E", "#4CAF6A", "#86D89B"),
];

export const ACCENTS_BY_ID: Readonly<Record<string, Accent | undefined>> = Object.fromEntries(
  ACCENTS.map((entry) => [entry.id, entry]),
);

export const RADIUS_PRESETS = {
  sharp: { "--r-sm": "2px", "--r": "3px", "--r-lg": "4px" },
  regular: { "--r-sm": "4px", "--r": "6px", "--r-lg": "8px" },
  rounded: { "--r-sm": "6px", "--r": "10px", "--r-lg": "14px" },
} as const;

/** The dark theme's partner of an accent colour, which tags and saved views use too. */
export function darkAccentColour(color: string): string | undefined {
  return ACCENTS.find((entry) => entry.color.toLowerCase() === color.toLowerCase())?.dark;
}

export function applyTheme(theme: Theme): void {
  document.documentElement.dataset.theme = theme;
}

export function applyAccent(id: string, theme: Theme): void {
  setVariables(accentVariables(id, theme));
}

export function applyRadius(radius: string): void {
  setVariables(RADIUS_PRESETS[radius as Radius] ?? RADIUS_PRESETS.regular);
}

export function accentVariables(id: string, theme: Theme): Record<`--${string}`, string> {
  const chosen = ACCENTS_BY_ID[id] ?? (ACCENTS[0] as Accent);
  const [color, strong, text, soft] =
    theme === "dark"
      ? [chosen.dark, chosen.darkStrong, chosen.darkText, chosen.soft.replace("0.09", "0.18")]
      : [chosen.color, chosen.strong, chosen.color, chosen.soft];
  return {
    "--accent": color,
    "--accent-strong": strong,
    "--accent-text": text,
    "--accent-rgb": hexToRgbTriplet(color),
    "--accent-strong-rgb": hexToRgbTriplet(strong),
    "--accent-text-rgb": hexToRgbTriplet(text),
    "--accent-soft": soft,
    "--accent-ink": theme === "light" && TOO_LIGHT_TO_READ.has(chosen.id) ? strong : text,
    "--text-on-accent": "#FFFFFF",
    "--text-on-accent-rgb": "255 255 255",
  };
}

/** Accents below 4.5:1 as text on their own soft tint; words take the strong shade there. */
const TOO_LIGHT_TO_READ = new Set(["green", "teal", "amber", "cyan", "magenta"]);

/** "#B91C1C" as "185 28 28"; what can't be read counts as brick. */
export function hexToRgbTriplet(color: string): string {
  const short = /^#?([0-9a-f])([0-9a-f])([0-9a-f])$/i.exec(color);
  const digits = short
    ? short
        .slice(1)
        .map((digit) => digit + digit)
        .join("")
    : color.replace("#", "").slice(0, 6);
  if (!/^[0-9a-f]{6}$/i.test(digits)) return "185 28 28";
  return [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16)).join(" ");
}

function setVariables(variables: Readonly<Record<string, string>>): void {
  for (const [name, value] of Object.entries(variables)) {
    document.documentElement.style.setProperty(name, value);
  }
}
