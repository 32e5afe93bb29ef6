import { expect, test } from "vitest";
import { mailServer, shop } from "../../service/calendar/testing.ts";
import { guestWindow } from "../testing/guests.ts";

/** Opens the public booking page as a guest in the given time zone. */
async function visit(
  timezoneId: string,
  options: Parameters<typeof shop>[1] = {},
  type: Parameters<typeof shop>[0] = {},
) {
  const opened = await shop({ intake_questions: [], ...type }, options);
  const page = await guestWindow(opened.service.service, {
    timezoneId,
    locale: "en-US",
    viewport: { width: 900, height: 900 },
  });
  await page.clock.setFixedTime("2027-03-10T12:00:00Z");
  opened.service.setTime("2027-03-10T12:00:00Z");
  await page.goto("https://crm.test/book/maya/site-visit");
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  async function fill() {
    await page.getByLabel("Name").fill("Aroha Ngata");
    await page.getByLabel("Email").fill("aroha@example.test");
    await page.getByLabel("Phone").fill("+64 21 555 018");
  }
  /**
   * Intercepts the next request. Without `replyAfter` its reply is lost, otherwise the reply waits for this promise.
   */
  const interceptNext = (reachesService: boolean, replyAfter?: Promise<void>) =>
    page.route(
      "**/site-visit",
      async (route) => {
        const request = route.request();
        const headers = { "content-type": "application/json" };
        const sent = { method: "POST", headers, body: request.postData() };
        const reply =
          reachesService && (await opened.service.service.fetch(new Request(request.url(), sent)));
        await replyAfter;
        if (!replyAfter || !reply) return route.abort();
        await route.fulfill({ status: reply.status, body: await reply.text() });
      },
      { times: 1 },
    );
  return { ...opened, page, press, fill, interceptNext };
}

test("in the week when the clocks change, guest and shop see the same moment in their own time", async () => {
  const smtp = await mailServer();
  const { page, press, fill, meetings, service } = await visit("Pacific/Auckland", {
    HALVERY_SMTP_URL: smtp.url,
  });
  await page.getByRole("main").getByText("Auckland time").waitFor();
  // In Toronto this is Monday, 15 March, 9 AM. The clocks there changed the night before.
  await press("Tuesday, March 16");
  await press("2:00 AM");
  await fill();
  await press("Book Tuesday, March 16 at 2:00 AM");
  await page.getByText("You're booked").waitFor();
  await page.getByText("Tuesday, March 16 at 2:00 AM").waitFor();
  expect(meetings().map(({ due_at }) => due_at)).toEqual(["2027-03-15T13:00:00.000Z"]);
  await service.service.tick();
  expect(smtp.last()).toContain("Tuesday, March 16, 2027 at 2:00 AM, Auckland time");
});

test("for a meeting at a place, guests see the time of that place, even on a phone in another zone", async () => {
  const mails = await mailServer();
  const { page, press, fill, meetings, service } = await visit(
    "Pacific/Auckland",
    { HALVERY_SMTP_URL: mails.url },
    { location_type: "in-person", location: "12 Quay Street" },
  );
  await page.getByRole("main").getByText("Eastern Time").waitFor();
  await press("Monday, March 15");
  await press("9:00 AM");
  await fill();
  await press("Book Monday, March 15 at 9:00 AM");
  await page.getByText("You're booked").waitFor();
  await page.getByText("Monday, March 15 at 9:00 AM").waitFor();
  expect(meetings().map(({ due_at }) => due_at)).toEqual(["2027-03-15T13:00:00.000Z"]);
  await service.service.tick();
  expect(mails.last()).toContain("Monday, March 15, 2027 at 9:00 AM, Eastern Time");
});

