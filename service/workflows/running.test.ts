/*
 * Runs workflows against a test service and checks what they leave behind: notes, tasks, emails,
 * run statuses and step results. The usual path is to create a workflow, cause its event through
 * the API, await `settle` and only then look. Waits are crossed by moving the service's clock, so
 * a test must settle once before the move, to let runs enter their wait, and again after it. Every
 * workflow here that listens to an event stays in force for later events of its test until it is
 * switched off or deleted. The last test needs no service and calls `failureOf` directly.
 */
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { WorkflowStep } from "../../domain/api/workflows.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { billingAccount } from "../billing/testing.ts";
import { insert, type Tx } from "../core/store/account.ts";
import { testService } from "../testing.ts";
import { ARMS } from "./next-step.ts";
import { failureOf } from "./running.ts";
import { receiver, step, workflowsOf } from "./testing.ts";

/**
 * Each call makes a new service and signs up a new user, so the tests share no workflows, contacts
 * or notes.
 */
async function shop() {
  const on = testService();
  const client = await on.signUp();
  const workflows = workflowsOf(client, on);
  // Sets no city unless a test passes one. The branch and date tests rely on that empty field.
  const contact = async (fields: object = {}) => {
    const body = { first_name: "Ada", ...fields };
    const reply = await client.call<{ contact: { id: string } }>("POST", "/contacts", body);
    return reply.body.contact.id;
  };
  // Reads in the order of insertion, so comparing the whole list also checks the order in which
  // steps ran.
  const notes = () =>
    client.account
      .all<{ body: string }>("SELECT body FROM notes ORDER BY rowid")
      .map((n) => n.body);
  return { on, client, workflows, contact, notes };
}

/** Built from entries, because a literal object with the key `then` looks like a promise. */
const whenTrue = (...steps: WorkflowStep[]) => Object.fromEntries([[ARMS[0], steps]]);
const note = (body: string) => step("create_note", { body });

// The contact has no city, so the outer branch takes `else`. There the inner one compares "Call
// Ada" with "call ada" and holds, because `equals` ignores case. `{{nothing}}` becomes empty text.
test("steps can use the results of earlier ones, and a branch runs one of its arms", async () => {
  const { workflows, contact, notes } = await shop();
  const inner: WorkflowStep = step("branch", {
    condition: { all: [{ field: "steps.s1.output.title", op: "equals", value: "call ada" }] },
    ...whenTrue(note("inner {{steps.s1.output.title}}")),
  });
  const { id } = await workflows.on(
    "contact.created",
    step("create_task", { title: "Call {{first_name}}" }),
    step("branch", {
      condition: { any: [{ field: "entity.city", op: "is_set" }] },
      ...whenTrue(note("city")),
      else: [inner, note("{{nothing}}no city")],
    }),
    note("end"),
  );
  await contact();
  await workflows.settle();
  expect(notes()).toEqual(["inner Call Ada", "no city", "end"]);
  const [run] = await workflows.runs(id);
  expect(run?.status).toBe("completed");
  // A branch saves its result when the run enters an arm, so both branches stand before the notes
  // inside them.
  expect(run?.step_results.map(({ type, status }) => `${type} ${status}`)).toEqual([
    "create_task ok",
    "branch ok",
    "branch ok",
    "create_note ok",
    "create_note ok",
    "create_note ok",
  ]);
});

// The step throws a refusal, which `failureOf` turns into a failed outcome without another try.
// The refusal's own message therefore becomes the run's error. With `on_error: "continue"`,
// `finishStep` records the failure and goes on to the next step.
test("a failed step saves nothing, and ends its run unless the run may continue", async () => {
  const { workflows, contact, notes } = await shop();
  const bad = step("update_field", { field: "user_id", value: "x" });
  const stops = await workflows.on("contact.created", bad, note("never"));
  await workflows.on("contact.created", { ...bad, on_error: "continue" }, note("went on"));
  await contact();
  await workflows.settle();
  expect(notes()).toEqual(["went on"]);
  expect((await workflows.runs(stops.id))[0]).toMatchObject({
    status: "failed",
    error: 'A contact has no field "user_id" to change.',
  });
});

