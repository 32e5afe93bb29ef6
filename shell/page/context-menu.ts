/**
 * Draws a menu without moving the focus, because the editing commands need it. Like `startPage`, it is sent as text, so
 * it can't use anything outside itself.
 */
import type { FromPage, MenuEntry } from "./messages.ts";

export function showContextMenu(
  entries: MenuEntry[],
  at: { x: number; y: number },
  choose: (message: FromPage) => void,
): void {
  const host = document.createElement("div");
  host.popover = "manual";
  const menu = document.createElement("div");
  menu.role = "menu";
  const style = document.createElement("style");
  style.textContent = `
    :host { position: fixed; inset: auto; border: 0; padding: 0; background: none; overflow: visible; pointer-events: auto; }
    [role=menu] { min-width: 180px; padding: 4px; border-radius: var(--r, 6px); background: var(--float, #fff);
      box-shadow: var(--shadow-float, 0 12px 28px -6px #0003, 0 0 0 1px #0002); color: var(--ink, #231e1a);
      font: 13px/32px "Hanken Grotesk Variable", system-ui, sans-serif; user-select: none; }
    [role=menuitem] { padding: 0 10px; border-radius: var(--r-sm, 4px); white-space: nowrap; cursor: pointer; }
    [role=menuitem].at { background: var(--fill, #f2eee9); }
    [aria-disabled=true] { opacity: 0.4; cursor: default; }
    [role=separator] { height: 1px; margin: 4px 0; background: var(--line, #eae5df); }`;
  host.attachShadow({ mode: "open" }).append(style, menu);

  const items: { row: HTMLElement; run(): void }[] = [];
  for (const entry of entries) {
    const row = menu.appendChild(document.createElement("div"));
    row.role = entry ? "menuitem" : "separator";
    if (!entry) continue;
    row.textContent = entry.label;
    row.ariaDisabled = String(entry.disabled ?? false);
    if (entry.disabled) continue;
    const run = () => {
      close();
      if ("copyText" in entry.action) void navigator.clipboard.writeText(entry.action.copyText);
      else choose(entry.action);
    };
    const item = { row, run };
    items.push(item);
    row.addEventListener("pointerenter", () => mark(item));
    row.addEventListener("click", run);
  }

  let marked: (typeof items)[number] | undefined;
  function mark(item: typeof marked): void {
    marked?.row.classList.remove("at");
    item?.row.classList.add("at");
    marked = item;
  }
  function step(by: 1 | -1): void {
    const from = marked ? items.indexOf(marked) : by === 1 ? -1 : 0;
    mark(items.at((from + by) % items.length));
  }

  const listening = new AbortController();
  const everywhere = { capture: true, signal: listening.signal };
  function close(): void {
    listening.abort();
    host.remove();
  }
  addEventListener(
    "keydown",
    (event) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      if (event.key === "ArrowDown") step(1);
      else if (event.key === "ArrowUp") step(-1);
      else if (event.key === "Enter") marked?.run();
      else if (event.key === "Escape" || event.key === "Tab") close();
    },
    everywhere,
  );
  addEventListener("pointerdown", (event) => event.target !== host && close(), everywhere);
  for (const type of ["blur", "resize"]) {
    addEventListener(type, (event) => event.target === window && close(), everywhere);
  }
  // A dialog below the menu would close at a click outside itself, and a click would also move the focus.
  for (const type of ["pointerdown", "mousedown", "contextmenu"]) {
    host.addEventListener(type, (event) => {
      event.preventDefault();
      event.stopPropagation();
    });
  }

  document.documentElement.append(host);
  host.showPopover();
  const { width, height } = menu.getBoundingClientRect();
  host.style.left = `${Math.max(4, Math.min(at.x, innerWidth - width - 4))}px`;
  host.style.top = `${at.y + height > innerHeight - 4 ? Math.max(4, at.y - height) : at.y}px`;
}