test("guests in other time zones see the same date for a meeting of a whole day", async () => {
  const mails = await mailServer();
  const { page, maya, service } = await visit("Pacific/Honolulu", { HALVERY_SMTP_URL: mails.url });
  const ada = { first_name: "Ada", email: "ada@example.test" };
  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", ada);
  await maya.call("POST", "/tasks", {
    ...{ title: "Fair", kind: "meeting", contact_id: body.contact.id, reminder_sms_hours: [24] },
    due_at: "2027-03-19T04:00:00.000Z",
  });
  await service.service.tick();
  await service.service.tick();
  expect(mails.last()).toContain("\nFriday, March 19, 2027\n");
  await page.goto(/https:\/\/crm\.test\/book\/manage\/[\w-]+/.exec(mails.last())?.[0] ?? "");
  await page.getByText("Friday, March 19, 2027", { exact: true }).waitFor();
});

test("if the chosen time was taken in the meantime, the guest keeps the entered data and sees the other times", async () => {
  const { page, press, fill, book, meetings } = await visit("America/Toronto");
  await press("Monday, March 15");
  await press("10:00 AM");
  await fill();
  expect((await book("2027-03-15T14:00:00.000Z")).status).toBe(201);
  await press("Book Monday, March 15 at 10:00 AM");
  await page.getByText("This time was taken a moment ago.", { exact: false }).waitFor();
  expect(await page.getByRole("button", { name: "10:00 AM", exact: true }).count()).toBe(0);
  await press("11:00 AM");
  await press("Book Monday, March 15 at 11:00 AM");
  await page.getByText("You're booked").waitFor();

  await page.getByText("Pick another time").click();
  await press("Friday, March 12");
  await press("9:00 AM");
  await press("Move to Friday, March 12 at 9:00 AM");
  await page.getByText("Friday, March 12 at 9:00 AM").waitFor();
  await page.getByText("Cancel it…").click();
  await press("Cancel the meeting");
  await page.getByText("This is cancelled").waitFor();
  expect(meetings().map(({ title }) => title)).toEqual(["Site visit — with Ruth Castellan"]);
});

test("the heading names the visible months with their years", async () => {
  const { page, service } = await visit("America/Toronto");
  const months = page.getByRole("heading", { name: /20/ });
  expect(await months.textContent()).toBe("March – April 2027");
  await page.clock.setFixedTime("2027-12-28T12:00:00Z");
  service.setTime("2027-12-28T12:00:00Z");
  await page.reload();
  expect(await months.textContent()).toBe("December 2027 – January 2028");
});

test("after lost replies, the page shows the booking that the shop has stored", async () => {
  const { page, press, fill, book, meetings, interceptNext } = await visit("America/Toronto");
  const starts = () => meetings().map(({ due_at }) => due_at.slice(5, 13));
  const failed = page.getByText("That didn't get through.", { exact: false });
  await press("Monday, March 15");
  await press("9:00 AM");
  await fill();
  await interceptNext(true);
  await press("Book Monday, March 15 at 9:00 AM");
  await failed.waitFor();
  // Book the same time with a corrected address. Then reload the page and book another day.
  await page.getByLabel("Email").fill("aroha@ngata.test");
  await interceptNext(true);
  await press("Book Monday, March 15 at 9:00 AM");
  await failed.waitFor();
  expect(starts()).toEqual(["03-15T13"]);
  // Another guest books this time first, so the existing booking stays.
  await press("11:00 AM");
  expect((await book("2027-03-15T15:00:00.000Z")).status).toBe(201);
  await press("Book Monday, March 15 at 11:00 AM");
  await page.getByText("Until then you are booked on Monday, March 15, 2027 at 9:00 AM").waitFor();
  await page.reload();
  await press("Tuesday, March 16");
  await press("9:00 AM");
  await fill();
  await interceptNext(false);
  await press("Book Tuesday, March 16 at 9:00 AM");
  await failed.waitFor();
  // While a request is running, no other time can be chosen.
  const { promise: isOver, resolve: goOn } = Promise.withResolvers<void>();
  await interceptNext(true, isOver);
  await press("Book Tuesday, March 16 at 9:00 AM");
  await page.getByText("Booking…").waitFor();
  expect(await page.getByRole("button", { name: "10:00 AM" }).isDisabled()).toBe(true);
  goOn();
  await page.getByText("You're booked").waitFor();
  await page.getByText("Tuesday, March 16 at 9:00 AM").waitFor();
  expect(starts()).toEqual(["03-15T15", "03-16T13"]);
});

