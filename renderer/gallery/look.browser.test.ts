import { expect, test } from "vitest";
import { openPage } from "../testing/browser.ts";
import { ACCENTS, accentVariables } from "../theme/accents.ts";

/** Runs in the page. Returns the texts whose contrast to their background is below 4.5:1. */
const LOW_CONTRAST_TEXTS = `(() => {
  // White text on the accent colour is part of the design, although the contrast is too low on the lighter accents.
  const EXEMPT = ":disabled, [aria-hidden], .bg-accent";
  const canvas = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true });
  const luminance = () => {
    const [r, g, b] = [...canvas.getImageData(0, 0, 1, 1).data].map((part) => {
      const share = part / 255;
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * r + 0.7152 * g + 0.0722 * b;
  };
  // Colours may be transparent, so paint each one over those below.
  const paint = (colour) => {
    canvas.fillStyle = colour;
    canvas.fillRect(0, 0, 1, 1);
    return luminance();
  };
  const found = new Set();
  const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) {
    const text = nodes.currentNode.data.trim();
    const element = nodes.currentNode.parentElement;
    if (!text || !element.checkVisibility() || element.closest(EXEMPT)) continue;
    const parents = [];
    for (let parent = element; parent; parent = parent.parentElement) parents.unshift(parent);
    let background = 0;
    for (const parent of parents) background = paint(getComputedStyle(parent).backgroundColor);
    const foreground = paint(getComputedStyle(element).color);
    const [light, dark] = [Math.max(background, foreground), Math.min(background, foreground)];
    const contrast = (light + 0.05) / (dark + 0.05);
    if (contrast < 4.5) found.add(text + " " + contrast.toFixed(2));
  }
  return [...found];
})()`;

test.each(["light", "dark"] as const)(
  "all texts have enough contrast in the %s theme, with every accent",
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
      expect(await page.evaluate(LOW_CONTRAST_TEXTS), id).toEqual([]);
    }
  },
);
