import { Moon, Search, Sun } from "lucide-react";
import { useLocation } from "react-router";
import { useAppearanceStore } from "../../stores/appearance.ts";
import { titleOf } from "../../stores/pages.ts";
import { openPalette } from "../../stores/window.ts";
import { buttonClass } from "../../ui/button.tsx";
import { shortcut } from "../../ui/shortcut.ts";

export function TopBar() {
  const { theme, toggleTheme } = useAppearanceStore();
  const path = useLocation().pathname;
  const other = theme === "dark" ? "light" : "dark";
  const Icon = theme === "dark" ? Sun : Moon;
  const label = `Switch to ${other} mode`;
  return (
    <header className="flex h-12 shrink-0 items-center gap-1 px-(--content-inset)">
      <span className="flex-1 truncate text-muted">{titleOf(path) ?? "Halvery"}</span>
      <button
        type="button"
        aria-label={label}
        title={`${label}  ${shortcut("\\").replace(" ", "+")}`}
        onClick={toggleTheme}
        className={`${buttonClass("ghost", "sm")} w-7 px-0!`}
      >
        <Icon size={16} />
      </button>
      <button
        type="button"
        onClick={openPalette}
        className={`${buttonClass("ghost", "sm")} -mr-2.5`}
      >
        <Search size={16} />
        Search
      </button>
    </header>
  );
}