test("after a lost reply, a guest can book for somebody else without losing the first appointment, and can still move it", async () => {
  const { page, press, fill, meetings, interceptNext } = await visit("America/Toronto");
  const book = async (name: string, hour: number) => {
    await press("Monday, March 15");
    await press(`${hour}:00 AM`);
    await fill();
    await page.getByLabel("Name").fill(name);
    await press(`Book Monday, March 15 at ${hour}:00 AM`);
  };
  await interceptNext(true);
  await book("Mia Long", 9);
  await page.getByText("That didn't get through.", { exact: false }).waitFor();
  for (const [name, hour] of [["Tim Long", 10] as const, ["Mia Long", 11] as const]) {
    await book(name, hour);
    await page.getByText("You're booked").waitFor();
    await page.goto("https://crm.test/book/maya/site-visit");
  }
  expect(meetings().map(({ title, due_at }) => [title.slice(-8), due_at.slice(11, 13)])).toEqual([
    ["Tim Long", "14"],
    ["Mia Long", "15"],
  ]);
});

test("going back after a booking allows a second one", async () => {
  const { page, press, fill, meetings } = await visit("America/Toronto");
  await press("Monday, March 15");
  await press("9:00 AM");
  await fill();
  // Simulates "Back", which shows the page as the browser has kept it.
  await page.route("**/manage/**", (route) => route.fulfill({ status: 204 }), { times: 1 });
  await press("Book Monday, March 15 at 9:00 AM");
  await expect.poll(() => meetings().length).toBe(1);
  await page.evaluate(
    "dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true })) && null",
  );
  await press("Tuesday, March 16");
  await press("9:00 AM");
  await press("Book Tuesday, March 16 at 9:00 AM");
  await page.getByText("Tuesday, March 16 at 9:00 AM").waitFor();
  expect(meetings()).toHaveLength(2);
});

test("within another website, the button is visible, also on a day with many open times", async () => {
  const { page } = await visit("America/Toronto", {}, { duration_min: 15 });
  const src = "https://crm.test/book/maya/site-visit";
  const body = `<iframe src="${src}" style="width:100%;min-height:760px;border:0">`;
  await page.route("https://bakery.test/", (route) =>
    route.fulfill({ contentType: "text/html", body }),
  );
  await page.goto("https://bakery.test/");
  await page.frameLocator("iframe").getByRole("button", { name: "4:45 PM" }).click();
  const hidden = "document.documentElement.scrollHeight - innerHeight";
  expect(await page.frames()[1]?.evaluate(hidden)).toBe(0);
});

test("answers are stored with the questions that the guest saw, even if the shop has changed them in the meantime", async () => {
  const ask = (label: string, required = false) => ({ label, type: "text", required });
  const questions = [ask("Allergies?", true), ask("Who told you of us?")];
  const { page, press, fill, maya, type } = await visit(
    "America/Toronto",
    {},
    { intake_questions: questions },
  );
  await press("Tuesday, March 16");
  await press("9:00 AM");
  await fill();
  await page.getByLabel("Allergies?").fill("None");
  await page.getByLabel("Who told you of us?").fill("A friend");
  const intake_questions = [ask("How many?", true), ...questions.toReversed()];
  await maya.call("PATCH", `/meeting-types/${type.id}`, { intake_questions });
  await press("Book Tuesday, March 16 at 9:00 AM");
  await page.getByText("You're booked").waitFor();
  const [task] = maya.account.all<{ description: string }>("SELECT description FROM tasks");
  expect(task?.description).toMatch(/^Allergies\?\nNone\n\nWho told you of us\?\nA friend\n/);
});
