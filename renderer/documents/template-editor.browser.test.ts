import {
  concatTransformationMatrix,
  degrees,
  drawObject,
  PDFDocument,
  PDFName,
  PDFRawStream,
  popGraphicsState,
  pushGraphicsState,
} from "@cantoo/pdf-lib";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { newDataDir, signedUpPage, startProgram } from "../../main/app/testing.ts";

const goTo = (page: Page, route: string) => page.evaluate(`location.hash = "#${route}"`);

const CROP = { x: 40, y: 60, width: 500, height: 640 };
const SQUARE = { x: 150, y: 400, size: 30 };
const TURNS = [0, 90, 180, 270];

/** A pale grey picture in the format of many scanners. The window's security policy has to allow its decoder. */
const SCANNED =
  "/0//UQApAAAAAAAIAAAACAAAAAAAAAAAAAAACAAAAAgAAAAAAAAAAAABDwEB/1IADAAAAAEAAwQEAAH/XAANQICIiJCIiJCIiJD/ZAAlAAFDcmVhdGVkIGJ5IE9wZW5KUEVHIHZlcnNpb24gMi41LjD/kAAKAAAAAAAYAAH/k8/8MAwEFxeAgID/2Q==";

/** Each page is rotated by another angle, and shows a pale square to tick. */
async function formToTick(): Promise<Buffer> {
  const document = await PDFDocument.create();
  const scanned = Buffer.from(SCANNED, "base64");
  const about = { Type: "XObject", Subtype: "Image", Width: 8, Height: 8, Filter: "JPXDecode" };
  const square = document.context.register(PDFRawStream.of(document.context.obj(about), scanned));
  for (const turn of TURNS) {
    const page = document.addPage([612, 792]);
    const { x, y, size } = SQUARE;
    page.node.setXObject(PDFName.of("Square"), square);
    page.pushOperators(
      pushGraphicsState(),
      concatTransformationMatrix(size, 0, 0, size, x, y),
      drawObject("Square"),
      popGraphicsState(),
    );
    page.setCropBox(CROP.x, CROP.y, CROP.width, CROP.height);
    page.setRotation(degrees(turn));
  }
  return Buffer.from(await document.save());
}

/** Returns where the middle of the square is seen, in points from the top left corner. */
function visibleMiddle(turn: number): [x: number, y: number] {
  const right = SQUARE.x + SQUARE.size / 2 - CROP.x;
  const up = SQUARE.y + SQUARE.size / 2 - CROP.y;
  const [left, down] = [CROP.width - right, CROP.height - up];
  return { 0: [right, down], 90: [up, right], 180: [left, up], 270: [down, left] }[turn] as [
    number,
    number,
  ];
}

/** Returns the middle of all pixels with a brightness from `least` to `most`, in points. */
async function middleOf(page: Page, at: number, least: number, most: number) {
  const canvas = page.locator(`[data-page="${at}"] canvas`);
  await canvas.scrollIntoViewIfNeeded();
  const wide = TURNS[at] === 90 || TURNS[at] === 270 ? CROP.height : CROP.width;
  return canvas.evaluate(
    (canvas, [least, most, wide]) => {
      const { width, height, getContext } = canvas as unknown as Canvas;
      const { data } = getContext.call(canvas, "2d").getImageData(0, 0, width, height);
      let [left, top, right, bottom] = [width, height, 0, 0];
      for (let at = 0; at < width * height; at++) {
        const light = data[4 * at] as number;
        if (light < least || light > most) continue;
        const [x, y] = [at % width, Math.floor(at / width)];
        [left, top] = [Math.min(left, x), Math.min(top, y)];
        [right, bottom] = [Math.max(right, x), Math.max(bottom, y)];
      }
      const point = wide / width;
      return [((left + right + 1) / 2) * point, ((top + bottom + 1) / 2) * point];
    },
    [least, most, wide] as const,
  );
}

interface Canvas {
  width: number;
  height: number;
  getContext(kind: "2d"): {
    getImageData(x: number, y: number, width: number, height: number): { data: Uint8ClampedArray };
  };
}

const distance = (a: readonly number[], b: readonly number[]) =>
  Math.hypot((a[0] ?? 0) - (b[0] ?? 0), (a[1] ?? 0) - (b[1] ?? 0));

