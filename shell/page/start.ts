/**
 * The shell's script in the page, which runs before all others. It is sent as text, so it can't use anything outside
 * itself.
 */
import type { FromPage, MenuEntry, MenuTarget, PageSetting, ToPage } from "./messages.ts";

type ShowMenu = (
  entries: MenuEntry[],
  at: { x: number; y: number },
  choose: (message: FromPage) => void,
) => void;

export function startPage(setting: PageSetting, showMenu: ShowMenu): void {
  const socket = new WebSocket(`${location.origin.replace(/^http/, "ws")}${setting.socketPath}`);
  const unsent: string[] = [];
  /** `window.open` is replaced below, so the original is stored here. */
  const openTab = window.open.bind(window);
  const send = (message: FromPage) => {
    const text = JSON.stringify(message);
    if (socket.readyState === WebSocket.OPEN) socket.send(text);
    else unsent.push(text);
  };
  socket.addEventListener("open", () => {
    for (const text of unsent.splice(0)) socket.send(text);
  });
  socket.addEventListener("message", (event) => receive(JSON.parse(event.data) as ToPage));

  reportFocus();
  reportVoiceLog();
  if (setting.ownWindow) {
    // The shell decides what happens on closing (`own-page.ts`).
    addEventListener("beforeunload", (event) => event.preventDefault());
    addEventListener("keydown", stopBrowserKeys, true);
    window.open = (url) => {
      if (url) send({ openLink: new URL(url, location.href).href });
      return null;
    };
    watch(document);
    // Emails are shown in frames without scripts, so their links are handled here.
    document.addEventListener(
      "load",
      ({ target }) => {
        if (target instanceof HTMLIFrameElement && target.contentDocument) {
          watch(target.contentDocument, target);
        }
      },
      true,
    );
  }

  function receive(message: ToPage): void {
    if ("hash" in message) goTo(message.hash);
    else if ("menu" in message) showMenu(message.menu, message, send);
    else if ("newTab" in message) openTab(message.newTab, "_blank", "noopener");
    else if ("download" in message) {
      Object.assign(document.createElement("a"), { href: message.download, download: "" }).click();
    } else chooseAndUpload(message);
  }

  /** Lets the page handle the event first, for example to ask about unsaved text. */
  function goTo(hash: string): void {
    const event = new CustomEvent("shell:go", { detail: hash, cancelable: true });
    if (dispatchEvent(event)) location.hash = hash;
  }

  function reportFocus(): void {
    let last = false;
    const report = () => {
      // When the focus moves into a frame, the window loses it, although the user is still here.
      const focused = document.hasFocus() && document.visibilityState === "visible";
      if (focused !== last) send({ focused });
      last = focused;
    };
    for (const type of ["focus", "blur"]) addEventListener(type, () => setTimeout(report));
    document.addEventListener("visibilitychange", report);
    report();
  }

  function reportVoiceLog(): void {
    for (const level of ["debug", "log", "info", "warn", "error"] as const) {
      const write = console[level];
      console[level] = (...args) => {
        write(...args);
        const text = args
          .map((arg) => (arg instanceof Error ? arg.message : String(arg)))
          .join(" ");
        // 31000 is the general error code of Twilio's voice client.
        if (/^\[voice\]|Twilio|31000/.test(text)) send({ log: text });
      };
    }
  }

  /** Stops keys that would open browser windows, or delete what the user has typed. */
  function stopBrowserKeys(event: KeyboardEvent): void {
    const key = event.key.toLowerCase();
    const command = (event.ctrlKey || event.metaKey) && !event.altKey;
    const reload = key === "f5" || (command && key === "r");
    const tools = key === "f12" || (command && event.shiftKey && ["i", "j", "c"].includes(key));
    const browser =
      ["f1", "f3", "f7"].includes(key) ||
      (event.shiftKey && key === "escape") ||
      (command && ["d", "g", "h", "j", "n", "o", "p", "s", "t", "u", "w"].includes(key)) ||
      (command && event.shiftKey && ["a", "b", "delete", "m"].includes(key));
    if (browser || ((reload || tools) && !setting.development)) event.preventDefault();
  }

  /**
   * Refuses files that are dropped next to an upload area, because the browser would open them in place of the page.
   */
  function refuseStrayFiles(event: DragEvent): void {
    const taken = event.defaultPrevented || (event.target as Element).matches?.("input[type=file]");
    if (taken || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  }

  function watch(page: Document, frame?: HTMLIFrameElement): void {
    // Upload areas of the page handle the event first.
    for (const type of ["dragenter", "dragover", "drop"] as const) {
      page.defaultView?.addEventListener(type, refuseStrayFiles);
    }
    const onLink = (event: MouseEvent) => {
      const link = linkAt(event);
      if (!link || event.defaultPrevented || event.button > 1) return;
      const sameDocument = link.origin === location.origin && link.pathname === location.pathname;
      if (link.hasAttribute("download") || (sameDocument && !frame && event.button === 0)) return;
      event.preventDefault();
      if (!sameDocument) send({ openLink: link.href });
    };
    page.addEventListener("click", onLink);
    page.addEventListener("auxclick", onLink);
    page.addEventListener("contextmenu", (event) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      const corner = frame?.getBoundingClientRect();
      send({
        menuAt: {
          x: event.clientX + (corner?.x ?? 0),
          y: event.clientY + (corner?.y ?? 0),
          linkUrl: linkAt(event)?.href ?? null,
          ...textAt(event, page),
        },
      });
    });
  }

  function linkAt(event: MouseEvent): HTMLAnchorElement | null {
    return (event.target as Element).closest?.<HTMLAnchorElement>("a[href]") ?? null;
  }

  function textAt(event: MouseEvent, page: Document): Pick<MenuTarget, "editable" | "selection"> {
    const field = (event.target as Element).closest?.<HTMLInputElement>(
      "input, textarea, [contenteditable]",
    );
    const typed = field && "value" in field && typeof field.selectionStart === "number";
    return {
      editable: Boolean(
        field && (typed ? !field.readOnly && !field.disabled : field.isContentEditable),
      ),
      selection: typed
        ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
        : String(page.getSelection() ?? ""),
    };
  }

  function chooseAndUpload({
    upload,
    accept,
    multiple,
  }: Extract<ToPage, { upload: string }>): void {
    const input = Object.assign(document.createElement("input"), {
      type: "file",
      accept,
      multiple,
    });
    const done = async (files: File[]) => {
      for (const file of files) {
        await fetch(`${upload}?name=${encodeURIComponent(file.name)}`, {
          method: "POST",
          body: file,
        });
      }
      await fetch(upload, { method: "DELETE" });
    };
    input.addEventListener("change", () => void done([...(input.files ?? [])]));
    input.addEventListener("cancel", () => void done([]));
    input.click();
  }
}
