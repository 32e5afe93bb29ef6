/**
 * Every piece of the kit, for people who build screens: `npx vite`, then /gallery.html. The address chooses the
 * look: /gallery.html?theme=dark&accent=blue&radius=rounded.
 */
import "../app/pages.ts";
import "../theme/theme.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import type { Bridge } from "../../bridge/contract/index.ts";
import { applyAccent, applyRadius, type Radius, type Theme } from "../theme/accents.ts";
import { Gallery } from "./gallery.tsx";

// Stands in for the bridge, as far as the pieces here ask for anything.
window.api ??= {
  tags: {
    list: async () => [
      { id: "1", name: "Trade", color: "#2563EB" },
      { id: "2", name: "Stairs", color: "#D97706" },
    ],
    create: async (tag: object) => ({ id: crypto.randomUUID(), ...tag }),
  },
  dashboard: { setupChecklist: async () => ({ items: [], capabilities: {} }) },
} as unknown as Bridge;

const chosen = new URLSearchParams(location.search);
const look = {
  theme: (chosen.get("theme") ?? "light") as Theme,
  accent: chosen.get("accent") ?? "brick",
  radius: (chosen.get("radius") ?? "regular") as Radius,
};
document.documentElement.dataset.theme = look.theme;
applyAccent(look.accent, look.theme);
applyRadius(look.radius);

createRoot(document.getElementById("root") as HTMLElement).render(
  <StrictMode>
    <MemoryRouter>
      <Gallery look={look} />
    </MemoryRouter>
  </StrictMode>,
);
