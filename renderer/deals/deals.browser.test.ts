import { expect, test } from "vitest";
import type { DealListOptions } from "../../bridge/contract/deals.ts";
import type { Deal, DealStageRecord } from "../../domain/api/deals.ts";
import { sumByStage } from "../../domain/deal-figures.ts";
import { lift, openPage, type StubApi } from "../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };

const stages = ["Enquiry", "Quoted", "Won", "Lost", "Callback"].map((name, position) => ({
  id: `s${position}`,
  name,
  position,
  color: "#2563EB",
  pipeline_id: name === "Callback" ? "service" : "shop",
  probability: position === 1 ? 50 : null,
  is_won: name === "Won" ? 1 : 0,
  is_lost: name === "Lost" ? 1 : 0,
})) as DealStageRecord[];

const wardrobe = {
  id: "d1",
  title: "Built-in wardrobe",
  value_cents: 100_000,
  stage_id: "s0",
  position: 0,
  stage_name: "Enquiry",
  is_won: 0,
  is_lost: 0,
  tags: [],
  created_at: "2026-01-05T09:00:00.000Z",
  updated_at: "2026-01-05T09:00:00.000Z",
} as unknown as Deal;

type Move = (id: string, stageId: string, position: number, reason?: string) => unknown;

const pipelines = [
  { id: "shop", name: "Shop", is_default: true },
  { id: "service", name: "Service", is_default: false },
];
const wood = { id: "f1", label: "Wood", field_key: "wood", field_type: "text" };

/** Deals in the other pipeline. A full first page means that there may be more. */
const callbacks = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ ...wardrobe, id: `c${i}`, stage_id: "s4" }));

async function openBoard(
  move: Move,
  setValues?: (...call: unknown[]) => unknown,
  others: Deal[] = [],
  beforeList: () => unknown = () => {},
  beforeChoices: () => unknown = () => {},
) {
  let stored: unknown = wardrobe;
  const api: StubApi = {
    auth: { getActiveSession: () => ({ user }) },
    settings: { getAll: () => ({}), get: () => null, set: () => {} },
    savedViews: { list: () => [] },
    customFields: { list: () => [wood], setValues: setValues ?? (() => ({})) },
    tasks: { overdueCount: () => 0 },
    notes: { list: () => [] },
    activity: { list: () => [] },
    contacts: {
      async pick(name: string) {
        await beforeChoices();
        return [
          { id: name, first_name: name, company_id: `${name}'s`, company_name: `${name} Ltd` },
        ];
      },
    },
    companies: { pick: (name: string) => [{ id: name, name }] },
    deals: {
      async list({ perStage }: DealListOptions = {}) {
        if (perStage) return [stored, ...callbacks(perStage)];
        await beforeList();
        return [stored, ...others];
      },
      figures: (since: string) => sumByStage([stored as Deal, ...others], since),
      moveToStage: async (...call: Parameters<Move>) => {
        stored = await move(...call);
        return stored;
      },
      stages: {
        async list() {
          await beforeChoices();
          return stages;
        },
      },
      pipelines: { list: () => pipelines },
    },
  };
  const page = await openPage("", { api });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/deals'");
  const card = page.getByRole("button", { name: wardrobe.title });
  await card.waitFor();
  const column = (name: string) => page.getByRole("region", { name, exact: true });
  return { page, card, column, cardIn: (name: string) => column(name).getByText(wardrobe.title) };
}

test("a dropped card is shown in its new stage at once, and goes back if the service refuses the move", async () => {
  const moves: unknown[][] = [];
  let refuse = () => {};
  const { page, card, column, cardIn } = await openBoard((...move) => {
    moves.push(move);
    return new Promise((_, reject) => {
      refuse = () => reject(new Error("The stage is no longer there."));
    });
  });
  await card.hover();
  await page.mouse.down();
  await column("Quoted").hover();
  // The board only looks for the column after the card has been lifted.
  await column("Quoted").hover({ position: { x: 60, y: 60 } });
  await page.getByText("Over Quoted.").waitFor({ state: "attached" });
  await page.mouse.up();
  await cardIn("Quoted").waitFor();
  await page.getByText("Weighted").waitFor();
  await expect.poll(() => page.getByLabel("Figures").textContent()).toContain("Weighted$500");
  refuse();
  await page.getByText("The stage is no longer there.").waitFor();
  await cardIn("Enquiry").waitFor();
  expect(moves).toEqual([["d1", "s1", 0, undefined, "s0"]]);
});

