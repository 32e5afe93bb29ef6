import { expect, test } from "vitest";
import type { ContactReply } from "../../domain/api/contacts.ts";
import type { DealReply } from "../../domain/api/deals.ts";
import type { RecordEvent } from "../../domain/events.ts";
import { offeredConditionFields, offeredVariables } from "../../domain/workflows/offered-fields.ts";
import { valueAt } from "../../domain/workflows/variables.ts";
import { billingAccount } from "../billing/testing.ts";
import { shop } from "../calendar/testing.ts";
import { findOrCreateTag } from "../tags/tags.ts";
import type { Client, TestService } from "../testing.ts";
import { findRun } from "./runs.ts";
import { step, workflowsOf } from "./testing.ts";
import { valuesOf } from "./values.ts";

/** Returns the offered fields that the first run of each event can't read. */
async function findMissing(
  client: Client,
  on: TestService,
  events: RecordEvent[],
  act: () => Promise<unknown>,
) {
  const workflows = workflowsOf(client, on);
  const started = new Map<RecordEvent, string>();
  for (const event of events) {
    started.set(event, (await workflows.on(event, step("delay", { delay_seconds: 0 }))).id);
  }
  await act();
  await workflows.settle(3);
  const missing: string[] = [];
  for (const [event, workflow] of started) {
    const [first] = (await workflows.runs(workflow)).toReversed();
    const run = findRun(client.account, first?.id ?? "");
    if (!run) throw new Error(`${event} has started no run.`);
    const values = valuesOf(client.account, run);
    const variables = offeredVariables(event).flatMap((group) => group.variables);
    for (const path of [...variables.map(({ key }) => key), ...offeredConditionFields(event)]) {
      // A field that the record lacks would be read from its contact.
      const own = path.startsWith("entity.") ? { ...values, contact: {} } : values;
      if (valueAt(own, path) === undefined) missing.push(`${event}: ${path}`);
    }
  }
  return missing;
}

test("the editor only offers fields that deals, tasks, meetings and so on have", async () => {
  const { maya, service, book } = await shop();
  const { call } = maya;
  const events: RecordEvent[] = [
    "contact.created",
    "company.created",
    "deal.created",
    "deal.stage_changed",
    "task.created",
    "note.created",
    "tag.applied",
    "meeting.booked",
    "deal.deleted",
  ];
  const missing = await findMissing(maya, service, events, async () => {
    const { contact } = (await call<ContactReply>("POST", "/contacts", { first_name: "Ada" })).body;
    await call("POST", "/companies", { name: "Ada & Co" });
    const about = { contact_id: contact.id };
    const { deal } = (await call<DealReply>("POST", "/deals", { title: "Roof", ...about })).body;
    const [stage] = maya.account.all<{ id: string }>(
      "SELECT id FROM deal_stages WHERE name = 'In Progress'",
    );
    await call("PATCH", `/deals/${deal.id}`, { stage_id: stage?.id });
    await call("POST", "/tasks", { title: "Call", ...about });
    await call("POST", "/notes", { body: "Likes tea", ...about });
    const { id: tag } = maya.account.write((tx) => findOrCreateTag(tx, "Lead"));
    await call("PATCH", `/contacts/${contact.id}/tags`, { add: [tag] });
    await book("2027-03-02T15:00:00.000Z");
    const other = await call<DealReply>("POST", "/deals", { title: "Wall", ...about });
    await call("DELETE", `/deals/${other.body.deal.id}`);
  });
  expect(missing).toEqual([]);
});

test("the editor only offers fields that invoices, payments and quotes have", async () => {
  const shop = await billingAccount();
  const events: RecordEvent[] = ["invoice.issued", "payment.recorded", "quote.issued"];
  const missing = await findMissing(shop, shop.service, events, async () => {
    const { id } = await shop.issued();
    await shop.pay(id, "10");
    await shop.quoted();
  });
  expect(missing).toEqual([]);
});

test("a workflow can ask for a deal's pipeline and stage, also after both were renamed", async () => {
  const { maya, service } = await shop();
  const { call, account } = maya;
  const workflows = workflowsOf(maya, service);
  const stage = account.get<Record<"id" | "name" | "pipeline" | "pipeline_id", string>>(
    `SELECT s.id, s.name, p.name AS pipeline, p.id AS pipeline_id
     FROM deal_stages s JOIN pipelines p ON p.id = s.pipeline_id ORDER BY s.position LIMIT 1`,
  );
  const all = [
    { field: "entity.pipeline_name", op: "equals", value: stage?.pipeline },
    { field: "entity.stage", op: "equals", value: stage?.name },
  ] as const;
  const { id } = await workflows.create({
    trigger_event: "deal.created",
    condition: { all: [...all] },
    steps: [step("apply_tag", { tag_name: "New" })],
  });
  await call("PATCH", `/pipelines/${stage?.pipeline_id}`, { name: "Houses" });
  await call("PATCH", `/deal-stages/${stage?.id}`, { name: "Asked" });
  await call("POST", "/deals", { title: "Roof" });
  await workflows.settle(3);
  expect(await workflows.runs(id)).toMatchObject([{ status: "completed" }]);
});
