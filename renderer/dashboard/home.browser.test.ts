import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { openPage, type StubApi } from "../testing/browser.ts";
import { NO_DATA } from "./data.ts";

const maya = {
  id: "maya",
  email: "maya@example.test",
  display_name: "Maya Okafor",
  first_name: "Maya",
  onboarding_completed_at: "2026-01-05T09:00:00.000Z",
};

const { figures: NO_FIGURES, unpaid: NO_INVOICES } = NO_DATA;

/** Opens the home screen of an account without records. The test can replace single calls. */
function open(
  dashboard: StubApi,
  { tasks, invoices }: { tasks?: StubApi; invoices?: StubApi } = {},
) {
  const api: StubApi = {
    auth: { getActiveSession: () => ({ user: maya }) },
    settings: { getAll: () => ({}), get: () => null, set: () => {} },
    activity: { list: () => [] },
    tasks: { list: () => [], projectOccurrences: () => [], overdueCount: () => 0, ...tasks },
    invoices: { list: () => NO_INVOICES, ...invoices },
    dashboard: { figures: () => NO_FIGURES, layoutGet: () => ({ layout: null }), ...dashboard },
  };
  return openPage("", { api });
}

/** Returns the button that covers a card in edit mode. */
const cardButton = (page: Page, name: string) =>
  page.getByRole("button", { name: `Arrange ${name}`, exact: true });

test('the user can move, resize, add and remove cards by mouse and keyboard, and only "Done" saves them', async () => {
  const saved: (DashboardLayoutItem[] | "default")[] = [];
  const layout = ["stat_won", "glance_pipeline", "stat_open_deals"].map((key, i) => ({
    key,
    x: 3 * i,
    y: 0,
    w: 3,
    h: 3,
  }));
  const page = await open({
    layoutGet: () => ({ layout }),
    layoutSave: (next: DashboardLayoutItem[]) => saved.push(next),
    layoutReset: () => saved.push("default"),
  });
  const customize = page.getByRole("button", { name: "Customize" });

  await customize.click();
  await cardButton(page, "Won").press("ArrowRight");
  await page.getByRole("button", { name: "Cancel" }).click();
  await customize.click();

  const drag = async (from: [x: number, y: number], to: [x: number, y: number]) => {
    await page.mouse.move(...from);
    await page.mouse.down();
    await page.mouse.move(...to, { steps: 5 });
    await page.mouse.up();
  };
  const [won, last] = await Promise.all(
    ["Won", "Open deals"].map(async (name) => {
      const {
        x = 0,
        y = 0,
        width = 0,
        height = 0,
      } = (await cardButton(page, name).boundingBox()) ?? {};
      return { x, y, right: x + width, bottom: y + height };
    }),
  );
  if (!won || !last) throw new Error("The cards are not there.");
  await drag([won.x + 20, won.y + 20], [last.x + 20, last.y + 30]);
  await drag([last.right - 6, last.bottom - 6], [last.right - 6, last.bottom + 50]);
  await cardButton(page, "Open deals").press("Shift+ArrowDown");
  await page.getByRole("button", { name: "Remove In the pipeline" }).press("Enter");
  // In a low window, the new card at the bottom is out of view.
  await page.setViewportSize({ width: 1440, height: 480 });
  await page.getByRole("button", { name: "Add a card" }).press("Enter");
  await page.getByRole("menuitem", { name: /^Pipeline/ }).press("Enter");
  await page.waitForFunction(() => document.activeElement?.id === "arrange-pipeline");
  const top = async (name: string) =>
    (await page.getByRole("button", { name }).boundingBox())?.y ?? Number.NaN;
  expect(await top("Arrange Won")).toBeLessThan(0);
  expect(await top("Done")).toBeGreaterThan(0);
  expect(saved).toEqual([]);

  await page.getByRole("button", { name: "Done" }).click();
  await page.getByText("Dashboard saved.").waitFor();
  expect(saved).toEqual([
    [
      { key: "stat_won", x: 6, y: 0, w: 3, h: 4 },
      { key: "stat_open_deals", x: 0, y: 0, w: 3, h: 4 },
      { key: "pipeline", x: 0, y: 4, w: 5, h: 7 },
    ],
  ]);
  await customize.waitFor();
  expect(await customize.evaluate((button) => button === document.activeElement)).toBe(true);

  await customize.click();
  await page.getByRole("button", { name: "Reset" }).click();
  await page.getByText("Back to the default dashboard.").waitFor();
  await page.getByRole("heading", { name: "Needs a reply", exact: true }).waitFor();
  expect(saved[1]).toBe("default");
});

