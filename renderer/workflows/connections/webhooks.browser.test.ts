import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { signedUpPage } from "../../../main/app/testing.ts";

test("webhooks can be added, tested and retried, and an incoming post becomes a contact", async () => {
  let status = 500;
  const receiver = createServer((_request, response) => response.writeHead(status).end("Not now"));
  await once(receiver.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void receiver.close());
  const { port } = receiver.address() as AddressInfo;

  const page = await signedUpPage();
  const open = async () => {
    await page.getByRole("heading", { name: /Maya$/ }).waitFor();
    await page.evaluate(`location.hash = "#/settings/webhooks"`);
  };
  await open();
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  const shownCode = page.getByRole("dialog").locator("code");

  await button(/Your own endpoint/).click();
  await page.getByLabel("Where should we POST?").fill(`http://127.0.0.1:${port}/`);
  // The typed text is restored.
  await page.reload();
  await open();
  await button("Deal won").click();
  await button("Add webhook").click();
  await shownCode.last().waitFor();
  await button("Done").click();
  await button("Test").click();
  await button("Show deliveries").click();
  await button("Response").click();
  await page.getByText("Not now").waitFor();
  status = 200;
  await button("Retry").click();
  await page.getByText("delivered", { exact: true }).waitFor();

  await page.getByRole("link", { name: "Inbound" }).click();
  await button(/^T?Typeform/).click();
  const post = {
    form_response: { answers: [{ type: "email", email: "joe@x.example" }] },
  };
  await page.getByLabel("Sample payload").fill(JSON.stringify(post));
  await page.locator("pre", { hasText: '"email": "joe@x.example"' }).waitFor();
  await button("Create webhook").click();
  const url = await shownCode.first().innerText();
  await button("Done").click();
  const headers = { "Content-Type": "application/json" };
  const reply = await fetch(url, { method: "POST", headers, body: JSON.stringify(post) });
  expect(reply.status).toBe(200);
  await button("Show deliveries").click();
  await page.getByText("processed", { exact: true }).waitFor();
  const renamed = await fetch(url, { method: "POST", headers, body: '{"fullName":"Ada"}' });
  expect(renamed.status).toBe(422);
  await button("Show what was sent").click();
  await page.getByText('"fullName": "Ada"').waitFor();
  expect(
    await page.evaluate(
      "api.contacts.list().then((contacts) => contacts.map(({ email }) => email))",
    ),
  ).toEqual(["joe@x.example"]);

  await button(/Something else/).click();
  await button("Add action").click();
  await page.getByLabel("Halvery field").first().fill("first_name");
  // Nobody needs to press the small "Add" after the last line.
  await page.getByLabel("source.field.path").fill("alert");
  await button("Create webhook").click();
  const alerts = await shownCode.first().innerText();
  const alert = await fetch(alerts, { method: "POST", headers, body: '{"alert":"Door 3"}' });
  expect(alert.status).toBe(200);
});
