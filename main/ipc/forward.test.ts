import { expect, test } from "vitest";
import { contract } from "../../bridge/contract/index.ts";
import { type Group, isOperation } from "../../bridge/operation.ts";
import type { FrontdeskBriefReply } from "../../domain/api/frontdesk.ts";
import { line } from "../../service/billing/testing.ts";
import { visit } from "../../service/calendar/testing.ts";
import { insert } from "../../service/core/store/account.ts";
import { field, client as signer, somePdf } from "../../service/documents/testing.ts";
import type { Client } from "../../service/testing.ts";
import { step } from "../../service/workflows/testing.ts";
import type { Shell } from "../../shell/shell.ts";
import { registerCalendarHandlers } from "./calendar.ts";
import { registerDealsHandlers } from "./deals.ts";
import { registerEmailHandlers } from "./email/index.ts";
import { registerPhoneHandlers } from "./phone/index.ts";
import { registerRecordsHandlers } from "./records/index.ts";
import { registerTagsHandlers } from "./tags/index.ts";
import { registerTasksHandlers } from "./tasks/index.ts";
import { loseReplies, testDesktop } from "./testing.ts";
import { registerTextsHandlers } from "./texts/index.ts";

/** Returns the arguments for each operation that creates a record, by its name in the contract. */
async function records(contact_id: string, company_id: string): Promise<Record<string, unknown[]>> {
  const address = { street: "1 Main St", city: "Toronto" };
  const lease = { name: "lease.pdf", b64: Buffer.from(await somePdf()).toString("base64") };
  const paper = { contact_id, currency: "CAD", issue_date: "2027-03-01", lines: [line()] };
  const chair = { name: "Chair", unit_price: "100", default_tax_rate: "" };
  const totals = { taxes: [], charges: [] };
  return {
    "contacts.create": [{ first_name: "Ben" }],
    "contactAddresses.create": [contact_id, address],
    "companies.create": [{ name: "Oak & Co" }],
    "companyAddresses.create": [company_id, address],
    "deals.create": [{ title: "Table", contact_id }],
    "deals.contactStatuses.create": [{ name: "Regular" }],
    "deals.pipelines.create": [{ name: "Repairs" }],
    "deals.stages.create": [{ name: "Measured" }],
    "tasks.create": [{ title: "Call Ada", due_at: "2027-03-02T09:00:00.000Z" }],
    "notes.create": [{ body: "Wants oak", contact_id }],
    "tags.create": [{ name: "wood" }],
    "savedViews.create": [{ name: "Oak", entity: "contact", filter_json: "{}" }],
    "customFields.create": [{ entity: "contact", field_type: "text", label: "Wood" }],
    "sms.templates.create": [{ name: "Thanks", body: "Thank you" }],
    "emailTemplates.create": [{ name: "Thanks", subject: "Thanks", body: "Thank you" }],
    "voicemailDrops.create": ["Thanks"],
    "ilvy.createPlaybook": [{ key: "review", name: "Review" }],
    "ilvy.createScheduled": [{ contact_id, scheduled_at: "2027-03-02T15:00:00.000Z" }],
    "meetingTypes.create": [visit],
    "calendarFeed.create": [],
    "invoices.create": [{ ...paper, ...totals, due_date: "2027-03-15" }],
    "quotes.create": [{ ...paper, ...totals, valid_until: "2027-03-15" }],
    "invoiceItems.create": [{ ...chair, base_currency: "CAD", prices: {} }],
    "billingProfiles.create": [{ contact_id }],
    "timeEntries.create": [{ contact_id, duration: "1:00" }],
    "documents.templates.create": [
      { name: "Lease", message: null, file: lease, roles: [signer], fields: [field()] },
    ],
    "recordFiles.add": [
      { entity_type: "contact", entity_id: contact_id, name: "a.txt", data_b64: "aGk=" },
    ],
    "campaigns.create": [{ name: "Spring" }],
    "forms.create": [{ template_id: "contact-me" }],
    "workflows.create": [
      { name: "Greet", trigger_type: "manual", steps: [step("create_note", { body: "Hi" })] },
    ],
    "webhooks.create": [{ name: "Shop", url: "https://shop.test/in", events: ["deal.won"] }],
    "inboundWebhooks.create": [{ name: "Shop", mapping_mode: "native", enable_signing: true }],
    "mcpKeys.create": ["Helper"],
  };
}