test("dragging a card onto a wider neighbour leaves no gap", async () => {
  let saved: DashboardLayoutItem[] = [];
  const layout = [
    { key: "today", x: 0, y: 0, w: 7, h: 8 },
    { key: "pipeline", x: 7, y: 0, w: 5, h: 8 },
  ];
  const page = await open({
    layoutGet: () => ({ layout }),
    layoutSave: (next: DashboardLayoutItem[]) => {
      saved = next;
    },
  });
  await page.getByRole("button", { name: "Customize" }).click();
  const card = await cardButton(page, "Pipeline").boundingBox();
  if (!card) throw new Error("The card is not there.");
  await page.mouse.move(card.x + 200, card.y + 50);
  await page.mouse.down();
  await page.mouse.move(card.x - 300, card.y + 60, { steps: 8 });
  await page.mouse.up();
  await page.getByRole("button", { name: "Done" }).click();
  await page.getByText("Dashboard saved.").waitFor();
  expect(saved.map(({ key, x, y }) => [key, x, y])).toEqual([
    ["today", 5, 0],
    ["pipeline", 0, 0],
  ]);
});

test("if the layout couldn't be loaded, it is loaded again before the user can change it", async () => {
  const layout = [{ key: "pipeline", x: 0, y: 0, w: 12, h: 7 }];
  const unreadable = { layout: null, unreadable: true };
  const replies = [unreadable, unreadable, { layout }];
  const page = await open({ layoutGet: () => replies.shift() });
  const customize = page.getByRole("button", { name: "Customize" });
  await customize.click();
  await page.getByText("Could not load your dashboard").waitFor();
  await customize.click();
  await cardButton(page, "Pipeline").waitFor();
  expect(await page.getByRole("button", { name: /^Arrange/ }).count()).toBe(1);
});

test("a notice names the parts that failed, no card claims to be empty, and the user can try again", async () => {
  let isDown = true;
  const returns = (reply: unknown) => () => {
    if (isDown) throw new Error("The account service can't be reached.");
    return reply;
  };
  const page = await open(
    { figures: returns(NO_FIGURES) },
    { tasks: { list: returns([]) }, invoices: { list: returns(NO_INVOICES) } },
  );
  const main = page.getByRole("main");
  await main
    .getByText(
      "Couldn't load the contact count, tasks, deals, unpaid invoices, texts and emails. What's shown may be incomplete.",
    )
    .waitFor();
  const text = await main.innerText();
  expect(text).toContain("today's list may be incomplete");
  expect(text).not.toMatch(
    /A clear day|No open deals|Nothing open|Nothing waiting|is paid|\$0|0 closed/,
  );
  isDown = false;
  await main.getByRole("alert").getByRole("button", { name: "Try again" }).click();
  await main.getByText("A clear day.").waitFor();
  expect(await main.getByRole("alert").count()).toBe(0);
});

