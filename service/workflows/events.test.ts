/** Checks that each event that can start a workflow really occurs. */
import { expect, test, vi } from "vitest";
import { WORKFLOW_TRIGGER_EVENTS } from "../../domain/events.ts";
import { billingAccount } from "../billing/testing.ts";
import { shop as bookedShop } from "../calendar/testing.ts";
import { campaignAccount } from "../campaigns/testing.ts";
import { mailSink } from "../core/mail/testing.ts";
import { signingAccount } from "../documents/testing.ts";
import { mailAccount, mailTest, rawMail } from "../email/testing.ts";
import { ADA, callShop, OWN } from "../phone/testing.ts";
import { type Client, type TestService, testService } from "../testing.ts";
import { step, workflowsOf } from "./testing.ts";

interface Source {
  /** Matches the events of this source. */
  about: RegExp;
  /** Causes each of these events. `listen` first creates workflows that wait for them. */
  happen(listen: (client: Client, on: TestService) => Promise<void>): Promise<unknown>;
}

const idIn = ({ body }: { body: object }): string => Object.values(body)[0].id;

const SOURCES: Record<string, Source> = {
  records: {
    about: /^(contact|company|deal|task|note|tag)\./,
    async happen(listen) {
      const on = testService();
      const client = await on.signUp();
      await listen(client, on);
      const { call, account } = client;
      const make = async (path: string, body: object) => idIn(await call("POST", path, body));
      const contact = await make("/contacts", { first_name: "Ada" });
      const company = await make("/companies", { name: "Oak" });
      const deal = await make("/deals", { title: "Roof" });
      const task = await make("/tasks", { title: "Call" });
      const tag = await make("/tags", { name: "VIP" });
      const status_id = await make("/contact-statuses", { name: "Client", color: "#112233" });
      const end = (column: string) =>
        account.get<{ id: string }>(`SELECT id FROM deal_stages WHERE ${column} = 1`)?.id;
      await make("/notes", { body: "x", contact_id: contact });
      for (const [path, changes] of [
        [`/contacts/${contact}`, { city: "Ghent" }],
        [`/contacts/${contact}`, { status_id }],
        [`/contacts/${contact}/tags`, { add: [tag] }],
        [`/contacts/${contact}/tags`, { remove: [tag] }],
        [`/companies/${company}`, { industry: "Wood" }],
        [`/deals/${deal}`, { title: "Roofs" }],
        [`/deals/${deal}`, { stage_id: end("is_won") }],
        [`/deals/${deal}`, { stage_id: end("is_lost") }],
        [`/tasks/${task}`, { title: "Call back" }],
        [`/tasks/${task}`, { is_done: true }],
      ] as const) {
        expect((await call("PATCH", path, changes)).status, path).toBe(200);
      }
      const all = { contacts: contact, companies: company, deals: deal, tasks: task };
      for (const [kind, id] of Object.entries(all)) await call("DELETE", `/${kind}/${id}`);
    },
  },
  phone: {
    about: /^(sms|call|voicemail)\./,
    async happen(listen) {
      const { client, service, twilio, call, pass } = await callShop({
        env: { HALVERY_TEST: "1" },
      });
      await listen(client, service);
      await client.call("POST", "/sms-messages", { to: ADA, body: "Hi" });
      Object.assign(twilio.texts[0] ?? {}, { status: "delivered" });
      await pass(10_000);
      twilio.next = { refuse: 21617 };
      await client.call("POST", "/sms-messages", { to: ADA, body: "Hi" });
      await service.call("POST", "/test/inbound", {
        kind: "text",
        from: ADA,
        to: OWN,
        body: "Yes",
      });
      const { sid } = call({ duration: "40" });
      twilio.calls.recordings.push({
        sid: "RE1",
        call_sid: sid,
        status: "completed",
        duration: "5",
      });
      await pass(60_000);
    },
  },
  mailbox: {
    about: /^email\./,
    async happen(listen) {
      const mail = await mailAccount();
      await mail.connect();
      // Emails of the first fetch count as old and start no workflows.
      await mail.fetch();
      await listen(mail.client, mail.halvery);
      const written = { to: "ada@far.test", subject: "Hi", body_text: "Hi" };
      await mail.client.call("POST", "/email-messages", written);
      await mail.receive(rawMail({ Subject: "Hello", "Message-ID": "<1@far.test>" }));
      await mail.fetch();
    },
  },
  billing: {
    about: /^(invoice|payment|quote)\./,
    async happen(listen) {
      const { service, account, token, call, issued, pay, quoted, link, page } =
        await billingAccount();
      await listen({ account, token, call }, service);
      await pay((await issued()).id, "100");
      await call("DELETE", `/invoices/${(await issued()).id}`);
      await page(`${await link("quotes", (await quoted()).id)}/accept`, { name: "Ada" });
      await page(`${await link("quotes", (await quoted()).id)}/decline`, { reason: "No" });
    },
  },
  forms: {
    about: /^form\./,
    async happen(listen) {
      const { on, ...client } = await campaignAccount();
      await listen(client, on);
      const { body } = await client.call<{ form: { url: string } }>("POST", "/forms", {
        template_id: "contact-me",
      });
      const { url } = body.form;
      const shown = await (await on.service.fetch(new Request(url))).text();
      on.setTime(60_000);
      const answers = {
        page_opened: /name="page_opened" value="([^"]+)"/.exec(shown)?.[1] ?? "",
        your_name: "Ada Long",
        email: "ada@x.example",
        how_can_we_help: "A window seat",
      };
      const form = { method: "POST", body: new URLSearchParams(answers) };
      await on.service.fetch(new Request(url, form));
    },
  },
  bookings: {
    about: /^meeting\./,
    async happen(listen) {
      const { service, maya, book, open } = await bookedShop();
      await listen(maya, service);
      const { url } = (await book("2027-03-02T15:00:00.000Z")).body;
      const start_at = "2027-03-03T15:00:00.000Z";
      await service.call("POST", new URL(url).pathname, { start_at, timezone: "Pacific/Auckland" });
      await open(`${url}/cancel`, { method: "POST" });
    },
  },
  documents: {
    about: /^document\./,
    async happen(listen) {
      const { url } = await mailSink();
      const shop = await signingAccount({
        env: { HALVERY_SMTP_URL: url },
        publicUrl: () => "https://sign.shop.test",
      });
      const { halvery, send, links, guest, call } = shop;
      await listen(shop, halvery);
      const asked = async () => {
        const { id } = await send();
        return { id, path: (await links(id))[0] ?? "" };
      };
      const signed = await asked();
      await guest(`${signed.path}/seen`, {});
      await guest(`${signed.path}/sign`, { answers: { "sign-client": "Ada Tessier" } });
      await guest(`${(await asked()).path}/decline`, { reason: "Too dear" });
      await call("POST", `/documents/requests/${(await asked()).id}/void`, { reason: "Wrong" });
    },
  },
};

test("each event has a source", () => {
  const sources = Object.values(SOURCES);
  const unheard = WORKFLOW_TRIGGER_EVENTS.filter(
    (event) => !sources.some(({ about }) => about.test(event)),
  );
  expect(unheard).toEqual([]);
});

for (const [name, { about, happen }] of Object.entries(SOURCES)) {
  const events = WORKFLOW_TRIGGER_EVENTS.filter((event) => about.test(event));
  const testHere = name === "mailbox" ? mailTest : test;
  testHere(`the events of ${name} start workflows`, async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    let heard = async (): Promise<string[]> => [];
    await happen(async (client, on) => {
      const workflows = workflowsOf(client, on);
      // Their only step causes no further event.
      for (const event of events) await workflows.on(event, step("delay", { delay_seconds: 0 }));
      heard = async () => {
        await workflows.settle();
        const sql = "SELECT DISTINCT triggered_by FROM workflow_runs WHERE status = 'completed'";
        return client.account.all(sql).map((run) => String(run.triggered_by));
      };
    });
    expect((await heard()).sort()).toEqual([...events].sort());
  });
}
