import { expect, test } from "vitest";
import type { LeadForm } from "../../../domain/api/campaigns/forms.ts";
import { testService } from "../../../service/testing.ts";
import { guestWindow } from "../../testing/guests.ts";

const PHONE = { viewport: { width: 390, height: 800 }, isMobile: true, hasTouch: true };

async function visit(changes: object, options = {}) {
  const service = testService({ publicUrl: () => "https://crm.test" });
  const { call, account } = await service.signUp();
  const made = await call<{ form: LeadForm }>("POST", "/forms", { template_id: "contact-me" });
  const { id, url } = made.body.form;
  await call("PATCH", `/forms/${id}`, changes);
  const page = await guestWindow(service.service, { ...PHONE, ...options });
  await page.goto(url);
  const sent = () => account.all("SELECT contact_name FROM form_submissions").length;
  const change = (fields: object) => call("PATCH", `/forms/${id}`, fields);
  return { service, page, sent, change, form: made.body.form };
}

async function fill(page: Awaited<ReturnType<typeof visit>>["page"]) {
  await page.getByLabel("Your name").fill("Ada Long");
  await page.getByLabel("Email").fill("ada@x.example");
  await page.getByLabel("How can we help?").fill("A window seat");
}

test("on an old phone, the fields have borders, and the form can be sent again after going back", async () => {
  const redirect_url = "https://crm.test/assets/guests.css";
  const { service, page, sent } = await visit({ redirect_url });
  const edge = await page.evaluate(
    "getComputedStyle(document.querySelector('[type=email]')).border",
  );
  expect(edge).toContain("1px solid");
  await fill(page);
  service.setTime(60_000);
  // The browser keeps the page as the visitor left it.
  await page.route(redirect_url, (route) => route.fulfill({ status: 204 }));
  await page.getByRole("button", { name: "Send" }).click();
  await expect.poll(sent).toBe(1);
  await page.getByText("Sending…").waitFor();
  await page.evaluate(
    "dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true })) && null",
  );
  await page.getByLabel("How can we help?").fill("Two window seats");
  await page.getByRole("button", { name: "Send" }).click();
  await expect.poll(sent).toBe(2);
});

test("without JavaScript, a refused form is shown again with the answers and the reason", async () => {
  const { service, page, sent } = await visit({}, { javaScriptEnabled: false });
  await fill(page);
  await page.getByRole("button", { name: "Send" }).click();
  await page.getByText("That was quick! Please press the button once more.").waitFor();
  expect(await page.getByLabel("Email").inputValue()).toBe("ada@x.example");
  service.setTime(3_000);
  await page.getByRole("button", { name: "Send" }).click();
  await page.getByText("Thank you!").waitFor();
  expect(sent()).toBe(1);
});

test("a field that was added while the form was open is asked for, and the other answers stay", async () => {
  const { service, page, sent, change, form } = await visit({});
  await fill(page);
  const town = { key: "town", label: "Which town?", type: "text", required: true };
  expect((await change({ fields: [...form.fields, town] })).status).toBe(200);
  service.setTime(60_000);
  await page.getByRole("button", { name: "Send" }).click();
  await page.getByLabel("Which town?").fill("Hamilton");
  expect(await page.getByLabel("Email").inputValue()).toBe("ada@x.example");
  await page.getByRole("button", { name: "Send" }).click();
  await page.getByText("Thank you!").waitFor();
  expect(sent()).toBe(1);
});