test("fields on rotated and cropped pages are printed where the user has placed them", async () => {
  const page = await signedUpPage();
  page.setDefaultTimeout(8_000);
  await goTo(page, "/documents/templates/new");
  const choose = (name: string, buffer: Buffer) =>
    page.locator("input[type=file]").setInputFiles({ name, mimeType: "application/pdf", buffer });
  // A PDF that can't be signed is refused before the user places fields on it.
  const locked = await PDFDocument.create();
  locked.addPage();
  locked.encrypt({ userPassword: "", ownerPassword: "5678" });
  await choose("Locked.pdf", Buffer.from(await locked.save({ useObjectStreams: false })));
  await page.getByText("This PDF is protected against changes.").waitFor();
  await choose("Consent form.PDF", await formToTick());

  const place = async (tool: string, at: number, [x, y]: readonly number[]) => {
    await page.getByRole("button", { name: tool, exact: true }).click();
    const paper = page.locator(`[data-page="${at}"]`);
    const box = await paper.boundingBox();
    const wide = TURNS[at] === 90 || TURNS[at] === 270 ? CROP.height : CROP.width;
    const point = (box?.width ?? 0) / wide;
    await paper.click({ position: { x: (x ?? 0) * point, y: (y ?? 0) * point } });
  };
  for (const [at, turn] of TURNS.entries()) {
    const square = await middleOf(page, at, 190, 220);
    expect(distance(square, visibleMiddle(turn))).toBeLessThan(1);
    await place("Checkbox", at, square);
    await page.getByLabel("Filled in by").selectOption("Me, before sending");
  }
  await place("Signature", 0, [250, 500]);
  await page.getByRole("button", { name: "Save template" }).click();
  await page.getByRole("button", { name: "Send", exact: true }).click();

  for (const at of TURNS.keys()) await page.getByLabel("Tick it").nth(at).check();
  await page.getByRole("button", { name: "Not a contact?" }).click();
  await page.getByLabel("Email of Client").fill("kavita@menon");
  await page.getByRole("button", { name: "Send", exact: true }).click();
  await page.getByText("Enter an email address for Client.").waitFor();
  await page.getByLabel("Email of Client").fill("kavita@menon.test");
  await page.getByRole("button", { name: "Send", exact: true }).click();
  await page.getByRole("heading", { name: "Consent form" }).waitFor();
  for (const [at, turn] of TURNS.entries()) {
    const tick = await middleOf(page, at, 0, 120);
    expect(distance(tick, visibleMiddle(turn))).toBeLessThan(1);
  }
});

test("an unsaved template survives a crash, keeps a colleague's changes, and lists the fields that a shorter file drops", async () => {
  const dataDir = newDataDir();
  const first = startProgram(dataDir);
  let page = await signedUpPage(first);
  page.setDefaultTimeout(8_000);
  const pdf = (await formToTick()).toString("base64");
  const id = await page.evaluate(`(async () => {
    const template = { name: "Consent", message: null, fields: [],
      roles: [{ key: "client", label: "Client", order: 1 }],
      file: { name: "a.pdf", b64: "${pdf}" } };
    return (await api.documents.templates.create(template)).id;
  })()`);
  const route = `/documents/templates/${id}`;
  await goTo(page, route);

  // Use only the keyboard.
  await page.getByRole("button", { name: "Signature", exact: true }).press("Enter");
  const box = page.getByRole("button", { name: "Signature, Client, page 1" });
  const before = await box.boundingBox();
  for (const key of ["ArrowRight", "ArrowDown", "Shift+ArrowRight"]) await page.keyboard.press(key);
  const after = await box.boundingBox();
  expect(after?.x).toBeCloseTo((before?.x ?? 0) + 2, 0);
  expect(after?.y).toBeCloseTo((before?.y ?? 0) + 2, 0);
  expect(after?.width).toBeCloseTo((before?.width ?? 0) + 2, 0);
  await page.locator('[data-page="3"]').scrollIntoViewIfNeeded();
  await page.getByRole("button", { name: "Initials", exact: true }).press("Enter");
  await page.getByRole("button", { name: "Initials, Client, page 4" }).waitFor();
  await page.getByLabel("Message in the email").fill("Mine");
  first.process.kill();
  await first.ended;

  page = await startProgram(dataDir).page();
  page.setDefaultTimeout(8_000);
  await page.getByRole("heading", { name: /Maya$/ }).waitFor();
  await page.evaluate(
    `api.documents.templates.update("${id}", { name: "Consent 2027", message: "Theirs" })`,
  );
  await goTo(page, route);
  await page.getByRole("button", { name: "Save template" }).click();
  await page.getByText("Somebody else has changed this to “Theirs”. Save again to keep").waitFor();
  expect(await page.getByLabel("Template name").inputValue()).toBe("Consent 2027");
  await page.getByRole("button", { name: "Save template" }).click();
  await page.getByText("Template saved.").waitFor();

  const shorter = await PDFDocument.create();
  shorter.addPage();
  await page.locator("input[type=file]").setInputFiles({
    name: "b.pdf",
    mimeType: "application/pdf",
    buffer: Buffer.from(await shorter.save()),
  });
  await page.getByText("since the new file is shorter: Initials (Client, page 4)").waitFor();
  await page.getByRole("button", { name: "Signature, Client, page 1" }).waitFor();
  expect(await page.evaluate(`api.documents.templates.get("${id}")`)).toMatchObject({
    name: "Consent 2027",
    message: "Mine",
    fields: [{ type: "signature" }],
  });
});
