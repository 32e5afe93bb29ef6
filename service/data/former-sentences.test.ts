import { expect, test } from "vitest";
import { CAMPAIGN_STOOD, CAMPAIGN_TOO_LATE } from "../../domain/api/campaigns/campaigns.ts";
import { EMAIL_TOO_LATE } from "../../domain/api/email.ts";
import type { TagReply } from "../../domain/api/tags.ts";
import { MAYBE_SENT } from "../../domain/api/texts.ts";
import { insert } from "../core/store/account.ts";
import { type Client, type TestService, testService } from "../testing.ts";
import { step, workflowsOf } from "../workflows/testing.ts";
import { backupOf, restore } from "./testing.ts";

const MAYBE_MAILED =
  "This email may not have been sent: the connection to the mail server broke off. Ask the recipient before you send it again.";
const text = { direction: "outbound", thread_key: "p:1", status: "failed" };
const mail = { direction: "outbound", folder: "outbox-failed", received_at: "2027-03-01" };
const campaign = { name: "News", channel: "email", status: "paused" };
const schedule = { invoice_id: "i", frequency: "monthly", first_date: "2027-03-01" };

/** Rows as former versions stored them, with the code that each gets. */
const FORMER: [table: string, row: Record<string, string>, code: string | null][] = [
  ["sms_messages", { ...text, error_message: MAYBE_SENT }, "MAYBE_SENT"],
  ["sms_messages", { ...text, error_message: "Unreachable destination" }, null],
  ["email_messages", { ...mail, send_error: MAYBE_MAILED }, "MAYBE_SENT"],
  ["email_messages", { ...mail, send_error: EMAIL_TOO_LATE }, "TOO_LATE"],
  ["campaigns", { ...campaign, problem: CAMPAIGN_TOO_LATE }, "TOO_LATE"],
  ["campaigns", { ...campaign, problem: CAMPAIGN_STOOD }, "STOOD_STILL"],
  ["campaign_recipients", { status: "failed", failure_reason: MAYBE_SENT }, "MAYBE_SENT"],
  ["invoice_schedules", { ...schedule, last_error: "Its customer was deleted." }, "CUSTOMER_GONE"],
];

const CODED = [...new Set(FORMER.map(([table]) => table))];

async function update({ account }: Client, on: TestService) {
  account.write((tx) => tx.run("DELETE FROM schema_steps WHERE name = 'data:problem-codes'"));
  on.restart();
}

/** Deletes the rows, and restores them from a backup of a former version. */
async function bringBack(client: Client) {
  const data = await backupOf(client);
  const tables = Object.entries(data.tables ?? {}).map(([table, rows]) => [
    table,
    (rows as object[]).map((row) => ({ ...row, problem_code: undefined, missing: undefined })),
  ]);
  client.account.write((tx) => {
    for (const table of ["workflows", ...CODED]) tx.run(`DELETE FROM ${table}`);
  });
  const former = { ...data, tables: Object.fromEntries(tables) };
  const { body } = await restore(client, { data: former, mode: "merge" });
  expect(body).toMatchObject({ errors: [] });
}

test.each([
  ["an update", update],
  ["a restored backup", bringBack],
])("after %s from a former version, rows get codes for their sentences", async (_, pass) => {
  const on = testService();
  const client = await on.signUp();
  const { call } = client;
  const workflows = workflowsOf(client, on);
  const tags = await Promise.all(
    ["VIP", "The “big” one"].map(
      async (name) => (await call<TagReply>("POST", "/tags", { name })).body.tag,
    ),
  );
  const { id } = await workflows.create({
    trigger_event: "contact.created",
    condition: {
      all: tags.map(({ name }) => ({ field: "entity.tags", op: "not_contains", value: name })),
    },
    steps: [step("create_note", { body: "Hi" })],
  });
  for (const tag of tags) await call("DELETE", `/tags/${tag.id}`);
  const problem =
    "The tag “VIP” that it asks for was deleted. The tag “The “big” one” that it asks for was deleted.";
  expect(await workflows.get(id)).toMatchObject({ is_active: false, problem });
  const ids = client.account.write((tx) => {
    tx.run("UPDATE workflows SET problem = ?, missing = NULL", problem);
    return FORMER.map(([table, row]) => insert(tx, table, row));
  });

  await pass(client, on);
  const codes = FORMER.map(([table], i) =>
    client.account.get(`SELECT problem_code AS code FROM ${table} WHERE id = ?`, ids[i]),
  );
  expect(codes).toEqual(FORMER.map(([, , code]) => ({ code })));
  const again = await call("POST", `/email-messages/${ids[2]}/send`);
  expect(again).toMatchObject({ status: 409, body: { message: MAYBE_MAILED } });
  expect(await workflows.get(id)).toMatchObject({ is_active: false, problem });
  for (const tag of tags) await call("POST", "/undo", { kind: "tags", ids: [tag.id] });
  expect(await workflows.get(id)).toMatchObject({ is_active: true, problem: null });
});
