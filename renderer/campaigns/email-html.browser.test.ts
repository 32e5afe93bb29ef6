import { expect, test } from "vitest";
import { newBlock } from "../../domain/email-design/defaults.ts";
import { BLOCK_TYPES, type StoredBlock } from "../../domain/email-design/design.ts";
import { emailHtml } from "../../domain/email-design/html/email.ts";
import { openPage } from "../testing/browser.ts";

const PICTURE = "https://far.example/picture.jpg";

/** One block of each type, with pictures that never load. */
const blocks = BLOCK_TYPES.map(({ type, zones }): StoredBlock => {
  const block = newBlock(type);
  const shown = {
    src: PICTURE,
    photoUrl: PICTURE,
    imageUrl: PICTURE,
    alt: "Our shop",
    url: PICTURE,
  };
  const html = type === "text" ? { html: "<p>We have moved, and everybody is invited.</p>" } : {};
  Object.assign(block.props, shown, html);
  for (const zone of zones) block.children = { ...block.children, [zone]: [newBlock("quote")] };
  return block;
});

test("an email fits a narrow phone without its pictures, and sets a colour for each text", async () => {
  const page = await openPage("", { viewport: { width: 320, height: 640 } });
  await page.route("https://far.example/**", (route) => route.abort());
  const email = emailHtml({ subject: "News", blocks }, { address: "1 Main St" });
  // In dark mode, mail programs use light text wherever an email sets no colour.
  await page.setContent(email.replace("<html>", '<html style="color: rgb(250, 251, 252)">'));
  const found = await page.evaluate(() => {
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    const colourless: string[] = [];
    while (texts.nextNode()) {
      const { textContent, parentElement } = texts.currentNode;
      const color = parentElement && getComputedStyle(parentElement).color;
      if (textContent?.trim() && color === "rgb(250, 251, 252)") colourless.push(textContent);
    }
    return { width: document.documentElement.scrollWidth, colourless };
  });
  expect(found).toEqual({ width: 320, colourless: [] });
  expect(await page.getByAltText("Our shop").count()).toBeGreaterThan(0);
});
