import { expect, test } from "vitest";
import { client, field, me, signingAccount, somePdf } from "../../service/documents/testing.ts";
import { guestWindow } from "../testing/guests.ts";

/** The second text appears as soon as the signed copy is made. */
const SIGNED = /You have signed|Everybody has signed/;
const PHONE = { viewport: { width: 390, height: 800 }, isMobile: true, hasTouch: true };

test("on a phone, a signer goes from field to field, draws a signature, and signs", async () => {
  const { halvery, account, send, links } = await signingAccount();
  const { id } = await send({
    fields: [
      field({ id: "name", type: "name", y: 0.1 }),
      // Cells of a spreadsheet are pasted with tabs.
      field({ id: "wood", type: "choice", label: "Timber", options: ["Ash", "Oak\t40"], y: 0.3 }),
      field({ id: "note", type: "long_text", label: "Anything else", y: 0.4, required: false }),
      field({ id: "sign", y: 0.6 }),
      field({ id: "short", type: "initials", y: 0.8 }),
    ],
  });
  const [path] = await links(id);
  const page = await guestWindow(halvery.service, PHONE);
  await page.goto(`https://sign.test${path}`);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();

  await page.getByText("3 fields left").waitFor();
  await press("Next");
  await page.getByRole("combobox").selectOption({ index: 2 });
  await press("Done");
  // A phone may reload the page after its owner has looked at something else.
  await page.reload();
  await page.getByText("2 fields left").waitFor();
  await press("Next");
  await press("Draw");
  const pad = await page.locator("signature-pad").boundingBox();
  if (!pad) throw new Error("There is nothing to draw on.");
  await page.mouse.move(pad.x + 20, pad.y + 20);
  await page.mouse.down();
  await page.mouse.move(pad.x + 120, pad.y + 90, { steps: 5 });
  await page.mouse.up();
  await press("Done");
  await press("Next");
  await press("Done");
  await press("Sign");
  await page.getByText(SIGNED).waitFor();

  const stored = account.get<{ answers: string }>("SELECT answers FROM signing_signers");
  expect(JSON.parse(stored?.answers ?? "")).toMatchObject({
    name: "Ada Tessier",
    wood: "Oak 40",
    sign: { strokes: [[20, 20, ...Array(10).fill(expect.any(Number))]] },
    short: "AT",
  });
});

test("before countersigning, the owner sees what the client has filled in meanwhile", async () => {
  const { halvery, send, links, guest, detail } = await signingAccount();
  const price = field({ id: "price", type: "text", label: "Price", y: 0.4 });
  const fields = [field({ id: "sign" }), price, field({ id: "own", role: "me", y: 0.8 })];
  const { id } = await send({ fields }, [client, me]);
  const [ada, own] = await links(id);
  const page = await guestWindow(halvery.service);
  await page.goto(`https://sign.test${own}`);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  await press("Next");
  await press("Done");
  await guest(`${ada}/sign`, { answers: { sign: "Ada", price: "USD 1.00" } });
  const line = Promise.withResolvers<void>();
  await page.route("**/pages/0?1", async (route) => {
    await line.promise;
    await route.fallback();
  });
  await press("Sign");
  await page.getByText("Somebody else has filled in something").waitFor();
  await press("Sign");
  const onItsWay = page.getByText("This page is still on its way.");
  await onItsWay.waitFor();
  line.resolve();
  await onItsWay.waitFor({ state: "hidden" });
  expect((await detail(id)).request.status).toBe("sent");
  await press("Sign");
  await page.getByText(SIGNED).waitFor();
});

test("a signer who is still reading is told when the document is cancelled", async () => {
  const { halvery, call, send, links } = await signingAccount();
  const b64 = Buffer.from(await somePdf(Array(8).fill(0))).toString("base64");
  const { id } = await send({ file: { name: "Lease.pdf", b64 } });
  const [path] = await links(id);
  const page = await guestWindow(halvery.service, PHONE);
  await page.goto(`https://sign.test${path}`);
  await page.getByText("1 field left").waitFor();
  await call("POST", `/documents/requests/${id}/void`, { reason: null });
  await page.getByAltText("Page 8 of 8").scrollIntoViewIfNeeded();
  await page.getByText("This document is no longer open.").waitFor();
});

test("answers stay on the device until they are signed, and nobody signs a page that hasn't loaded", async () => {
  const { halvery, account, send, links } = await signingAccount();
  const { id } = await send({
    fields: [
      field({ id: "wood", type: "text", label: "Timber", y: 0.1 }),
      field({ id: "note", type: "text", label: "Note", y: 0.3, required: false }),
      field({ id: "sign", y: 0.6 }),
    ],
  });
  const [path] = await links(id);
  let page = await guestWindow(halvery.service);
  let press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  // The connection fails while the page opens.
  await page.route("**/pages/0", (route) => route.abort(), { times: 2 });
  await page.goto(`https://sign.test${path}`);
  await page.getByText("Page 1 didn't come.").waitFor();
  await press("Load it now");
  await page.getByText("2 fields left").waitFor();

  await press("Timber");
  await page.getByRole("textbox", { name: "Timber" }).fill("Oak");
  await press("Note");
  await page.getByRole("textbox", { name: "Note" }).fill("Left door");
  await press("Cancel");
  // A proposed signature doesn't count until it is confirmed.
  await press("Signature");
  await press("Note");
  await page.getByRole("textbox", { name: "Note" }).fill("Right door");
  await page.reload();
  await page.getByText("1 field left").waitFor();
  // The link in the email opens another window.
  page = await page.context().newPage();
  press = (name) => page.getByRole("button", { name, exact: true }).click();
  await page.goto(`https://sign.test${path}`);
  await press("Note: Right door");
  await press("Next");
  await page.getByRole("textbox", { name: "Signature" }).waitFor();
  await press("Next");
  await page.getByText("By pressing Sign you sign this as Ada Tessier.").waitFor();

  // The service signs, but its reply is lost. So the change after it isn't part of the signature.
  await page.route(
    "**/sign",
    async (route) => {
      const body = route.request().postData();
      const headers = { "content-type": "application/json" };
      await halvery.service.fetch(
        new Request(route.request().url(), { method: "POST", headers, body }),
      );
      await route.abort();
    },
    { times: 1 },
  );
  await press("Sign");
  await page.getByText("That didn't get through.").waitFor();
  await press("Timber: Oak");
  await page.getByRole("textbox", { name: "Timber" }).fill("Ash");
  await press("Sign");
  await page.getByText("your last change came too late").waitFor();
  const stored = account.get<{ answers: string }>("SELECT answers FROM signing_signers");
  const signed = { wood: "Oak", note: "Right door", sign: "Ada Tessier" };
  expect(JSON.parse(stored?.answers ?? "")).toEqual(signed);
});
