/**
 * The keyboard shortcuts of all pages. A page marks its search field with `data-search-input`, its create button with
 * `data-new-action` and its select-all control with `data-select-all`. The first one in the document is used.
 */
import { useEffect } from "react";
import { useAppearanceStore } from "../stores/appearance.ts";
import { useRootStore } from "../stores/window.ts";
import { useConfirmStore } from "../ui/confirm.ts";
import { isDialogOpen } from "../ui/modal.tsx";

export type Shortcut = "palette" | "search" | "new" | "select-all" | "theme";

type Keys = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey">;

/** `typing` is true if a text field has the focus. */
export function shortcutOf(keys: Keys, typing: boolean): Shortcut | null {
  // Some keyboards write "\" with AltGr, which also reports Ctrl.
  if (keys.altKey) return null;
  if (!keys.ctrlKey && !keys.metaKey) return keys.key === "/" && !typing ? "search" : null;
  // Caps Lock turns the keys into capital letters.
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
      // Run the shortcut once while the key is held down.
      if (shortcut && (event.repeat || run(shortcut))) event.preventDefault();
    };
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}

/** Returns false if the shortcut did nothing. Then the browser handles the key as usual. */
function run(shortcut: Shortcut): boolean {
  if (shortcut === "theme") {
    useAppearanceStore.getState().toggleTheme();
    return true;
  }
  closeMenu();
  if (shortcut === "palette") {
    // The user has to answer an open question first.
    if (useConfirmStore.getState().pending) return true;
    useRootStore.setState(({ paletteOpen }) => ({ paletteOpen: !paletteOpen }));
    return true;
  }
  // The other shortcuts belong to the page, which is inactive while a dialog is open.
  if (isDialogOpen()) return false;
  const attributes = {
    search: "data-search-input",
    new: "data-new-action",
    "select-all": "data-select-all",
  };
  const target = document.querySelector<HTMLElement>(`[${attributes[shortcut]}]`);
  if (!target) return false;
  if (shortcut === "search") {
    target.focus();
    if (target instanceof HTMLInputElement) target.select();
  } else target.click();
  return true;
}

/** An open menu would cover the new dialog. */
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
