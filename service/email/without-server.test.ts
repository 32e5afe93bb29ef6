import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import type {
  EmailPeopleList,
  MailboxesReply,
  SuppressionsReply,
  ThreadsReply,
} from "../../domain/api/email.ts";
import { HOUR_MS } from "../../domain/durations.ts";
import { update } from "../core/store/account.ts";
import type { ServiceOptions } from "../create-service.ts";
import { suspend } from "../sending/suspended.ts";
import { confirmConnection, testService } from "../testing.ts";
import { addUnsent } from "./compose.ts";
import { type Mailbox, mailboxById, mailboxes, saveSecret, secretOf } from "./mailboxes.ts";
import { microsoftToken } from "./microsoft-token.ts";
import { mailOf, outgoingById } from "./outgoing.ts";
import { startSyncing } from "./sync.ts";
import { writeEmail } from "./write.ts";

async function start(options: Partial<ServiceOptions> = {}) {
  const halvery = testService({ ...options, env: { HALVERY_TEST: "1", ...options.env } });
  const client = await halvery.signUp("shop@shop.test");
  const servers = { imap_host: "mail.test", imap_port: 993, imap_secure: true };
  await client.call("POST", "/email-accounts", {
    ...servers,
    email_address: "shop@shop.test",
    smtp_host: "mail.test",
    smtp_port: 465,
    smtp_secure: true,
    username: "shop",
    password: "secret",
  });
  const receive = (mail: object) =>
    halvery.call("POST", "/test/inbound", { kind: "email", to: "shop@shop.test", ...mail });
  return { ...halvery, service: halvery.service, halvery, client, receive };
}

test("a new email is announced once, and is linked when its sender becomes a contact", async () => {
  const { client, receive, setTime, service } = await start();
  const since = "2027-03-01T09:00:00.000Z";
  expect((await receive({ subject: "Offer" })).body).toMatchObject({ inserted: 1 });
  setTime(1_000);
  const news = await client.call("GET", `/notifications/since?email=${since}`);
  expect(news.body.email).toEqual([{ from: "Ada Lovelace", subject: "Offer" }]);

  const people = await client.call<EmailPeopleList>("GET", "/import/email-people");
  expect(people.body.people).toEqual([
    { email: "ada@far.test", name: "Ada Lovelace", sent: 0, received: 1 },
  ]);
  const ada = { first_name: "Ada", email: "ADA@far.test" };
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", ada);
  await service.tick();
  const threads = await client.call<ThreadsReply>("GET", "/email-threads");
  expect(threads.body.threads).toMatchObject([{ contact_id: body.contact.id }]);
  const log = await client.call("GET", `/activity?contact_id=${body.contact.id}`);
  expect(log.body.activity).toContainEqual(
    expect.objectContaining({ entity_type: "email", action: "received" }),
  );
});

test("no email is lost if a program gives all its emails the same id", async () => {
  const { receive } = await start();
  const inserted = async (day: number) => {
    const raw = `Message-ID: <form@shop.test>\r\nDate: ${day} Mar 2027 09:00:00 +0000\r\n\r\nHi`;
    return (await receive({ raw })).body.inserted;
  };
  expect([await inserted(1), await inserted(2), await inserted(2)]).toEqual([1, 1, 0]);
});

test("a backup restores emails and their search, and doesn't contain the password", async () => {
  const { client, receive, signUp } = await start();
  await receive({ subject: "Offer", text: "A blue bicycle for Wałęsa" });
  const backup = await client.call("GET", "/backup/export");
  expect(JSON.stringify(backup.body)).not.toContain("secret");
  await receive({ subject: "Later", text: "Another bicycle" });
  const replace = { data: backup.body, mode: "replace", password: "correct horse" };
  expect((await client.call("POST", "/backup/restore", replace)).status).toBe(200);
  for (const typed of ["bicycle", "walesa", "Wałęsa"]) {
    const found = await client.call<ThreadsReply>("GET", `/email-threads?search=${typed}`);
    expect(found.body.threads.map(({ subject }) => subject)).toEqual(["Offer"]);
  }
  const mailboxes = await client.call<MailboxesReply>("GET", "/email-accounts");
  expect(mailboxes.body.accounts).toMatchObject([{ has_smtp_password: true }]);

  const other = await signUp();
  await other.call("POST", "/backup/restore", { data: backup.body, mode: "merge" });
  const home = await other.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC");
  expect(home.body.stopped).toMatchObject([{ section: "emailIntegration", isMessages: true }]);
});

