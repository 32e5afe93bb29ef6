/** From a click to what it paints: every route of every page, its tabs, and the dialogs named below. */
import { join } from "node:path";
import type { Figure } from "../bench.ts";
import type { Program } from "./program.ts";

/** What else runs on the computer disturbs: the best of a few tries is the program's own. */
const TRIES = 3;
const MOST = 100;
/** Nothing changed for so long, and nothing says that it loads: the page stands. */
const QUIET = 250;

// By a path that the types of this side don't follow: they know no page.
const table = join(import.meta.dirname, "../../renderer/app/pages.ts");
const { PAGES }: { PAGES: { routes: string[]; load?: unknown }[] } = await import(table);

/** The buttons that open one, by the route of their page. */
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
    // It was open, or is the same page.
    if (took === 0) return;
    figures.set(name, Math.min(took, figures.get(name) ?? Number.POSITIVE_INFINITY));
  };
  const routes = PAGES.flatMap(({ routes, load }) => (load ? routes : []));
  for (let i = 0; i < TRIES; i++) {
    for (const route of routes) {
      const path = await inPage<string>(existing(route));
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
  return [...figures].map(([name, value]) => ({ name, value, most: MOST, unit: "ms" }));
}

const TABS = `document.querySelectorAll("main [role=tab]")`;

/** The route with a record that there is: `/deals/:id` shows the first of `api.deals.list()`. */
function existing(route: string): string {
  const [, area] = route.split("/");
  if (!route.includes(":")) return JSON.stringify(route);
  return `(async () => {
    const reply = await api.${area}.list({ limit: 1 });
    const list = Array.isArray(reply) ? reply : Object.values(reply).find(Array.isArray);
    if (!list?.length) throw new Error("The example account needs some ${area}, for the page ${route}.");
    return "${route}".replace(/:\\w+/, list[0].id);
  })()`;
}

/** Milliseconds until what the act changed is on the screen. */
const untilPainted = (act: string) => `(async () => {
  const follow = (path) => {
    const link = document.querySelector('a[href="#' + path + '"]') ?? document.createElement("a");
    link.href = "#" + path;
    document.body.contains(link) || document.body.append(link);
    link.click();
  };
  const press = (name) => [...document.querySelectorAll("main button")]
    .find((one) => [one.textContent, one.ariaLabel].includes(name)).click();
  const escape = () => document.activeElement.dispatchEvent(
    new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));

  const start = performance.now();
  let changed = start;
  let painted = start;
  const afterPaint = new MessageChannel();
  afterPaint.port1.onmessage = () => (painted = performance.now());
  const watch = new MutationObserver((changes) => {
    // Counts beside the pages come when they like.
    if (changes.every(({ target }) => target.parentElement?.closest("nav"))) return;
    changed = performance.now();
    requestAnimationFrame(() => afterPaint.port2.postMessage(null));
  });
  watch.observe(document.body, { subtree: true, childList: true, characterData: true });
  ${act};
  const isLoading = () => document.querySelector('main [aria-label="Loading…"]') ||
    document.querySelector("main").textContent.includes("Loading…");
  while (performance.now() - changed < ${QUIET} || isLoading()) await new Promise((done) => setTimeout(done, 20));
  watch.disconnect();
  return painted - start;
})()`;