test("by keyboard, a deal can be marked as lost, and the reason is asked only once", async () => {
  const moves: unknown[][] = [];
  const { page, card, cardIn } = await openBoard((...move) => {
    moves.push(move);
    return { ...wardrobe, stage_id: "s3", stage_name: "Lost", is_lost: 1, lost_reason: "Price" };
  });
  await card.focus();
  await lift(page);
  await page.getByText("Over Enquiry.").waitFor({ state: "attached" });
  for (const place of ["Quoted", "Won", "Lost"]) {
    await page.keyboard.press("ArrowRight");
    await page.getByText(`Over ${place}.`).waitFor({ state: "attached" });
  }
  await page.keyboard.press("Enter");
  await page.getByLabel("Reason").fill(" Price ");
  await page.keyboard.press("Enter");
  await cardIn("Lost").waitFor();
  expect(moves).toEqual([["d1", "s3", 0, "Price", "s0"]]);
});

test("a long column renders few cards, the arrow keys reach all of them, and a dropped card is scrolled to", async () => {
  const many = Array.from({ length: 500 }, (_, i) => ({
    ...wardrobe,
    id: `m${i}`,
    title: `Shelf ${i}`,
    stage_id: "s1",
    position: i,
  }));
  const moved = { ...wardrobe, stage_id: "s1", position: 500 };
  const { page, card, column, cardIn } = await openBoard(() => moved, undefined, many);
  const shelf = (i: number) => page.getByRole("button", { name: `Shelf ${i} `, exact: false });
  await card.press("ArrowRight");
  for (let i = 0; i < 60; i++) await page.keyboard.press("ArrowDown");
  await expect.poll(() => page.evaluate("document.activeElement.dataset.card")).toBe("m60");
  expect(await column("Quoted").locator("[data-card]").count()).toBeLessThan(40);
  await expect.poll(() => shelf(60).isVisible()).toBe(true);

  await card.focus();
  await lift(page);
  await page.getByText("Over Enquiry.").waitFor({ state: "attached" });
  await page.keyboard.press("ArrowRight");
  await page.getByText("Over Quoted.").waitFor({ state: "attached" });
  await page.keyboard.press("Enter");
  await cardIn("Quoted").waitFor();
  const bottom = async () => (await cardIn("Quoted").boundingBox())?.y;
  await expect.poll(bottom).toBeLessThan(900);
  await expect.poll(() => page.evaluate("document.activeElement.dataset.card")).toBe("d1");
});

test("while most deals are still loading, totals and moves count all of them, and a search waits for them", async () => {
  const shelf = { ...wardrobe, id: "d2", title: "Shelf", position: 1 };
  const quoted = { ...shelf, id: "d3", stage_id: "s1" };
  const moves: unknown[][] = [];
  const { promise, resolve } = Promise.withResolvers<void>();
  const { page, card, column } = await openBoard(
    (...move) => {
      moves.push(move);
      return { ...wardrobe, stage_id: "s1", position: 1 };
    },
    undefined,
    [shelf, quoted],
    () => promise,
  );
  await column("Enquiry").getByText("$2,000").waitFor();
  await card.press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Quoted" }).click();
  await expect.poll(() => moves).toEqual([["d1", "s1", 1, undefined, "s0"]]);
  await page.keyboard.press("Escape");
  await page.getByLabel("Search deals").fill("shelf");
  await card.waitFor({ state: "hidden" });
  expect(await page.getByText("No deals match.").count()).toBe(0);
  resolve();
  await column("Quoted").getByText("Shelf").waitFor();
});

test("Back closes a deal's drawer and leaves the board as it was", async () => {
  const { page, card } = await openBoard(() => null);
  await page.getByLabel("Search deals").fill("ward");
  await card.click();
  const drawer = page.getByRole("dialog", { name: wardrobe.title });
  await drawer.waitFor();
  await page.goBack();
  await drawer.waitFor({ state: "hidden" });
  expect(await page.getByLabel("Search deals").inputValue()).toBe("ward");
  // After "Close", "Back" doesn't open the drawer again, even if it was opened by keyboard.
  await page.getByText("Table", { exact: true }).click();
  await page.getByRole("link", { name: wardrobe.title }).press("Enter");
  await drawer.getByRole("button", { name: "Close" }).click();
  await drawer.waitFor({ state: "hidden" });
  await page.goBack();
  await expect.poll(() => page.evaluate("location.hash")).not.toContain("deals");
});

test("the figures can be scrolled by keyboard in a narrow window", async () => {
  const { page } = await openBoard(() => null);
  await page.setViewportSize({ width: 620, height: 600 });
  await page.getByRole("button", { name: "Pipeline: Shop" }).focus();
  await page.keyboard.press("Tab");
  for (let i = 0; i < 20; i++) await page.keyboard.press("ArrowRight");
  const last = page.getByLabel("Figures").getByText("Avg. cycle");
  await expect.poll(async () => (await last.boundingBox())?.x).toBeLessThan(560);
});