test("a wait survives a restart and an edit, and ends the run if the contact has replied", async () => {
  const { on, client, workflows, contact, notes } = await shop();
  // The fixed id lets the edit below keep this step: a waiting run finds its wait again by id, not
  // by position.
  const wait = {
    id: "w",
    ...step("delay", { delay_seconds: 3 * 86_400, stop_if: { reply: true } }),
  };
  const { id } = await workflows.on("contact.created", note("first"), wait, note("old"));
  await contact();
  const answered = await contact();
  await workflows.settle();
  expect((await workflows.get(id)).paused_runs).toBe(2);
  // Writes the reply straight into the table, for the second contact only. The first contact's run
  // must therefore go on.
  client.account.write((tx) =>
    tx.run(
      `INSERT INTO sms_messages (id, user_id, thread_key, contact_id, direction, body, created_at, updated_at)
       VALUES ('m', ?1, 'c', ?2, 'inbound', 'Hi', ?3, ?3)`,
      tx.userId,
      answered,
      tx.now,
    ),
  );
  on.restart();
  await client.call("PATCH", `/workflows/${id}`, { steps: [wait, note("new"), note("newer")] });
  on.setTime(3 * DAY_MS);
  await workflows.settle();
  // Both runs wrote "first" before the wait. Afterwards only the run without a reply continues,
  // and it takes the edited steps, so "old" never appears.
  expect(notes()).toEqual(["first", "first", "new", "newer"]);
  const runs = await workflows.runs(id);
  expect(runs.map(({ status }) => status).sort()).toEqual(["completed", "skipped"]);
  const skipped = runs.find(({ status }) => status === "skipped");
  expect(skipped?.step_results.at(-1)?.detail).toBe("They replied.");
});

// Three workflows start with the same wait of an hour. `short` is switched off for two days,
// `long` stays off, and `cut` loses the step in which its run is waiting.
test("a paused workflow keeps its runs for a week, and a run whose step was deleted fails", async () => {
  const { on, client, workflows, contact, notes } = await shop();
  const wait = { id: "w", ...step("delay", { delay_seconds: 3_600 }) };
  const ids = [1, 2, 3].map(() => workflows.on("contact.created", wait, note("after")));
  const [short, long, cut] = await Promise.all(ids);
  await contact();
  await workflows.settle();
  const patch = (id = "", changes: object) => client.call("PATCH", `/workflows/${id}`, changes);
  await patch(short?.id, { is_active: false });
  await patch(long?.id, { is_active: false });
  await patch(cut?.id, { steps: [note("other")] });
  on.setTime(2 * DAY_MS);
  await workflows.settle();
  expect(notes()).toEqual([]);
  // The wait ended long ago, so switching the workflow on continues the held run at once instead
  // of starting a new wait.
  await patch(short?.id, { is_active: true, reset_failures: true });
  await workflows.settle();
  expect(notes()).toEqual(["after"]);
  // Six more days make eight since the start, which is past the week for which `long` keeps its
  // held run.
  on.setTime(6 * DAY_MS);
  await workflows.settle();
  const states = [short, long, cut].map(async (one) => (await workflows.runs(one?.id ?? ""))[0]);
  expect((await Promise.all(states)).map((run) => run?.status)).toEqual([
    "completed",
    "expired",
    "failed",
  ]);
});

test("waits until a time or a date use the account's time zone", async () => {
  const { client, workflows, contact } = await shop();
  await client.call("PATCH", "/me", { timezone: "America/Toronto" });
  // Deletes its workflow after reading the run, or the contact of the next call would start it
  // again. The contact's `source` merely carries a date for the templates.
  const until = async (config: object) => {
    const { id } = await workflows.on("contact.created", step("delay", config));
    await contact({ source: "2027-03-20" });
    await workflows.settle();
    const [run] = await workflows.runs(id);
    await client.call("DELETE", `/workflows/${id}`);
    return [run?.status, run?.step_results[0]?.detail];
  };
  // The time there is 4 am, and the clocks change on the 14th.
  expect(await until({ until_time: "08:30" })).toEqual(["paused", "Until 2027-03-01 08:30"]);
  // Two days before 20 March is 18 March, and 09:00 is read in Toronto's time after the clock
  // change.
  const date = { until_date: "{{entity.source}}", until_offset_days: -2, until_time: "09:00" };
  expect(await until(date)).toEqual(["paused", "Until 2027-03-18 09:00"]);
  // A date in the past doesn't pause the run: the delay is done at once and, being the last step,
  // completes it. Without any date, as with the empty city below, the run is skipped.
  expect(await until({ until_date: "2027-02-01" })).toEqual(["completed", "Its time had come"]);
  expect((await until({ until_date: "{{entity.city}}" }))[0]).toBe("skipped");
});

