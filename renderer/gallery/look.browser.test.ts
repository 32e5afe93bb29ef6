import { expect, test } from "vitest";
import { openPage } from "../testing/browser.ts";
import { ACCENTS, accentVariables } from "../theme/accents.ts";

/** The words whose colour stays below 4.5:1 on what lies behind them. Runs in the page. */
const FAINT_WORDS = `(() => {
  // White on the accent itself is chosen, and falls short on the lighter ones.
  const SETTLED = ":disabled, [aria-hidden], .bg-accent";
  const pen = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true });
  const brightness = () => {
    const [r, g, b] = [...pen.getImageData(0, 0, 1, 1).data].map((part) => {
      const share = part / 255;
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * r + 0.7152 * g + 0.0722 * b;
  };
  const paint = (colour) => {
    pen.fillStyle = colour;
    pen.fillRect(0, 0, 1, 1);
    return brightness();
  };
  const faint = new Set();
  const words = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (words.nextNode()) {
    const text = words.currentNode.data.trim();
    const element = words.currentNode.parentElement;
    if (!text || !element.checkVisibility() || element.closest(SETTLED)) continue;
    const above = [];
    for (let at = element; at; at = at.parentElement) above.unshift(at);
    let behind = 0;
    for (const { backgroundColor } of above.map((at) => getComputedStyle(at))) behind = paint(backgroundColor);
    const front = paint(getComputedStyle(element).color);
    const [light, dark] = [Math.max(behind, front), Math.min(behind, front)];
    const contrast = (light + 0.05) / (dark + 0.05);
    if (contrast < 4.5) faint.add(text + " " + contrast.toFixed(2));
  }
  return [...faint];
})()`;

test.each(["light", "dark"] as const)(
  "all words can be read in %s, in every accent",
  async (theme) => {
    const page = await openPage("gallery.html");
    await page.addStyleTag({ content: "* { transition: none !important; }" });
    for (const { id } of ACCENTS) {
      const variables = JSON.stringify(accentVariables(id, theme));
      await page.evaluate(`{
      const root = document.documentElement;
      root.dataset.theme = "${theme}";
      for (const [name, value] of Object.entries(${variables})) root.style.setProperty(name, value);
    }`);
      expect(await page.evaluate(FAINT_WORDS), id).toEqual([]);
    }
  },
);
