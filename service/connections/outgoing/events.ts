/** Sends the account's events to webhooks. */
import { randomUUID } from "node:crypto";
import { RESTORED_EVENTS, type RecordEvent, WEBHOOK_EVENTS } from "../../../domain/events.ts";
import { dealValueToMinor, formatMoneyMinor } from "../../../domain/money.ts";
import { type ActionName, act } from "../../actions.ts";
import { accountCurrency } from "../../billing/settings.ts";
import { causesBy, type EventOf, listen } from "../../core/jobs/events.ts";
import { chatBody, escapeFor } from "../../core/providers/webhooks.ts";
import { refuse } from "../../core/refusal.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { payloadOf } from "../../workflows/values.ts";
import { deliver } from "./deliveries.ts";
import { type Webhook, webhookById, webhooksFor } from "./webhooks.ts";

type Event = Omit<EventOf<RecordEvent>, "payload"> & { payload: object };

export const onRecordEvent = listen(
  [...WEBHOOK_EVENTS, ...RESTORED_EVENTS],
  (tx, event) => {
    const name = sentAs(event.name);
    for (const webhook of webhooksFor(tx, name)) sendEvent(tx, webhook, { ...event, name });
  },
  { wants: ({ name }, db) => webhooksFor(db, sentAs(name)).length > 0 },
);

/** A receiver that knows of a deletion has to know that the record exists again. */
const sentAs = (name: RecordEvent) => name.replace(".restored", ".updated") as RecordEvent;

function sendEvent(tx: Tx, webhook: Webhook, event: Event): void {
  const { name: type, entity_id, created_at } = event;
  // Workflows get the same data.
  const data = payloadOf(tx, event) as Record<string, unknown>;
  const envelope = { id: event.id, type, created_at, user_id: tx.userId, entity_id, data };
  const body =
    chatBody(webhook.url, escapeFor(webhook.url)(chatLine(tx, type, data))) ??
    JSON.stringify(envelope);
  deliver(tx, webhook, { event_type: type, body, causes: causesBy(event) });
}

/** "Deal won: Roof, $1,200.00". */
function chatLine(db: Db, event: RecordEvent, data: Record<string, unknown>): string {
  const words = event.replace(/[._]/g, " ").replace(/^sms/, "text");
  const person = [data.first_name, data.last_name].filter(Boolean).join(" ");
  const names = [
    person,
    ...["name", "title", "number", "invoice_number", "tag_name", "subject", "body"].map(
      (key) => data[key],
    ),
  ];
  const name = names.find((value) => typeof value === "string" && value !== "");
  const whom = ["contact_name", "customer_name", "from_name", "email"]
    .map((key) => data[key])
    .find((value) => typeof value === "string" && value !== "" && value !== name);
  const value = data.value_cents;
  const currency = accountCurrency(db);
  const amount =
    typeof value === "number" && value > 0
      ? formatMoneyMinor(dealValueToMinor(value, currency), currency)
      : undefined;
  const details = [name, whom, amount].filter(Boolean).join(", ").slice(0, 500);
  return `${words.charAt(0).toUpperCase()}${words.slice(1)}${details && `: ${details}`}`;
}

const SAMPLES: Record<string, [make: ActionName, fields: object]> = {
  contact: [
    "contact.create",
    { first_name: "Test", last_name: "Contact", email: "test@example.com", phone: "+14165550100" },
  ],
  company: ["company.create", { name: "Test company", website: "https://example.com" }],
  deal: ["deal.create", { title: "Test deal", value_cents: 100_000 }],
  task: ["task.create", { title: "Test task" }],
};

/** Returns the event's name. */
export function sendTest(account: Account, id: string): string {
  const webhook = webhookById(account, id);
  if (!webhook.is_active) throw refuse("CONFLICT", "This webhook is paused. Resume it first.");
  const wanted = (JSON.parse(webhook.events) as string[]).find(
    (name) => SAMPLES[name.split(".")[0] ?? ""],
  );
  const name = (wanted ?? "contact.created") as RecordEvent;
  const event = { ...sampleOf(account, name.split(".")[0] as string), id: randomUUID(), name };
  account.write((tx) => sendEvent(tx, webhook, event));
  return name;
}

/** Creates a real record and rolls it back, so that the receiver sees all fields. */
function sampleOf(account: Account, kind: string): Event {
  const [make, fields] = SAMPLES[kind] as [ActionName, object];
  let event: Event | undefined;
  const rollback = new Error("This was only a sample.");
  try {
    account.write((tx) => {
      act(tx, make, fields);
      const row = tx.get<Event & { payload: string }>(
        "SELECT * FROM events WHERE name = ? ORDER BY rowid DESC LIMIT 1",
        `${kind}.created`,
      );
      event = row && { ...row, payload: JSON.parse(row.payload), causes: [] };
      throw rollback;
    });
  } catch (error) {
    if (error !== rollback) throw error;
  }
  return event as Event;
}