test("twenty failures in a row switch a workflow off, and resuming clears them", async () => {
  const { client, workflows, contact } = await shop();
  const { id } = await workflows.on(
    "contact.created",
    step("move_deal_stage", { stage_id: "x", deal_id: "y" }),
  );
  // Two more than `MAX_FAILURES`: the 20th failure switches the workflow off, so the last two runs
  // are held as paused and don't raise the count to 22.
  for (let n = 0; n < 22; n++) await contact();
  await workflows.settle();
  expect(await workflows.get(id)).toMatchObject({
    is_active: false,
    last_status: "auto_paused",
    consecutive_failures: 20,
    paused_runs: 2,
  });
  await client.call("PATCH", `/workflows/${id}`, { is_active: true, reset_failures: true });
  expect(await workflows.get(id)).toMatchObject({ is_active: true, consecutive_failures: 0 });
});

test("if the service is killed amid 500 runs, each step is done once, and unknown outcomes are reported", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { on, client, workflows, notes } = await shop();
  let taken = 0;
  // Restarts at requests 90, 180, 270 and so on, while the answer to that request is still
  // outstanding.
  const { posts, url } = await receiver(() => {
    // The service restarts in the middle of a request.
    if (++taken % 90 === 0) on.restart();
    return 200;
  });
  // A random first name makes the text of each note unique, so that the test can tell a repeated
  // step from a missing one.
  const addLead = (tx: Tx) => {
    const contact_id = insert(tx, "contacts", { first_name: randomUUID() });
    insert(tx, "contact_tags", { contact_id, tag_id: "t" });
  };
  client.account.write((tx) => {
    insert(tx, "tags", { id: "t", name: "Lead" });
    for (let n = 0; n < 500; n++) addLead(tx);
  });
  // `on_error: "continue"` matters here: an unknown outcome counts as a failure, and without it
  // those runs would end before their second note.
  const { id } = await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { recurrence: "hourly", minute_of_hour: 30, audience: { tags: ["lead"] } },
    steps: [
      note("a {{first_name}}"),
      { ...step("fire_webhook", { url: `${url}?{{first_name}}` }), on_error: "continue" },
      note("b {{first_name}}"),
    ],
  });
  on.setTime(30 * 60_000);
  await workflows.settle(40);
  expect(taken).toBeGreaterThan(400);
  const all = notes();
  expect(all).toHaveLength(1_000);
  // 500 runs with two notes each give 1,000. The count alone could hide one note written twice and
  // another left out, so the texts must differ too.
  expect(new Set(all).size).toBe(1_000);
  expect(posts.length).toBeLessThanOrEqual(500);
  // Queries the table because `listRuns` returns at most 100 runs.
  const runs = client.account.all<{ status: string; results: string }>(
    "SELECT status, results FROM workflow_runs WHERE workflow_id = ?",
    id,
  );
  expect(runs).toHaveLength(500);
  const unknown = runs.filter(({ results }) => results.includes("nobody knows"));
  const sure = runs.filter(({ results }) => results.includes("HTTP 200"));
  expect(unknown.length).toBeGreaterThan(0);
  expect(unknown.length + sure.length).toBe(500);

  // Contact 501 exceeds the limit of the audience, so the next hourly start leaves a failed run
  // with that error.
  client.account.write(addLead);
  on.setTime(HOUR_MS);
  await workflows.settle(2);
  expect((await workflows.runs(id))[0]?.error).toContain("More than 500 contacts");

  // The audience depends on this tag, so deleting it switches the workflow off and clears its next
  // start.
  await client.call("DELETE", "/tags/t");
  expect(await workflows.get(id)).toMatchObject({ is_active: false, next_fire_at: null });
});

test("a reminder after a wait knows the present status of the invoice and the quote", async () => {
  const { service: on, call, account, token, issued, pay, quoted } = await billingAccount();
  const workflows = workflowsOf({ account, token, call }, on);
  const remind = (trigger_event: string, status: string) =>
    workflows.create({
      trigger_event,
      steps: [
        step("delay", { delay_seconds: 2 * 86_400 }),
        step("branch", {
          condition: { all: [{ field: "entity.status", op: "not_equals", value: status }] },
          ...whenTrue(step("create_task", { title: "{{entity.number}}: {{entity.balance}}" })),
        }),
      ],
    });
  await remind("invoice.issued", "paid");
  await remind("quote.issued", "accepted");
  const [paid, open] = [await issued(), await issued()];
  const [accepted, waiting] = [await quoted(), await quoted()];
  // Lets all four runs enter their wait while nothing is paid or accepted. The changes below then
  // reach them only if the branch reads the record afresh.
  await workflows.settle();
  await pay(paid.id, "100");
  await pay(open.id, "40");
  await call("POST", `/quotes/${accepted.id}/accept`, {});
  on.setTime(2 * DAY_MS);
  await workflows.settle();
  const tasks = account.all("SELECT title FROM tasks").map(({ title }) => title);
  // The paid invoice and the accepted quote get no task. The open invoice has 100 - 40 = 60.00
  // left, and a quote has no balance, so its title ends at the colon.
  expect(tasks.sort()).toEqual([`${open.number}: 60.00`, `${waiting.number}:`].sort());
});