test("the drawer stays open when a deal moves to another pipeline, and Escape saves the typed text", async () => {
  const stored: unknown[] = [];
  const moved = { ...wardrobe, stage_id: "s4", stage_name: "Callback" };
  const { page, card } = await openBoard(
    () => moved,
    (...call) => {
      stored.push(call);
      return { wood: "Ash" };
    },
  );
  await card.press("Enter");
  const drawer = page.getByRole("dialog", { name: wardrobe.title });
  await drawer.getByRole("button", { name: "Pipeline: Shop" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Service" }).click();
  await drawer.getByRole("button", { name: "Callback", pressed: true }).waitFor();
  await drawer.getByLabel("Wood").fill("Ash");
  await page.keyboard.press("Escape");
  await drawer.waitFor({ state: "hidden" });
  expect(stored).toEqual([["deal", "d1", { wood: "Ash" }, { wood: "" }]]);
});

test("typed letters stay in their field, although the stages and the chosen contact arrive later", async () => {
  let isSlow = false;
  let arrival = Promise.withResolvers<void>();
  const wait = () => isSlow && arrival.promise;
  const { page } = await openBoard(() => wardrobe, undefined, [], undefined, wait);
  isSlow = true;
  await page.keyboard.press("Control+n");
  await page.keyboard.type("Adam");
  arrival.resolve();
  const stage = page.getByRole("dialog").getByLabel("Stage");
  await expect.poll(() => stage.inputValue()).toBe("s0");
  await page.keyboard.type(" Smith");
  expect(await page.getByRole("dialog").getByLabel("Title").inputValue()).toBe("Adam Smith");

  arrival = Promise.withResolvers();
  await page.getByPlaceholder("Search contacts").fill("Ada");
  await page.keyboard.press("Enter");
  const notes = page.getByRole("dialog").getByLabel("Notes");
  await notes.focus();
  await page.keyboard.type("Likes");
  arrival.resolve();
  await page.getByRole("button", { name: "Remove Ada", exact: true }).waitFor();
  await page.keyboard.type(" tea");
  expect(await notes.inputValue()).toBe("Likes tea");

  // What follows Enter is for the next fields.
  await page.getByRole("button", { name: "Remove Ada", exact: true }).click();
  arrival = Promise.withResolvers();
  await page.keyboard.type("Bea");
  await page.keyboard.press("Enter");
  await page.keyboard.type("2027-12-24");
  await page.keyboard.press("Tab");
  arrival.resolve();
  await page.getByRole("button", { name: "Remove Bea", exact: true }).waitFor();
  const closeDate = page.getByRole("dialog").getByLabel("Close date");
  await expect.poll(() => closeDate.inputValue()).toBe("Dec 24, 2027");
});

test("removing the contact of a new deal also removes the contact's company, but not one that the user has chosen", async () => {
  const { page } = await openBoard(() => wardrobe);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const choose = async (field: "contacts" | "companies", text: string) => {
    await page.getByPlaceholder(`Search ${field}`).fill(text);
    await page.getByRole("button", { name: text }).click();
  };
  await button("New deal").click();
  await choose("contacts", "Ada");
  await button("Remove Ada").click();
  await choose("contacts", "Bea");
  await button("Remove Bea Ltd").click();
  await choose("companies", "Quay");
  await button("Remove Bea").click();
  await choose("contacts", "Ada");
  await button("Remove Quay").waitFor();
});

test("a deal that a colleague has moved changes its column without a click", async () => {
  const shelf = { ...wardrobe, id: "d2", title: "Shelf" };
  const others = [shelf];
  let answer = async () => {};
  const read = () => answer();
  const { page, card, column } = await openBoard(() => undefined, undefined, others, read);
  await page.clock.install();
  await page.evaluate("location.hash = '#/tasks'");
  await card.waitFor({ state: "detached" });
  await page.evaluate("location.hash = '#/deals'");
  await column("Enquiry").getByText("Shelf").waitFor();
  others[0] = { ...shelf, stage_id: "s1" };
  await page.clock.fastForward("00:31");
  await column("Quoted").getByText("Shelf").waitFor();

  answer = () => Promise.reject(new Error("Nobody answers."));
  await page.clock.fastForward("00:31");
  const note = page.getByText("What's shown may be incomplete.");
  await note.waitFor();
  const { promise, resolve } = Promise.withResolvers<void>();
  const asked = new Promise<void>((begin) => {
    answer = () => {
      begin();
      return promise;
    };
  });
  await page.clock.fastForward("00:31");
  await asked;
  // The message stays during the request. Otherwise the board would move each time.
  expect(await note.isVisible()).toBe(true);
  resolve();
  await note.waitFor({ state: "detached" });
});
