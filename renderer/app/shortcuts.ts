/**
 * The keys that work on every page. A page marks its main search field with `data-search-input`, its create button
 * with `data-new-action` and its select-all control with `data-select-all`; the first in the document counts.
 */
import { useEffect } from "react";
import { useAppearanceStore } from "../stores/appearance.ts";
import { useRootStore } from "../stores/window.ts";
import { useConfirmStore } from "../ui/confirm.ts";
import { isDialogOpen } from "../ui/modal.tsx";

export type Shortcut = "palette" | "search" | "new" | "select-all" | "theme";

type Keys = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey">;

/** `typing` tells that the key went to a field. */
export function shortcutOf(keys: Keys, typing: boolean): Shortcut | null {
  // Some keyboards write "\" with AltGr, which also reports Ctrl.
  if (keys.altKey) return null;
  if (!keys.ctrlKey && !keys.metaKey) return keys.key === "/" && !typing ? "search" : null;
  // Caps Lock makes capitals of them.
  const key = keys.shiftKey ? keys.key : keys.key.toLowerCase();
  if (key === "k") return "palette";
  if (key === "f") return "search";
  if (key === "n") return "new";
  if (key === "a" && !typing) return "select-all";
  if (key === "\\") return "theme";
  return null;
}

export function useShortcuts(): void {
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      const shortcut = shortcutOf(event, isTyping(event.target));
      // A key that is held down counts once.
      if (shortcut && (event.repeat || run(shortcut))) event.preventDefault();
    };
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}

/** Whether the key has done something; otherwise it keeps its own meaning. */
function run(shortcut: Shortcut): boolean {
  if (shortcut === "theme") {
    useAppearanceStore.getState().toggleTheme();
    return true;
  }
  closeMenu();
  if (shortcut === "palette") {
    // A question wants its answer first.
    if (useConfirmStore.getState().pending) return true;
    useRootStore.setState(({ paletteOpen }) => ({ paletteOpen: !paletteOpen }));
    return true;
  }
  // These mean the page, which rests while a dialog lies over it.
  if (isDialogOpen()) return false;
  const marks = {
    search: "data-search-input",
    new: "data-new-action",
    "select-all": "data-select-all",
  };
  const target = document.querySelector<HTMLElement>(`[${marks[shortcut]}]`);
  if (!target) return false;
  if (shortcut === "search") {
    target.focus();
    if (target instanceof HTMLInputElement) target.select();
  } else target.click();
  return true;
}

/** It would lie over the dialog that comes. */
function closeMenu(): void {
  const menu = document.querySelector('[role="menu"]');
  menu?.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
}

const NOT_TEXT = ["checkbox", "radio", "button", "submit", "range", "color", "file"];

function isTyping(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !NOT_TEXT.includes(target.type);
  return (
    target instanceof HTMLTextAreaElement || (target as HTMLElement).isContentEditable === true
  );
}