test("opens and clicks are counted, and the links can't lead to other addresses", async () => {
  const { client, service, call } = await start({ publicUrl: () => "https://crm.shop.test" });
  const { account } = client;
  // Email programs warn of links that lead elsewhere than their text says.
  const typed = '<a href="https://shop.test">https://shop.test</a>';
  const id = account.write((tx) =>
    addUnsent(tx, mailboxById(tx), "scheduled", {
      to: [{ email: "ada@far.test" }],
      subject: "Hi",
      body_text: "Hi",
      body_html: `<a href="https://shop.test/?a=1&amp;b=2">Shop</a> ${typed}`,
      track_opens: true,
    }),
  );
  const message = outgoingById(account, id);
  if (!message) throw new Error("It is gone.");
  const html = String(mailOf(service, account, message).html).replaceAll(
    "https://crm.shop.test",
    "",
  );
  expect(html).toContain(typed);
  const [, click = ""] = /href="([^"]+)"/.exec(html) ?? [];
  const [, open = ""] = /src="([^"]+)"/.exec(html) ?? [];
  const visit = (path: string) => service.fetch(new Request(`http://service${path}`));
  expect((await visit(click)).headers.get("location")).toBe("https://shop.test/?a=1&b=2");
  expect((await visit(open)).headers.get("content-type")).toBe("image/gif");
  expect((await call("GET", click.replace("shop.test", "evil.test"))).status).toBe(404);
  expect(
    account.get("SELECT open_count, click_count FROM email_messages WHERE id = ?", id),
  ).toEqual({ open_count: 1, click_count: 1 });
  account.write((tx) => suspend(tx, ["email"]));
  expect((await visit(click)).status).toBe(404);
});

test('the do-not-email list shows reasons, and keeps contacts with the tag "bounced"', async () => {
  const { client } = await start();
  const emails = ["<One@far.test>", '"two@far.test"', "no address"];
  const added = await client.call("POST", "/email-suppressions", { emails, source: "imported" });
  expect(added.body).toEqual({
    invalid: ["no address"],
    message: "2 addresses added. 1 could not be read.",
  });
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Two",
    email: "two@far.test",
  });
  const tag = await client.call<{ tag: { id: string } }>("POST", "/tags", { name: "Bounced" });
  await client.call("PATCH", `/contacts/${body.contact.id}/tags`, { add: [tag.body.tag.id] });
  const remove = (email: string) => client.call("DELETE", `/email-suppressions/${email}`);
  expect((await remove("one@far.test")).body).toMatchObject({ still_bounced: false });
  expect((await remove("two@far.test")).body).toMatchObject({ still_bounced: true });
  const list = await client.call<SuppressionsReply>("GET", "/email-suppressions");
  expect(list.body.suppressions).toMatchObject([
    { email: "two@far.test", contact_name: "Two", source: "bounced", removable: false },
  ]);
});

