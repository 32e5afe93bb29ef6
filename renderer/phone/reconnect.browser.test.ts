import { expect, test } from "vitest";
import { newDataDir, signUp, startProgram } from "../../main/app/testing.ts";
import { silence } from "../../service/core/providers/twilio-calls-testing.ts";
import { fakeTwilio } from "../../service/core/providers/twilio-testing.ts";

const OWN = "+14165550100";

test("a shop switches calls on, and callers hear its greeting again after Twilio was reconnected", async () => {
  const twilio = await fakeTwilio(() => new Date());
  const page = await startProgram(newDataDir(), { env: twilio.env }).page();
  await signUp(page);
  const go = (route: string) => page.evaluate(`location.hash = "#${route}"`);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  async function connect() {
    await page.getByLabel("Account SID", { exact: true }).fill(twilio.login.account_sid);
    await page.getByLabel("Auth Token", { exact: true }).fill(twilio.login.auth_token);
    await press("Connect Twilio");
    await press("Import 2 numbers");
    await page.getByText("Default", { exact: true }).waitFor();
  }
  await go("/settings/twilio");
  await connect();
  await go("/phone");
  await page.getByText("None of your numbers takes calls yet.").waitFor();
  await page.getByRole("link", { name: "Open Phone numbers" }).click();
  await page.getByRole("switch", { name: "Calls" }).first().click();
  await press("Edit text");
  await page.getByRole("textbox", { name: "Greeting" }).fill("This is Quay Joinery.");
  await press("Save");
  await page.getByText("Voicemail greeting saved.").waitFor();

  await go("/settings/voicemailDrops");
  await page.getByLabel("Name of a new drop").fill("Hello");
  await press("Create");
  const sound = { name: "hello.mp3", mimeType: "audio/mpeg", buffer: silence(3) };
  await page.getByLabel("Audio file").setInputFiles(sound);
  await page.getByText("Audio uploaded.").waitFor();

  await go("/settings/twilio");
  await press("Disconnect");
  await page.getByRole("dialog").getByRole("button", { name: "Disconnect" }).click();
  await connect();
  await page.getByText("“This is Quay Joinery.”").waitFor();
  const call = { From: "+14155550132", To: OWN, step: "rung", DialCallStatus: "no-answer" };
  await expect.poll(() => twilio.calls.answer(call)).toContain("This is Quay Joinery.");
});
