/** Measures the time from a click until the result is drawn, for all pages, their tabs, and some dialogs. */
import { join } from "node:path";
import type { Figure } from "../bench.ts";
import type { Program } from "./program.ts";

/** Other programs can slow down a try, so only the fastest counts. */
const TRIES = 3;
const LIMIT_MS = 100;
/** A page counts as finished if nothing has changed for this time and nothing is loading. */
const QUIET_MS = 250;

// The path is a variable, because this project's types don't include pages.
const table = join(import.meta.dirname, "../../renderer/app/pages.ts");
const { PAGES }: { PAGES: { routes: string[]; load?: unknown }[] } = await import(table);

/** The longest wait for a page. */
const TIMEOUT_MS = 5_000;

/**
 * The functions that list the records of a route. By default, the first part of the route names it: `api.deals.list()`.
 */
const LIST_FUNCTIONS: Record<string, string> = {
  "/campaigns/forms/:id": "forms",
  "/documents/:id": "documents.requests",
  "/documents/templates/:id": "documents.templates",
};

/** Names of buttons that open dialogs, by the route of their page. */
const DIALOGS: Record<string, string[]> = {
  "/contacts": ["New contact", "Import"],
  "/contacts/:id": ["Email", "Book", "Edit"],
  "/companies": ["New company"],
  "/deals": ["New deal"],
  "/tasks": ["Task", "Book a meeting"],
  "/bookings": ["New meeting"],
  "/sms": ["New"],
  "/inbox": ["New"],
  "/time": ["Log time"],
};

export async function pageFigures({ inPage }: Program): Promise<Figure[]> {
  const figures = new Map<string, number>();
  const measure = async (name: string, script: string) => {
    const took = await inPage<number>(script);
    // The dialog was open already, or the link leads to the same page.
    if (took === 0) return;
    figures.set(name, Math.min(took, figures.get(name) ?? Number.POSITIVE_INFINITY));
  };
  const routes = new Map<string, string>();
  for (const route of PAGES.flatMap(({ routes, load }) => (load ? routes : []))) {
    const path = await inPage<string | null>(pathOf(route));
    if (path) routes.set(route, path);
    else console.warn(`Not measured, as the example account has no such record: ${route}`);
  }
  for (let i = 0; i < TRIES; i++) {
    for (const [route, path] of routes) {
      await measure(`the page ${route}`, untilPainted(`follow("${path}")`));
      const tabs = await inPage<string[]>(`[...${TABS}].map((tab) => tab.textContent)`);
      for (const [place, tab] of tabs.entries()) {
        const name = tab.replace(/\d+$/, "");
        await measure(`its tab ${name} (${route})`, untilPainted(`${TABS}[${place}].click()`));
      }
      for (const name of DIALOGS[route] ?? []) {
        await measure(`its dialog "${name}" (${route})`, untilPainted(`press("${name}")`));
        await inPage(untilPainted("escape()"));
      }
    }
  }
  return [...figures].map(([name, value]) => ({ name, value, most: LIMIT_MS, unit: "ms" }));
}

const TABS = `document.querySelectorAll("main [role=tab]")`;

/** Returns the route with the id of an existing record, or null. */
function pathOf(route: string): string {
  if (!route.includes(":")) return JSON.stringify(route.replace("/*", ""));
  return `(async () => {
    const reply = await api.${LIST_FUNCTIONS[route] ?? route.split("/")[1]}.list({ limit: 1 });
    const list = Array.isArray(reply) ? reply : Object.values(reply).find(Array.isArray);
    return list?.length ? "${route}".replace(/:\\w+/, list[0].id) : null;
  })()`;
}

/** Returns the milliseconds until everything that the action changes is drawn. */
const untilPainted = (act: string) => `(async () => {
  const follow = (path) => {
    const link = document.querySelector('a[href="#' + path + '"]') ?? document.createElement("a");
    link.href = "#" + path;
    document.body.contains(link) || document.body.append(link);
    link.click();
  };
  const press = (name) => {
    const button = [...document.querySelectorAll("main button")]
      .find((one) => [one.textContent, one.ariaLabel].includes(name));
    if (!button) throw new Error("There is no button " + name + " on " + location.hash);
    button.click();
  };
  const escape = () => document.activeElement.dispatchEvent(
    new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));

  const start = performance.now();
  let changed = start;
  let painted = start;
  const afterPaint = new MessageChannel();
  afterPaint.port1.onmessage = () => (painted = performance.now());
  const watch = new MutationObserver((changes) => {
    // The counts in the sidebar can change at any time.
    if (changes.every(({ target }) => target.parentElement?.closest("nav"))) return;
    changed = performance.now();
    requestAnimationFrame(() => afterPaint.port2.postMessage(null));
  });
  watch.observe(document.body, { subtree: true, childList: true, characterData: true });
  ${act};
  const isLoading = () => document.querySelector('main [aria-label="Loading…"]') ||
    document.querySelector("main").textContent.includes("Loading…");
  const isLate = () => performance.now() - start > ${TIMEOUT_MS};
  while ((performance.now() - changed < ${QUIET_MS} || isLoading()) && !isLate()) {
    await new Promise((done) => setTimeout(done, 20));
  }
  watch.disconnect();
  return isLoading() ? ${TIMEOUT_MS} : painted - start;
})()`;