test.each([
  ["there is no network", null, ""],
  [
    "Microsoft refuses for a reason of its own",
    { error: "invalid_client" },
    ", and it can't send emails",
  ],
])(
  "emails of a mailbox at Microsoft wait while %s, and the home screen shows why",
  async (_, refusal, alsoStopped) => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const provider = createServer((_, reply) => {
      if (refusal) reply.writeHead(401).end(JSON.stringify(refusal));
      else reply.destroy();
    });
    await new Promise<void>((listening) => provider.listen(0, "127.0.0.1", listening));
    onTestFinished(() => void provider.close());
    const MICROSOFT_LOGIN_URL = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
    const env = { MICROSOFT_CLIENT_ID: "app", MICROSOFT_LOGIN_URL };
    const { client, service, setTime } = await start({ env });
    const { account } = client;
    const letter = account.write((tx) => {
      const [mailbox] = mailboxes(tx) as [Mailbox];
      const signedIn = { ...mailbox, provider: "microsoft_oauth" } as const;
      update(tx, "email_accounts", mailbox.id, { provider: "microsoft_oauth" });
      saveSecret(tx, service.secrets, signedIn, { refresh_token: "r" });
      startSyncing(tx, mailbox.id);
      return writeEmail(tx, { to: [{ email: "ada@far.test" }], subject: "Hi", body_text: "Hi" });
    });
    for (let hour = 0; hour < 48; hour++) {
      setTime(HOUR_MS);
      await service.tick();
    }
    expect(outgoingById(account, letter)?.folder).toBe("scheduled");
    const { body } = await client.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC");
    expect(body.stopped).toMatchObject([
      { what: `Mail to shop@shop.test doesn't come in${alsoStopped}` },
    ]);
  },
);

test("a mailbox at Microsoft is connected by signing in there and confirming here", async () => {
  const asked: URLSearchParams[] = [];
  const claims = Buffer.from(JSON.stringify({ email: "maya@shop.test", name: "Maya" }));
  const provider = createServer(async (request, reply) => {
    asked.push(new URLSearchParams(String(Buffer.concat(await request.toArray()))));
    reply.end(
      JSON.stringify({
        access_token: "a",
        refresh_token: `r${asked.length}`,
        expires_in: 3600,
        id_token: `e30.${claims.toString("base64url")}.x`,
      }),
    );
  });
  await new Promise<void>((listening) => provider.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void provider.close());
  const { halvery, client, service } = await start({
    publicUrl: () => "http://127.0.0.1:4000",
    env: {
      MICROSOFT_CLIENT_ID: "app",
      MICROSOFT_LOGIN_URL: `http://127.0.0.1:${(provider.address() as AddressInfo).port}`,
    },
  });
  const { body } = await client.call("GET", "/integrations/microsoft-mail/connect-url");
  const page = new URL(String(body.connect_url)).searchParams;
  expect(page.get("redirect_uri")).toBe("http://localhost:4000");
  expect(page.get("scope")).toContain("offline_access https://outlook.office.com/IMAP");

  const back = await service.fetch(
    new Request(`http://service/?code=c&state=${page.get("state")}`),
  );
  const question = /name="question" value="([^"]+)"/.exec(await back.text())?.[1] ?? "";
  const mailboxes = () =>
    client.account.all("SELECT id, email_address FROM email_accounts WHERE provider <> 'imap'");
  expect(mailboxes()).toEqual([]);
  const agree = { method: "POST", body: new URLSearchParams({ question }) };
  const done = await service.fetch(new Request("http://service/auth/connect/callback", agree));
  expect(done.status).toBe(200);
  expect(mailboxes()).toEqual([]);
  await confirmConnection(client, { whose: "maya@shop.test" });
  const [mailbox] = mailboxes() as { id: string }[];
  expect(mailbox).toMatchObject({ email_address: "maya@shop.test" });
  const stored = mailboxById(client.account, mailbox?.id);
  expect(secretOf(client.account, service.secrets, stored)).toEqual({ refresh_token: "r1" });
  expect(asked[0]?.get("code_verifier")).toHaveLength(43);

  // An access token is renewed when it has expired, also after the clock was ahead.
  const passed = async (time: string) => {
    halvery.setTime(time);
    const secret = secretOf(client.account, service.secrets, stored) as { refresh_token: string };
    await microsoftToken(service, client.account, stored, secret);
    return asked.length;
  };
  expect(await passed("2027-03-05T09:00:00Z")).toBe(2);
  expect(await passed("2027-03-05T09:50:00Z")).toBe(2);
  expect(await passed("2027-03-02T09:00:00Z")).toBe(3);
});