/** Ilvy, the receptionist, schedules calls only if she is able to make them. */
async function prepareCalls({ account, call }: Client): Promise<void> {
  const api_key = new Uint8Array();
  account.write((tx) => insert(tx, "agent_accounts", { api_key, agent_id: "ilvy" }));
  const { template } = (await call<FrontdeskBriefReply>("GET", "/frontdesk-brief")).body;
  const brief = { ...template.brief, business_name: "Oak & Co", one_liner: "We mend bicycles." };
  await call("PUT", "/frontdesk-brief", { brief });
}

const operationsIn = (group: Group, path = ""): string[] =>
  Object.entries(group).flatMap(([name, entry]) =>
    isOperation(entry) ? [path + name] : operationsIn(entry, `${path}${name}.`),
  );

test("a record of any kind is created once, even if the reply is lost and the user tries again", async () => {
  const shell = {} as Shell;
  const { api, client, service } = await testDesktop(
    registerDealsHandlers,
    registerRecordsHandlers,
    registerTagsHandlers,
    registerTasksHandlers,
    registerTextsHandlers,
    (endpoint) => registerCalendarHandlers(endpoint, shell),
    (endpoint) => registerEmailHandlers(endpoint, shell),
    (endpoint) => registerPhoneHandlers(endpoint, shell),
  );
  await prepareCalls(client);
  const contact = await api.contacts.create({ first_name: "Ada", phone: "+14165550111" });
  const company = await api.companies.create({ name: "Tessier" });
  const all = await records(contact.id, company.id);
  const creating = operationsIn(contract).filter((name) => /\.create([A-Z]|$)/.test(name));
  expect(Object.keys(all)).toEqual(expect.arrayContaining(creating));

  const createAll = async () => {
    const outcomes = Object.entries(all).map(async ([name, args]) => {
      const create = name.split(".").reduce((part: unknown, key) => Object(part)[key], api);
      const reply = await (create as (...args: unknown[]) => Promise<unknown>)(...args).catch(
        ({ code, message }) => ({ ok: false, code, message }),
      );
      const { ok = true, code = "", message = "" } = reply as Record<string, unknown>;
      return [name, ok ? "created" : code === "NETWORK" ? "no reply" : message];
    });
    return Object.fromEntries(await Promise.all(outcomes));
  };
  const every = (outcome: string) =>
    Object.fromEntries(Object.keys(all).map((name) => [name, outcome]));
  const rows = () =>
    Object.keys(client.account.tables).flatMap((table) =>
      client.account.all(`SELECT '${table}' AS "table", * FROM ${table}`),
    );

  let isDown = true;
  const isWrite = ({ method, url }: Request) => method === "POST" && !url.includes("/internal/");
  loseReplies(service, (request) => isDown && isWrite(request));
  expect(await createAll()).toEqual(every("no reply"));
  const created = rows();
  isDown = false;
  expect(await createAll()).toEqual(every("created"));
  expect(rows()).toEqual(created);
  // After a reply, the same arguments create new records.
  await createAll();
  expect(rows().length).toBeGreaterThan(created.length + Object.keys(all).length);
});

test("if the reply is lost and the record is deleted, the next try creates a new one", async () => {
  const { api, client, service } = await testDesktop(registerDealsHandlers);
  let isDown = true;
  loseReplies(service, ({ method }) => isDown && method === "POST");
  const create = () => api.deals.create({ title: "Roof" });
  await expect(create()).rejects.toMatchObject({ code: "NETWORK" });
  isDown = false;
  const deals = () => client.account.all("SELECT id FROM deals WHERE deleted_at IS NULL");
  const [lost] = deals();
  await api.deals.delete(lost?.id as string);
  const { id } = await create();
  expect(deals()).toEqual([{ id }]);
});
