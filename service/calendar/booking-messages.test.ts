import { expect, test, vi } from "vitest";
import { MINUTE_MS } from "../../domain/durations.ts";
import { fakeTwilio } from "../core/providers/twilio-testing.ts";
import { insert } from "../core/store/account.ts";
import { mailServer, shop, silentMailbox } from "./testing.ts";

/** A server that can't be reached. */
const DOWN = "127.0.0.1";

test("emails that wait for a server are replaced by news, and deleted when the meeting begins", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { service, maya, book, open, meetings } = await shop({ reminder_sms_hours: [1] });
  maya.account.write((tx) =>
    insert(tx, "email_accounts", { email_address: "maya@joinery.test", smtp_host: DOWN }),
  );
  const pass = async (minutes: number) => {
    service.setTime(minutes * MINUTE_MS);
    await service.service.tick();
    await service.service.tick();
  };
  const waiting = () =>
    maya.account
      .all<{ subject: string }>(
        "SELECT subject FROM email_messages WHERE folder = 'scheduled' AND deleted_at IS NULL ORDER BY rowid",
      )
      .map(({ subject }) => subject.replace(/:.*/, ""));

  const { url } = (await book("2027-03-02T15:00:00.000Z")).body;
  await pass(0);
  expect(waiting()).toEqual(["Confirmed"]);
  await maya.call("PATCH", `/tasks/${meetings()[0]?.id}`, { due_at: "2027-03-02T16:00:00.000Z" });
  await pass(0);
  await pass(3);
  expect(waiting()).toEqual(["New time"]);
  service.setTime("2027-03-02T15:00:30.000Z");
  await pass(0);
  expect(waiting()).toEqual(["New time", "Reminder"]);
  await open(`${url}/no`, { method: "POST" });
  for (let tries = 0; tries < 4; tries++) await pass(10);
  expect(waiting()).toEqual(["New time"]);
  await pass(60);
  expect(waiting()).toEqual([]);
});

test.each([
  ["the computer was off", []],
  ["no server could be reached", ["2027-03-07T15:10:00Z"]],
])("a guest gets one reminder if both are due after %s", async (_, triedAt) => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { service, maya, book } = await shop();
  const smtp_host = DOWN;
  maya.account.write((tx) =>
    insert(tx, "email_accounts", { email_address: "maya@joinery.test", smtp_host }),
  );
  await book("2027-03-08T15:00:00.000Z");
  for (const time of ["2027-03-01T10:00:00Z", ...triedAt, "2027-03-08T14:05:00Z"]) {
    service.setTime(time);
    for (let tick = 0; tick < 3; tick++) await service.service.tick();
  }
  const waiting = maya.account.all<{ subject: string }>(
    "SELECT subject FROM email_messages WHERE folder = 'scheduled' AND deleted_at IS NULL",
  );
  expect(waiting.map(({ subject }) => subject.replace(/:.*/, ""))).toEqual([
    "Confirmed",
    "Reminder",
  ]);
});

test("if the owner's mailbox has stopped working, Halvery's own address writes, once", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const mails = await mailServer();
  const { service, maya, book } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  await maya.call("POST", "/email-accounts", silentMailbox("maya@joinery.test"));
  await book("2027-03-05T15:00:00.000Z");
  await service.service.tick();
  expect(mails.subjects()).toEqual([]);
  for (let minutes = 0; minutes < 30; minutes += 6) {
    service.setTime(6 * MINUTE_MS);
    await service.service.tick();
  }
  expect(mails.subjects()).toEqual(["Confirmed: Site visit with Maya's"]);
  const waiting = "SELECT id FROM email_messages WHERE folder <> 'sent' AND deleted_at IS NULL";
  expect(maya.account.all(waiting)).toEqual([]);
});

test("a text is sent once, however often the email beside it is tried", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const twilio = await fakeTwilio(() => new Date());
  const { service, maya, book } = await shop(
    {},
    { ...twilio.env, HALVERY_SMTP_URL: `smtp://${DOWN}:1` },
  );
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await maya.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  await book("2027-03-05T15:00:00.000Z");
  for (let tries = 0; tries < 4; tries++) {
    service.setTime(10 * MINUTE_MS);
    await service.service.tick();
  }
  const [mail] = maya.account.all("SELECT state FROM jobs WHERE kind = 'email.send'");
  expect(mail).toEqual({ state: "waiting" });
  expect(twilio.texts).toHaveLength(1);
});