test('the card "Needs a reply" lists the messages, and links to the conversations', async () => {
  const text = { kind: "sms", thread: "c:1", who: "Ada", what: "y".repeat(111), at: "2026-05-01" };
  const email = { ...text, kind: "email", thread: "t&1", who: null, what: null, at: "2026-04-01" };
  const caller_messages = [
    { kind: "voicemail", id: "c", who: "Ben", what: "Call me", at: "2026-04-20" },
    { kind: "ilvy", id: "a", who: "Cleo", what: "Wants a quote.", at: "2026-04-10" },
  ];
  const texts = Array.from({ length: 9 }, (_, i) => ({ ...text, thread: `c:${i + 2}`, who: "Bo" }));
  const figures = { ...NO_FIGURES, replies: [...texts, text, email], caller_messages };
  const page = await open({ figures: () => figures });
  await page
    .getByRole("link", {
      name: /^Needs a reply 13 conversations 10 texts, 1 email, 2 calls, oldest/,
    })
    .waitFor();
  await page.getByRole("link", { name: "Ben left a voicemail “Call me”" }).waitFor();
  await page.getByRole("link", { name: "Cleo left a message with Ilvy Wants a quote." }).waitFor();
  await page.getByText(`Ada texted “${"y".repeat(109)}…”`).waitFor();
  await page.getByRole("link", { name: "Someone emailed “(no subject)”" }).click();
  await page.waitForURL(/#\/inbox\?thread=t%261$/);
});

test("Home says that everything has been read only if it is true", async () => {
  let figures = { ...NO_FIGURES, has_unread_emails: true };
  const page = await open({ figures: () => figures });
  await page.getByText("No unread message needs a reply.").waitFor();
  figures = { ...NO_FIGURES, has_unread_emails: false };
  await page.reload();
  await page.getByText("Every text and email has been read.").waitFor();
  await page.getByText("Every text and email has been read", { exact: true }).waitFor();
});

test("if texts can't be received, Home says so, and doesn't claim that every text is read", async () => {
  const why = "Twilio doesn't accept this Account SID and Auth Token.";
  const stopped = [
    { what: "Texts and calls don't come in", why, section: "twilio", isMessages: true },
  ];
  const page = await open({ figures: () => ({ ...NO_FIGURES, stopped }) });
  await page.getByText(why).waitFor();
  await page.getByText("Nothing waiting", { exact: true }).waitFor();
  expect(await page.getByText(/^Every text and email/).count()).toBe(0);
  await page.getByRole("link", { name: "Open settings" }).click();
  await page.getByRole("heading", { name: "Phone numbers" }).first().waitFor();
});

test("what has stopped leads to the page that mends it, and a long list is folded", async () => {
  const stopped = ["A", "B", "C", "D", "E"].map((name) => ({
    what: `The workflow “${name}” is paused`,
    why: "It failed.",
    section: "workflows",
    page: { path: `/workflows?history=${name}`, label: `Mend ${name}` },
  }));
  const page = await open({ figures: () => ({ ...NO_FIGURES, stopped }) });
  await page.getByRole("link", { name: "Mend C" }).waitFor();
  expect(await page.getByRole("link", { name: "Mend D" }).count()).toBe(0);
  await page.getByRole("button", { name: "Show 2 more" }).click();
  await page.getByRole("link", { name: "Mend E" }).click();
  await expect.poll(() => page.url()).toContain("#/workflows?history=E");
});

test("completing one date of a repeating task stores it, and the user can undo it", async () => {
  const toggled: string[] = [];
  const date = {
    title: "Water the plants",
    kind: "task",
    is_done: 0,
    due_at: new Date().toISOString(),
  };
  const page = await open(
    {},
    {
      tasks: {
        projectOccurrences: () => [{ ...date, id: "s1_today", root_id: "s1", is_virtual: true }],
        materializeOccurrence: (root: string, due: string) => ({ ...date, id: `${root} ${due}` }),
        toggle: (id: string) => {
          if (toggled.length > 0) throw new Error("This task is gone.");
          toggled.push(id);
          return { ...date, id, is_done: 1 };
        },
      },
    },
  );
  await page.getByText("1 task due").first().waitFor();
  await page
    .getByRole("checkbox", { name: 'Mark task "Water the plants" complete' })
    .press("Space");
  await page.getByText("nothing booked or due today").waitFor();
  expect(toggled).toEqual([`s1 ${date.due_at}`]);
  const done = page.getByRole("checkbox", { name: 'Mark task "Water the plants" not done' });
  await page.keyboard.press("Space");
  await page.getByText("This task is gone.").waitFor();
  expect(await done.isChecked()).toBe(true);
  await page.getByRole("link", { name: "Water the plants" }).click();
  await page.waitForURL(/#\/tasks\/s1/);
});

test("a window that stays open shows the new day and new messages", async () => {
  let figures = NO_FIGURES;
  const loads: string[] = [];
  const list = ({ openDueBefore }: { openDueBefore: string }) => {
    loads.push(openDueBefore);
    return [];
  };
  const page = await open({ figures: () => figures }, { tasks: { list } });
  await page.clock.install({ time: new Date(2026, 4, 14, 23, 58) });
  await page.reload();
  await page.getByText("Thursday, May 14 · nothing").waitFor();
  await page.clock.fastForward("09:02:00");
  await page.getByText("Friday, May 15 · nothing").waitFor();
  await page.getByText("Good morning, Maya").waitFor();
  expect(loads.at(-1)).toBe(new Date(2026, 4, 16).toISOString());

  const text = { kind: "sms", thread: "c:1", who: "Ada", what: "Open today?", at: "2026-05-15" };
  figures = { ...NO_FIGURES, replies: [text] } as DashboardFigures;
  await page.clock.fastForward("01:01");
  await page.getByText("Ada texted “Open today?”").waitFor();

  // Returning to the window triggers both `useReturn` and `usePoll`, but loads the data only once.
  await page.clock.fastForward("00:31");
  const loadsBefore = loads.length;
  figures = NO_FIGURES;
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByText("Ada texted “Open today?”").waitFor({ state: "detached" });
  expect(loads.length - loadsBefore).toBe(1);
});
