/**
 * Every piece of the kit, for people who build screens: `npx vite`, then /gallery.html. The address chooses the
 * look: /gallery.html?theme=dark&accent=blue&radius=rounded.
 */
import "../theme/theme.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { applyAccent, applyRadius, type Radius, type Theme } from "../theme/accents.ts";
import { Gallery } from "./gallery.tsx";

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
    <Gallery look={look} />
  </StrictMode>,
);
