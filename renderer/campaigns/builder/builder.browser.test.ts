import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { CampaignBody } from "../../../domain/api/campaigns/campaigns.ts";
import { newBlock } from "../../../domain/email-design/defaults.ts";
import type { BlockType, EmailDesign, StoredBlock } from "../../../domain/email-design/design.ts";
import { lift, openPage } from "../../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
const totals = { recipients: 0, sent: 0, delivered: 0, opened: 0, clicked: 0 };

/** Opens a campaign with this email. Returns the page and the email as it was last saved. */
async function openDesign(design: EmailDesign, api: object = {}) {
  const stored = { content: design };
  const campaign = () => ({
    id: "c1",
    name: "Spring",
    channel: "email",
    status: "draft",
    send_mode: "now",
    steps: [],
    totals,
    ...stored,
  });
  const page = await openPage("", {
    // The whole email fits into the window, so that nothing scrolls while dragging.
    viewport: { width: 1440, height: 1400 },
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      campaigns: {
        get: () => ({ campaign: campaign() }),
        update(_: string, { content }: CampaignBody) {
          if (content) stored.content = content;
          return { campaign: campaign() };
        },
        ...api,
      },
    },
  });
  await page.getByRole("heading", { level: 1 }).waitFor();
  await page.evaluate('location.hash = "#/campaigns/c1"');
  await page.getByRole("region", { name: "Preview" }).waitFor();
  return { page, stored };
}

const block = (page: Page, name: RegExp) =>
  page.getByRole("region", { name: "Preview" }).getByRole("button", { name }).first();

const outline = (blocks: StoredBlock[] = []): string =>
  blocks
    .map(({ type, children }) =>
      children ? `${type}(${Object.values(children).map(outline).join("|")})` : type,
    )
    .join(" ");

test("blocks can be dragged into a column and moved by keyboard, and a late upload reaches its block", async () => {
  let arrive = () => {};
  const uploaded = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  const { page, stored } = await openDesign(
    {
      blocks: [
        { type: "header", props: { html: "Hello" } },
        { type: "image", props: { src: "" } },
        { type: "columns", props: {}, children: { left: [], right: [] } },
      ],
    },
    { uploadImage: () => uploaded.then(() => ({ url: "/images/shop/oak" })) },
  );
  const saved = () => outline(stored.content.blocks);
  // Simulates a busy computer. Keys that are pressed right after a click must still reach their field.
  await page.evaluate(`{
    const draw = requestAnimationFrame;
    window.requestAnimationFrame = (next) => draw(() => setTimeout(next, 50, performance.now()));
  }`);

  const button = page.getByRole("complementary", { name: "Blocks" }).getByText("Button");
  await button.hover();
  await page.mouse.down();
  await page.getByText("Drop blocks here").last().hover({ force: true });
  await page.mouse.up();
  await expect.poll(saved).toBe("header image columns(|button)");

  await block(page, /^Image/).click();
  await page
    .getByLabel("Image", { exact: true })
    .setInputFiles({ name: "oak.png", mimeType: "image/png", buffer: Buffer.from("-") });
  await block(page, /^Heading/).press("Enter");
  await page.keyboard.press("End");
  await page.keyboard.type(" again");
  // Return to the block, and go on to its handle.
  for (const key of ["Escape", "Tab"]) await page.keyboard.press(key);
  await lift(page);
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await expect.poll(saved).toBe("image columns(header|button)");
  arrive();
  await expect
    .poll(() => stored.content.blocks?.[0]?.props)
    .toEqual({ src: "/images/shop/oak", alt: "oak.png" });
  expect(stored.content.blocks?.[1]?.children?.left?.[0]?.props).toEqual({ html: "Hello again" });

  await block(page, /^Heading/).click();
  await page.getByRole("button", { name: "Delete", exact: true }).first().click();
  await expect.poll(saved).toBe("image columns(|button)");
  // Undo also works after the user has visited another page.
  await page.evaluate('location.hash = "#/contacts"');
  await page.getByRole("region", { name: "Preview" }).waitFor({ state: "detached" });
  await page.evaluate('location.hash = "#/campaigns/c1"');
  await block(page, /^Button/).waitFor();
  await page.getByRole("button", { name: "Undo" }).click();
  await block(page, /^Heading/).waitFor();
  await expect.poll(saved).toBe("image columns(header|button)");
});

