import { expect, test } from "vitest";
import type { BookingFields, MeetingType, MeetingTypeFields } from "../../domain/api/calendar.ts";
import { openPage } from "../testing/browser.ts";

const type = {
  id: "visit",
  name: 'Site "visit" & talk',
  slug: "visit",
  duration_min: 60,
  availability: { days: [1], start: "09:00", end: "17:00", timezone: "UTC" },
  reminder_sms_hours: [24, 1],
  intake_questions: [],
  is_active: 1,
  imported_from: null,
} as unknown as MeetingType;

interface Options {
  slug?: string | null;
  site?: object;
  timezoneId?: string;
}

async function openBookings({ slug = "maya", site = {}, timezoneId }: Options = {}) {
  const types = [type];
  const calls: unknown[][] = [];
  let refusal: string | undefined;
  const replyWith = (reply: object) =>
    refusal ? { ok: false, code: "CONFLICT", message: refusal } : { ok: true, ...reply };
  const page = await openPage("", {
    permissions: ["clipboard-read", "clipboard-write"],
    ...(timezoneId && { timezoneId }),
    api: {
      auth: {
        getActiveSession: () => ({
          user: {
            id: "maya",
            email: "maya@shop.test",
            slug,
            timezone: "Europe/Lisbon",
            onboarding_completed_at: "2026-01-05",
          },
        }),
      },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      contactStatuses: { list: () => ({ statuses: [] }) },
      invoiceSettings: { get: () => ({ settings: { business_address: "4 Mill Lane\nGuelph" } }) },
      contacts: {
        pick: (name: string) => (name === "Ada" ? [{ id: "ada", first_name: "Ada" }] : []),
      },
      meetingTypes: {
        list: () => ({
          ok: true,
          items: types,
          site: {
            base_url: "https://crm.test",
            reach: "everybody",
            sends_mail: true,
            own_sender: "bookings@crm.test",
            ...site,
          },
        }),
        create(fields: MeetingTypeFields) {
          calls.push(["create", fields]);
          if (!refusal) types.push({ ...type, ...fields, id: "new", is_active: 1 } as MeetingType);
          return replyWith({ item: types.at(-1) });
        },
        update(...args: unknown[]) {
          calls.push(["update", ...args]);
          return replyWith({ item: type });
        },
        slots: (_: string, day: string) => ({ ok: true, slots: [`${day}T10:00:00.000Z`] }),
        bookFor(id: string, booking: BookingFields) {
          calls.push([id, booking]);
          return booking.allow_overlap
            ? { ok: true, message: "Booked." }
            : {
                ok: false,
                conflict: true,
                conflicts: [{ title: "Choir", start_at: booking.start_at }],
              };
        },
        getEmailSender: () => ({ ok: true, sender: "auto" }),
        setEmailSender: (sender: string) => replyWith({ sender }),
        updateSlug(chosen: string) {
          calls.push(["slug", chosen]);
          return replyWith({ user: { slug: chosen } });
        },
      },
      email: { accounts: () => [], sendAs: { list: () => [] }, unreadCount: () => 0 },
      resend: { status: () => ({ connected: false, from_email: null }) },
      calendlyImport: {
        preview(rows: object[], past: boolean) {
          calls.push(["preview", rows.length, past]);
          return {
            meeting_types: { create: 1, existing: 0, list: [] },
            contacts: { create: 0, update: 1 },
            meetings: { create: 1, link: 0, future: 1, past: 0, already: 0, cancelled: 0 },
            bad_rows_total: 5,
            bad_rows: [2, 3, 4, 5, 6].map((row) => ({ row, reason: "no start" })),
            timezone: "UTC",
            sample_times: [],
            columns: { event_type: "Event", responses: [] },
          };
        },
        run(rows: object[], past: boolean) {
          calls.push(["run", rows.length, past]);
          return {
            done: {
              meeting_types_created: 1,
              contacts: { created: 0, updated: 1 },
              meetings: { created: 1, linked: 0, already: 0 },
            },
          };
        },
      },
    },
  });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/bookings'");
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await button("Edit").waitFor();
  return {
    page,
    calls,
    button,
    refuse(message?: string) {
      refusal = message;
    },
    clipboard: () => page.evaluate("navigator.clipboard.readText()"),
  };
}

test("a meeting type can be created, and the form keeps its values if the service refuses them", async () => {
  const { page, button, calls, refuse } = await openBookings();
  await button("New meeting").click();
  await page.getByLabel("Name").pressSequentially("Intro call");
  await button("Wed").click();
  await page.getByLabel("Duration").selectOption("custom");
  await page.getByLabel("Meeting length in minutes").fill("47.6");
  await page.getByLabel("Location type").selectOption("in-person");
  await button("Use your business address: 4 Mill Lane, Guelph").click();
  refuse("Another meeting type has the URL slug already.");
  await button("Create").click();
  await page.getByText("has the URL slug already").waitFor();
  refuse();
  await button("Create").click();
  await page.getByText("2 meeting types").waitFor();
  expect(calls[1]).toEqual([
    "create",
    expect.objectContaining({
      name: "Intro call",
      slug: "intro-call",
      duration_min: 48,
      location: "4 Mill Lane, Guelph",
      availability: expect.objectContaining({ days: [1, 2, 4, 5], overrides: [] }),
    }),
  ]);
});

