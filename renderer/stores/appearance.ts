/** Theme, accent colour and corners. Stored on this computer, and in the account except for the corners. */
import { toast } from "sonner";
import { create } from "zustand";
import type { Appearance } from "../../domain/api/settings.ts";
import {
  ACCENTS_BY_ID,
  applyAccent,
  applyRadius,
  DEFAULT_ACCENT,
  RADIUS_PRESETS,
  type Radius,
  type Theme,
} from "../theme/accents.ts";

interface AppearanceState {
  theme: Theme;
  accent: string;
  radius: Radius;
  sidebarCollapsed: boolean;
  setTheme: (theme: Theme) => void;
  toggleTheme: () => void;
  setAccent: (accent: string) => void;
  setRadius: (radius: Radius) => void;
  setSidebarCollapsed: (sidebarCollapsed: boolean) => void;
  /** Applies the settings of this computer. */
  hydrate: (settings: Record<string, string | null>) => void;
  /** Applies the settings of the account, and stores them on this computer too. */
  applyFromAccount: (chosen: { theme?: Theme; accent?: string }) => void;
}

const LEGACY_ACCENTS = ["rust", "mono"];

export const useAppearanceStore = create<AppearanceState>()((set, get) => ({
  theme: "light",
  accent: DEFAULT_ACCENT,
  radius: "regular",
  sidebarCollapsed: false,

  setTheme(theme) {
    set({ theme });
    show(get());
    keepHere("theme", theme);
    keepInAccount({ theme });
  },
  toggleTheme: () => get().setTheme(get().theme === "light" ? "dark" : "light"),
  setAccent(accent) {
    set({ accent });
    show(get());
    keepHere("accent", accent);
    keepInAccount({ accent });
  },
  setRadius(radius) {
    set({ radius });
    applyRadius(radius);
    keepHere("radius", radius);
  },
  setSidebarCollapsed: (sidebarCollapsed) => set({ sidebarCollapsed }),

  hydrate({ theme, accent, radius }) {
    if (accent && LEGACY_ACCENTS.includes(accent)) keepHere("accent", DEFAULT_ACCENT);
    set({
      theme: theme === "dark" ? "dark" : "light",
      accent: accent && ACCENTS_BY_ID.has(accent) ? accent : DEFAULT_ACCENT,
      radius: radius && Object.hasOwn(RADIUS_PRESETS, radius) ? (radius as Radius) : "regular",
    });
    show(get());
    applyRadius(get().radius);
  },
  applyFromAccount({ theme, accent }) {
    const validAccent = accent && ACCENTS_BY_ID.has(accent) ? accent : get().accent;
    set({ theme: theme ?? get().theme, accent: validAccent });
    show(get());
    if (theme) keepHere("theme", theme);
    if (accent) keepHere("accent", validAccent);
  },
}));

function show(state: AppearanceState): void {
  draw(state);
  localStorage.setItem("hv.theme", state.theme);
}

function draw({ theme, accent }: Pick<AppearanceState, "theme" | "accent">): void {
  document.documentElement.dataset.theme = theme;
  applyAccent(accent, theme);
}

/** The text of the dark theme would be hard to read on white paper. */
export function printInLight(): void {
  addEventListener("beforeprint", () => draw({ ...useAppearanceStore.getState(), theme: "light" }));
  addEventListener("afterprint", () => draw(useAppearanceStore.getState()));
}

async function keepHere(key: "theme" | "accent" | "radius", value: string): Promise<void> {
  try {
    await window.api?.settings.set(key, value);
  } catch {
    // The choice is kept until the window closes.
  }
}

async function keepInAccount(choice: Partial<Appearance>): Promise<void> {
  // The preview has no account.
  if (!window.api?.appearance?.save) return;
  try {
    await window.api.appearance.save(choice);
  } catch {
    toast.error(
      "Saved on this computer, but not to your account. It will not follow you to other devices yet.",
    );
  }
}