test("a block that is added by a click stands above the footer", async () => {
  const blocks: StoredBlock[] = ["text", "footer"].map((type) => newBlock(type as BlockType));
  const { page, stored } = await openDesign({ blocks });
  await page.getByRole("complementary", { name: "Blocks" }).getByText("Button").click();
  await expect.poll(() => outline(stored.content.blocks)).toBe("text button footer");
});

test("a merge tag lands at the cursor, also if its list was opened after the user left the field", async () => {
  const { page, stored } = await openDesign({
    blocks: [{ type: "text", props: { html: "Dear ,\nsee you soon" } }],
  });
  await block(page, /^Text/).click();
  const content = page.getByLabel("Content");
  await content.press("Control+Home");
  for (let letter = 0; letter < "Dear ".length; letter++) await content.press("ArrowRight");
  for (const open of ["Insert merge tag", "Hide merge tags", "Insert merge tag"]) {
    await page.getByRole("button", { name: open }).last().click();
  }
  await page.getByRole("button", { name: "{{first_name}}" }).click();
  await page.keyboard.type("!");
  const html = "Dear {{first_name}}!,\nsee you soon";
  await expect.poll(() => stored.content.blocks?.[0]?.props).toMatchObject({ html });
});

test("HTML from a foreign template can't run scripts, cover the program or lead to other pages", async () => {
  const html = `<img src="x" onerror="document.title='owned'"><style>* { display: none }</style>
    <div style="margin-left:-600px;height:300px;width:600px;background-color:red">Sign in again</div>
    <div style="&#112;osition:fixed;inset:0;background-color:red">Sign in again</div>
    <a href="https://evil.example" target="_top">Press me</a>`;
  const blocks: StoredBlock[] = [{ type: "text", props: { html: "Hello" } }];
  const { page, stored } = await openDesign({ blocks });
  const palette = page.getByRole("complementary", { name: "Blocks" });
  const untouched = await palette.screenshot();
  await block(page, /Hello/).click();
  await page.getByLabel("Content").fill(html);
  await block(page, /Press me/).click();
  await expect.poll(() => stored.content.blocks?.[0]?.props).toMatchObject({ html });
  expect((await palette.screenshot()).equals(untouched)).toBe(true);
  expect(await page.title()).not.toBe("owned");
  expect(page.url()).toContain("#/campaigns/c1");
});

test("a large photo is compressed before it is added to an email", async () => {
  const uploads: { size: number; mime: string }[] = [];
  const uploadImage = (image: string, mime: string) => {
    uploads.push({ size: image.length, mime });
    return { url: "/images/shop/oak" };
  };
  const { page } = await openDesign({ blocks: [{ type: "image", props: {} }] }, { uploadImage });
  // Noise can hardly be compressed, so the photo is large in every format.
  const photo = (await page.evaluate(`(async () => {
    const canvas = new OffscreenCanvas(1200, 900);
    const pen = canvas.getContext("2d");
    const picture = pen.createImageData(1200, 900);
    for (let at = 0; at < picture.data.length; at++) picture.data[at] = at % 4 === 3 ? 255 : Math.random() * 256;
    pen.putImageData(picture, 0, 0);
    return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()).toBase64();
  })()`)) as string;
  await block(page, /^Image/).click();
  await page.getByLabel("Image", { exact: true }).setInputFiles({
    name: "oak.png",
    mimeType: "image/png",
    buffer: Buffer.from(photo, "base64"),
  });
  await expect.poll(() => uploads).toHaveLength(1);
  expect(uploads[0]?.mime).toBe("image/jpeg");
  expect(uploads[0]?.size).toBeLessThan(photo.length / 2);
});
