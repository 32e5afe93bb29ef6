import { expect, test } from "vitest";
import { newDataDir, signUp, startProgram } from "../../main/app/testing.ts";
import { fakeTwilio } from "../../service/core/providers/twilio-testing.ts";

const ADA = "+14155550132";
const NOBODY = "+14155550133";

test("a shop connects its Twilio account, texts a customer, reads the reply, and can't send more after a STOP", async () => {
  const twilio = await fakeTwilio(() => new Date());
  const page = await startProgram(newDataDir(), { env: twilio.env }).page();
  const before = `
    await api.contacts.create({ first_name: "Ada", last_name: "Reyes", phone: "${ADA}" });
  `;
  await signUp(page, before);
  const go = (route: string) => page.evaluate(`location.hash = "#${route}"`);
  const press = (name: string | RegExp) =>
    page.getByRole("button", { name, exact: true }).last().click();

  await go("/sms");
  await page.getByText("No conversations yet.").waitFor();
  await go("/settings/twilio");
  await page.getByLabel("Account SID", { exact: true }).fill(twilio.login.account_sid);
  await page.getByLabel("Auth Token", { exact: true }).fill(twilio.login.auth_token);
  await press("Connect Twilio");
  await press("Import 2 numbers");
  await page.getByText("Default").waitFor();

  await go("/sms");
  await press("Compose");
  await page.getByLabel("Recipient").fill("ada");
  await page.getByRole("button", { name: /Ada Reyes/ }).click();
  await page.getByText("(415) 555-0132").waitFor();
  await page.getByRole("textbox", { name: "Message" }).fill("Hi {{first_name}}, ready on Friday.");
  await press("Send");
  await page.getByText("Message sent.").waitFor();
  expect(twilio.texts[0]).toMatchObject({ to: ADA, body: "Hi Ada, ready on Friday." });
  await page.getByRole("tab", { name: /No reply/ }).click();
  await page.getByRole("heading", { name: "Ada Reyes" }).waitFor();

  twilio.receive(ADA, "Wonderful!");
  await press("Check for new texts");
  await page.getByRole("tab", { name: "Conversations 1" }).click();
  const messages = page.getByLabel("Today");
  await messages.getByText("Wonderful!").waitFor();

  const message = page.getByRole("textbox", { name: "Message", exact: true });
  await message.fill("See you then");
  await message.press("Control+Enter");
  await messages.getByText("See you then").waitFor();

  // The user hasn't seen this text, which came to the other number, when they write from the contact's page.
  await press("Open contact");
  await page.getByRole("button", { name: "Text", exact: true }).waitFor();
  twilio.receive(ADA, "Sorry, I can't come").to = "+18885550100";
  await page.evaluate("api.sms.pollInbound()");
  await press("Text");
  const dialog = page.getByRole("dialog", { name: "New message" });
  await dialog.getByRole("button", { name: "Send from (416) 555-0100" }).waitFor();
  await dialog.getByRole("textbox", { name: "Message" }).fill("See you tomorrow at nine!");
  await press("Send");
  await dialog.waitFor({ state: "detached" });
  expect(twilio.texts[0]).toMatchObject({
    from: "+14165550100",
    body: "See you tomorrow at nine!",
  });
  await go("/dashboard");
  await page.getByRole("heading", { name: /Maya$/ }).waitFor();
  await page.getByText("Sorry, I can't come").waitFor();
  await go("/sms");

  twilio.receive(ADA, "STOP");
  await press("Check for new texts");
  await messages.getByText("STOP").waitFor();
  await page.getByText(/ texted STOP on /).waitFor();
  expect(twilio.texts.filter(({ to }) => to === ADA)).toHaveLength(3);

  // A message to an unknown number can be sent once the number is a contact.
  twilio.receive(NOBODY, "Do you mend sash windows?");
  await press("Check for new texts");
  await page.getByRole("listitem").getByText("Do you mend sash windows?").click();
  await message.fill("We do, {{first_name}}.");
  await press("Add to contacts");
  await page.getByLabel("First name").fill("Ben");
  await press("Create contact");
  await page.locator("textarea:focus[placeholder='Message Ben…']").press("Control+Enter");
  await messages.getByText("We do, Ben.").waitFor();
  expect(twilio.texts[0]).toMatchObject({ to: NOBODY, body: "We do, Ben." });
});
