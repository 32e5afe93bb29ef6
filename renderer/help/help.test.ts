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

test("a text is cut at its article headings only", () => {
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

test("each name under which links lead to an article has one", () => {
  expect(
    allArticles()
      .map(({ slug }) => slug)
      .sort(),
  ).toEqual(Object.keys(ICONS).sort());
  expect(findArticle("twilio")?.title).toBe("Phone & SMS");
  expect(findArticle("privacy")?.content).not.toMatch(/^# /m);
  expect(findArticle("gone")).toBeUndefined();
});

test("each page and section is explained somewhere", () => {
  const routes = [
    ...PAGES.filter(({ title }) => title).map(({ routes }) => routes[0]),
    ...SETTINGS_SECTIONS.map(({ id }) => `/settings/${id}`),
  ];
  expect(routes.filter((route) => !articleAbout(route))).toEqual([]);
});

test.each(allArticles())("$title leads to what exists, in the program's own words", (article) => {
  const links = [...article.content.matchAll(/\]\((\/[^)]*)\)/g)].map(([, link = ""]) => link);
  const isThere = (link: string) =>
    link.startsWith("/help/") ? findArticle(link.slice("/help/".length)) : pageExists(link);
  expect(links.filter((link) => !isThere(link))).toEqual([]);

  // What leads in a line or is a sentence is emphasis. All else in bold is to be found on the screen.
  const bold = [...article.content.matchAll(/\*\*([^*]+)\*\*(:?)/g)];
  const words = bold.flatMap(([, text = "", colon]) =>
    colon || text.endsWith(".") ? [] : text.split(" → "),
  );
  expect(words.filter((text) => !isOnScreen(text))).toEqual([]);
});

let screens: string | undefined;

/** Whether a text in the sources of the page begins so. */
function isOnScreen(words: string): boolean {
  screens ??= globSync("{renderer,domain,service/onboarding}/**/*.{ts,tsx}", { cwd: root })
    .filter((file) => !/\.test\.tsx?$/.test(file))
    .map((file) => readFileSync(join(root, file), "utf8"))
    .join("\n")
    .replace(/\s+/g, " ");
  return [..."\"'`>}"].some((before) =>
    [before, `${before} `].some((start) => screens?.includes(start + words)),
  );
}
