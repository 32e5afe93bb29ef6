import { expect, test } from "vitest";
import { mailServer } from "../../service/calendar/testing.ts";
import { newDataDir, signUp, startProgram } from "./testing.ts";

test("if the user quits right after cancelling an appointment, its guest still gets an email", async () => {
  const emails = await mailServer();
  const program = startProgram(newDataDir(), { env: { HALVERY_SMTP_URL: emails.url } });
  const page = await program.page();
  const id = await signUp<string>(
    page,
    `const { id: contact_id } = await api.contacts.create({ first_name: "Ada", email: "a@b.test" });
     const due_at = new Date(Date.now() + 86_400_000).toISOString();
     const meeting = { title: "Fitting", kind: "meeting", due_at, contact_id };
     return (await api.tasks.create({ ...meeting, reminder_sms_hours: [1] })).id;`,
  );
  await expect.poll(emails.subjects).toEqual(["Invitation: Fitting with Maya"]);
  await page.evaluate(`api.tasks.delete("${id}")`);
  program.process.kill("SIGTERM");
  expect(await program.ended).toBe(0);
  expect(emails.subjects().slice(1)).toEqual(["Cancelled: Fitting with Maya"]);
});