// The appointment is first due on 10 March, so its reminder would be due on 9 March at 09:00. Each
// row gives the new date and a moment ten seconds after the new reminder is due.
test.each([
  ["put off", "2027-03-20T15:00:00Z", "2027-03-19T09:00:10Z"],
  ["brought forward", "2027-03-06T15:00:00Z", "2027-03-05T09:00:10Z"],
])(
  "the reminder of an appointment that was %s is sent the day before its new date",
  async (_, due_at, reminded) => {
    const { on, client, workflows, contact, notes } = await shop();
    const path = "/tasks";
    const date = { until_date: "{{entity.due_at}}", until_offset_days: -1, until_time: "09:00" };
    await workflows.on(
      "task.created",
      step("delay", date),
      step("create_note", { body: "Tomorrow!" }),
    );
    const { body } = await client.call<{ task: { id: string } }>("POST", path, {
      title: "Visit",
      due_at: "2027-03-10T15:00:00Z",
      contact_id: await contact(),
    });
    await workflows.settle();
    on.setTime("2027-03-02T10:00:00Z");
    await workflows.settle();
    await client.call("PATCH", `${path}/${body.task.id}`, { due_at });
    const end = Date.parse(reminded);
    // Goes forward a day at a time and checks before each move that nothing was sent yet. For the
    // later date it passes 9 March, which shows that the old reminder time no longer counts.
    for (let day = 9; day >= 0; day--) {
      // Skips moments before the present, so the clock never goes back.
      if (end - day * DAY_MS < on.service.now().getTime()) continue;
      expect(notes()).toEqual([]);
      on.setTime(new Date(end - day * DAY_MS).toISOString());
      await workflows.settle(3);
    }
    expect(notes()).toEqual(["Tomorrow!"]);
  },
);

// The wait was for 20 March. The date moves to 3 March while the workflow is off, so on 4 March it
// has passed, yet the note must wait until the workflow is on again.
test("a date that became earlier while the workflow was paused counts when it is resumed", async () => {
  const { on, client, workflows, contact, notes } = await shop();
  const { id } = await workflows.on(
    "task.created",
    step("delay", { until_date: "{{entity.due_at}}" }),
    step("create_note", { body: "Today!" }),
  );
  const { body } = await client.call<{ task: { id: string } }>("POST", "/tasks", {
    title: "Visit",
    due_at: "2027-03-20T15:00:00Z",
    contact_id: await contact(),
  });
  await workflows.settle();
  await client.call("PATCH", `/workflows/${id}`, { is_active: false });
  await client.call("PATCH", `/tasks/${body.task.id}`, { due_at: "2027-03-03T15:00:00Z" });
  on.setTime("2027-03-04T10:00:00Z");
  await workflows.settle();
  expect(notes()).toEqual([]);
  await client.call("PATCH", `/workflows/${id}`, { is_active: true });
  await workflows.settle();
  expect(notes()).toEqual(["Today!"]);
});

test("a workflow that fails three times in a row sends its owner one email", async () => {
  const { on, workflows, contact } = await shop();
  await workflows.on("contact.created", step("add_to_campaign", { campaign_id: "gone" }));
  const outbox = join(on.service.dataDir, "outbox");
  const mails = () => readdirSync(outbox).filter((name) => name.endsWith(".eml"));
  // Emails expected after each failure: the third reaches `WARN_AT_FAILURES`, and the fourth sends
  // none because only an exact match or a pause does. The folder may not exist before the first
  // email.
  for (const count of [0, 0, 1, 1]) {
    await contact();
    await workflows.settle();
    expect(existsSync(outbox) ? mails() : []).toHaveLength(count);
  }
  expect(readFileSync(join(outbox, mails()[0] ?? ""), "utf8")).toContain(
    "It failed 3 times in a row",
  );
});

test("a run whose step finds no room on the disk waits until there is some", () => {
  // 13 is SQLite's code for a full database or disk. With 20 tries, beyond `MAX_TRIES`, another
  // unexpected error would become a failed step, but this one is thrown again so that the job
  // stays.
  const full = Object.assign(new Error("database or disk is full"), { errcode: 13 });
  expect(() => failureOf(full, { tries: 20 })).toThrow(full);
});
