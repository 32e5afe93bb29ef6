import type { MenuEntry, MenuTarget } from "../../shell/page/messages.ts";

/** All other permissions are denied. Calls need the microphone. */
export const WINDOW_PERMISSIONS = ["microphone", "camera", "clipboard-write"];

const EXTERNAL_LINK_SCHEMES = ["https:", "http:", "tel:", "mailto:", "sms:"];

/** All other links do nothing. */
export function isExternalLink(url: string): boolean {
  return EXTERNAL_LINK_SCHEMES.some((scheme) => url.toLowerCase().startsWith(scheme));
}

/** Checks an address from a reply before the browser opens it. */
export function isWebAddress(url: unknown): boolean {
  return ["https:", "http:"].includes(URL.parse(String(url))?.protocol ?? "");
}

export function contextMenu(target: MenuTarget, development: boolean): MenuEntry[] {
  const { linkUrl, editable, selection } = target;
  const selected = selection.trim() !== "";
  const menu: MenuEntry[] = [];
  if (linkUrl) menu.push(...linkEntries(linkUrl), null);
  if (editable) {
    menu.push(
      { label: "Undo", action: { edit: "undo" } },
      { label: "Redo", action: { edit: "redo" } },
      null,
      { label: "Cut", disabled: !selected, action: { edit: "cut" } },
      { label: "Copy", disabled: !selected, action: { edit: "copy" } },
      { label: "Paste", action: { edit: "paste" } },
      { label: "Select All", action: { edit: "selectAll" } },
    );
  } else if (selected) {
    menu.push(
      { label: "Copy", action: { edit: "copy" } },
      { label: "Select All", action: { edit: "selectAll" } },
    );
  }
  if (development) {
    if (menu.at(-1)) menu.push(null);
    menu.push({ label: "Inspect element", action: { inspect: true } });
  }
  return menu.at(-1) === null ? menu.slice(0, -1) : menu;
}

function linkEntries(url: string): MenuEntry[] {
  if (/^mailto:/i.test(url)) {
    return [{ label: "Copy email address", action: { copyText: url.slice("mailto:".length) } }];
  }
  if (/^tel:/i.test(url)) {
    return [{ label: "Copy phone number", action: { copyText: url.slice("tel:".length) } }];
  }
  return [
    { label: "Open link in browser", action: { openLink: url } },
    { label: "Copy link", action: { copyText: url } },
  ];
}