test("links and embed codes can be copied, and a type that can't be paused stays active", async () => {
  const { page, button, refuse, clipboard } = await openBookings();
  // The shop has moved to Lisbon, so the page names the zone of the type's hours.
  await page.getByText("Hours in UTC").waitFor();
  await button("Copy").click();
  await page.getByText("Copied to clipboard").waitFor();
  expect(await clipboard()).toBe("https://crm.test/book/maya/visit");
  await button("Embed").click();
  await page.getByText("Embed code copied.", { exact: false }).waitFor();
  expect(await clipboard()).toBe(
    '<iframe src="https://crm.test/book/maya/visit" title="Book Site &quot;visit&quot; &amp; talk" loading="lazy" style="width:100%;min-height:760px;border:0;"></iframe>',
  );
  refuse("Not now.");
  const sender = page.getByLabel("Booking emails come from");
  await sender.selectOption("halvery");
  await page.getByText("Not now.").waitFor();
  expect(await sender.inputValue()).toBe("auto");
  await page.getByText("Not now.").waitFor({ state: "detached" });
  const toggle = page.getByRole("switch");
  await toggle.click();
  await page.getByText("Not now.").waitFor();
  expect(await toggle.getAttribute("aria-checked")).toBe("true");
});

test("without a slug there is no link to copy, and the page warns of what doesn't work", async () => {
  const { page, button, calls } = await openBookings({
    slug: null,
    site: { reach: "this computer", sends_mail: false },
  });
  await page.getByText("These links work on this computer only, and no emails are sent").waitFor();
  expect(await button("Embed").count()).toBe(0);
  await button("Copy").click();
  await page.getByText("Set your public slug above first.").waitFor();
  await button("Change").click();
  const field = page.getByLabel("Your part of the address");
  await field.fill("Ma");
  await field.press("Enter");
  await page.getByText("3-32 lowercase letters, numbers, or dashes.").waitFor();
  await field.fill("Maya");
  await field.press("Enter");
  await page.getByText("Public URL updated.").waitFor();
  expect(calls).toEqual([["slug", "maya"]]);
});

test("a meeting for a new person can be booked by keyboard, even if it overlaps another one", async () => {
  const { page, button, calls } = await openBookings();
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const waitForStep = (question: string) => page.getByRole("dialog", { name: question }).waitFor();
  await button("Book a meeting").press("Enter");
  await button("10:00 AM").waitFor();
  await button("10:00 AM").press("Enter");
  await button("Next").press("Enter");
  await waitForStep("Where?");
  await page.keyboard.type("Bring the plans");
  await press("Enter");
  await waitForStep("With who?");
  // Enter is pressed before the search has found Ada.
  await page.keyboard.type("Ada");
  await press("Enter");
  await button("Choose someone else").press("Enter");
  await page.keyboard.type("Ruth");
  await press("Tab", "Enter", "Tab");
  await page.keyboard.type("ruth@castellan.test");
  await press("Enter");
  await waitForStep("Check and book");
  await press("Enter");
  await page.getByText("Choir").waitFor();
  await button("Book anyway").press("Enter");
  await page.getByText("Booked.").waitFor();
  const booking = {
    start_at: expect.stringContaining("T10:00"),
    name: "Ruth",
    email: "ruth@castellan.test",
    phone: "",
    location_type: "video",
    location: "Bring the plans",
  };
  expect(calls).toEqual([
    ["visit", { ...booking, allow_overlap: false }],
    ["visit", { ...booking, allow_overlap: true }],
  ]);
  expect(await page.evaluate("document.activeElement.textContent")).toBe("Book a meeting");
});

test("in another time zone, the user also sees the guest's time", async () => {
  const { page, button } = await openBookings({ timezoneId: "America/Sao_Paulo" });
  await button("Book a meeting").click();
  await button("7:00 AM").click();
  for (const question of ["Where?", "With who?"]) {
    await button("Next").click();
    await page.getByRole("dialog", { name: question }).waitFor();
  }
  await page.keyboard.type("Ada");
  await page.keyboard.press("Enter");
  await button("Next").click();
  await page.getByText(/10:00 AM, UTC$/).waitFor();
});

test("a Calendly export is previewed, then imported with the chosen options", async () => {
  const { page, button, calls } = await openBookings();
  await button("Import from Calendly").click();
  const choose = (text: string) =>
    page
      .locator("input[type=file]")
      .setInputFiles({ name: "events.csv", mimeType: "text/csv", buffer: Buffer.from(text) });
  await choose("Event,Start\n");
  await page.getByText("The file has no rows under its header.").waitFor();
  await choose("Event,Start\nCall,2027-03-01 10:00\n");
  await page
    .getByText("5 rows skipped: line 2 (no start), line 3 (no start), line 4 (no start), …")
    .waitFor();
  await page.getByLabel("Include past bookings", { exact: false }).uncheck();
  await expect.poll(() => calls.length).toBe(2);
  await button("Import").click();
  await page.getByText("1 meeting type created, turned off until you check them.").waitFor();
  expect(calls).toEqual([
    ["preview", 1, true],
    ["preview", 1, false],
    ["run", 1, false],
  ]);
});
