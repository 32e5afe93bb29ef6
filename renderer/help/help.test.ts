import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { PAGES } from "../app/pages.ts";
import { SETTINGS_SECTIONS } from "../app/settings-sections.ts";
import { pageExists } from "../stores/pages.ts";
import { articleAbout } from "../ui/help.tsx";
import { allArticles, findArticle, parseArticles } from "./articles.ts";
import { ICONS } from "./icons.ts";

const root = join(import.meta.dirname, "../..");

test("the help text is split at the headings of articles only", () => {
  const text = [
    "# Help",
    "Not shown.",
    "## Article 7 — Frequently asked questions ",
    "First.",
    "## Article 8 - Not a heading",
    "## Article — Nor this",
    "## Article 2 — Réglages & more!",
    "",
  ];
  const articles = [
    {
      slug: "faq",
      title: "Frequently asked questions",
      content: "First.\n## Article 8 - Not a heading\n## Article — Nor this",
    },
    { slug: "r-glages-and-more", title: "Réglages & more!", content: "" },
  ];
  expect(parseArticles(text.join("\n"))).toEqual(articles);
  const fromWindows = parseArticles(text.join("\r\n"));
  expect(fromWindows.map(({ title }) => title)).toEqual(articles.map(({ title }) => title));
  expect(parseArticles("Nothing")).toEqual([]);
});

test("each slug that links may use has an article", () => {
  expect(
    allArticles()
      .map(({ slug }) => slug)
      .sort(),
  ).toEqual(Object.keys(ICONS).sort());
  expect(findArticle("twilio")?.title).toBe("Phone & SMS");
  expect(findArticle("privacy")?.content).not.toMatch(/^# /m);
  expect(findArticle("gone")).toBeUndefined();
});

test("each page and each section of the settings has an article", () => {
  const routes = [
    ...PAGES.filter(({ title }) => title).map(({ routes }) => routes[0]),
    ...SETTINGS_SECTIONS.map(({ id }) => `/settings/${id}`),
  ];
  expect(routes.filter((route) => !articleAbout(route))).toEqual([]);
});

test.each(allArticles())("$title has working links, and its bold names exist", (article) => {
  const links = [...article.content.matchAll(/\]\((\/[^)]*)\)/g)].map(([, link = ""]) => link);
  const exists = (link: string) =>
    link.startsWith("/help/") ? findArticle(link.slice("/help/".length)) : pageExists(link);
  expect(links.filter((link) => !exists(link))).toEqual([]);

  // Bold text before a colon, and bold sentences, are emphasis. All other bold texts name something on the screen.
  const bold = [...article.content.matchAll(/\*\*([^*]+)\*\*(:?)/g)];
  const names = bold.flatMap(([, text = "", colon]) =>
    colon || text.endsWith(".") ? [] : text.split(" → "),
  );
  expect(names.filter((text) => !isOnScreen(text))).toEqual([]);
});

let sources: string | undefined;

/** Checks whether a text in the source code of the window begins with `name`. */
function isOnScreen(name: string): boolean {
  sources ??= globSync("{renderer,domain,service/onboarding}/**/*.{ts,tsx}", { cwd: root })
    .filter((file) => !/\.test\.tsx?$/.test(file))
    .map((file) => readFileSync(join(root, file), "utf8"))
    .join("\n")
    .replace(/\s+/g, " ");
  return [..."\"'`>}"].some((before) =>
    [before, `${before} `].some((start) => sources?.includes(start + name)),
  );
}
