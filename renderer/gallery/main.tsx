/**
 * Shows every component of the UI kit, for people who build screens. Start `npx vite`, and open /gallery.html or
 * /gallery.html?theme=dark&accent=blue&radius=rounded.
 */
import "../app/pages.ts";
import "../theme/theme.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import type { Bridge } from "../../bridge/contract/index.ts";
import { applyAccent, applyRadius, type Radius, type Theme } from "../theme/accents.ts";
import { Gallery } from "./gallery.tsx";

// A fake bridge with the few calls that the components in the gallery make.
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

const query = new URLSearchParams(location.search);
const look = {
  theme: (query.get("theme") ?? "light") as Theme,
  accent: query.get("accent") ?? "brick",
  radius: (query.get("radius") ?? "regular") as Radius,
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
