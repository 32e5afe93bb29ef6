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

test("a hostile email shows its text and can't do anything else", async () => {
  const page = await openInbox({
    messageBody: () => ({ body_text: "Dear customer", body_html: HOSTILE }),
  });
  // Requests that the page's own policy forbids don't get this far.
  const requests: string[] = [];
  await page.route(/^https:/, (route) => {
    requests.push(route.request().url());
    return route.fulfill({ status: 404 });
  });
  await page.evaluate("window.open = (url) => { window.opened = url; return null; }");
  await page.getByText("About Ada").click();

  const frame = page.frameLocator("iframe[title='Email body']");
  const text = frame.getByText("Dear customer");
  await text.waitFor();
  expect(await text.evaluate((element) => getComputedStyle(element).color)).toBe("rgb(1, 2, 3)");
  expect(
    await frame
      .locator("form, input, button, script, iframe, object, meta[http-equiv=refresh]")
      .count(),
  ).toBe(0);
  await frame.getByText("Offer").click();
  expect(await page.evaluate("window.opened")).toBe("https://shop.test/offer");
  await frame.getByText("Script").dispatchEvent("click");
  expect(await frame.getByText("in a drawing").count()).toBe(0);
  expect(await page.evaluate("window.opened")).toBe("https://shop.test/offer");
  expect(requests).toEqual([]);

  // The page's keyboard shortcuts also work while the email has the focus.
  await text.click();
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox").waitFor();
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Always show from Ada@example.test" }).click();
  await expect.poll(() => requests).toContain("https://evil.test/pixel.png?who=maya");
  expect(requests.filter((url) => !/\.(png|mp4)/.test(url))).toEqual([]);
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
  ["too many tags", "<div>".repeat(300_000)],
  ["too much text", "你好 ".repeat(100_000)],
  ["too many attributes", `<p ${many(100_000, (n) => `a${n} `)}>`],
  [
    "rules that compare all elements with each other",
    `<style>${many(3_000, (n) => `:h\\61s(i ~ i ~ .x${n}) i{top:0}`)}@media all{${many(99, () => "i ~ i ~ i ~ b{top:0}")}}</style>${"<i>x</i>".repeat(15_000)}`,
  ],
  ["a huge selector", `<style>[x="${":nth-s(o".repeat(60_000)}"]{top:0}</style>`],
  [
    "an escaped tag in its style sheet",
    `<style>p::after{content:"\\3c/style><img src=x onerror=top.isHacked=true>"}</style>`,
  ],
])("an email with %s doesn't block the window", async (_, html) => {
  const page = await openInbox({
    messageBody: () => ({ body_text: "Dear customer", body_html: `<p>Dear customer</p>${html}` }),
  });
  const busyFor = await pageWorkFor(page, async () => {
    await page.getByText("About Ada").click();
    const text = page.frameLocator("iframe[title='Email body']").getByText("Dear customer");
    await Promise.any([text.waitFor(), page.getByText("Dear customer").waitFor()]);
    // Wait until its pictures have loaded or failed.
    await page.waitForFunction(
      "[...document.querySelectorAll('iframe')].every((frame) => frame.contentDocument.readyState === 'complete')",
    );
  });
  expect(busyFor).toBeLessThan(2_000);
  expect(await page.evaluate("window.isHacked")).toBeUndefined();
});

/** If the page drew it, it would be 70 pixels wide. */
const drawing = `data:image/svg+xml;base64,${btoa('<svg xmlns="http://www.w3.org/2000/svg" width="70" height="70"/>')}`;
const dot =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNiAAAABgADNjd8qAAAAABJRU5ErkJggg==";

test("embedded pictures are shown, but no SVG drawings, wherever they are", async () => {
  const page = await openInbox({
    messageBody: () => ({
      body_text: "Look",
      body_html: `<style>
        #styled::before { content: url("${drawing}") }
        #disguised::before { content: url("d\\61 ta:${drawing.slice("data:".length)}") }
      </style><p>Look</p><img src="${dot}" alt="point"><img src="${drawing}" alt="drawing">
      <svg width="70" height="70"></svg><img srcset="${drawing}" alt="set">
      <span id="styled"></span><span id="disguised"></span><img src="http://far.test/photo.png">`,
    }),
  });
  const requests: string[] = [];
  await page.route(/far\.test/, (route) => {
    requests.push(route.request().url());
    return route.fulfill({ status: 404 });
  });
  await page.getByText("About Ada").click();
  await page.getByRole("button", { name: "Show images" }).click();
  const frame = page.frameLocator("iframe[title='Email body']");
  // The picture is loaded by HTTPS, although the email says HTTP.
  await expect.poll(() => requests).toEqual(["https://far.test/photo.png"]);
  const width = (name: string) =>
    frame.getByAltText(name).evaluate((image: HTMLImageElement) => image.naturalWidth);
  expect(await width("point")).toBe(1);
  for (const name of ["drawing", "set"]) expect(await width(name)).not.toBe(70);
  expect(await frame.locator("svg").count()).toBe(0);
  for (const id of ["#styled", "#disguised"]) {
    const box = await frame.locator(id).evaluate((element) => element.getBoundingClientRect());
    expect(box.width).toBeLessThan(70);
  }
});
