import { expect, test, vi } from "vitest";
import type { LeadForm } from "../../../domain/api/campaigns/forms.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { createContact } from "../../contacts/contacts.ts";
import { refuse } from "../../core/refusal.ts";
import { insert } from "../../core/store/account.ts";
import { campaignAccount, email } from "../testing.ts";

type Shop = Awaited<ReturnType<typeof campaignAccount>>;

async function newForm({ call }: Shop, changes: object = {}): Promise<LeadForm> {
  const made = await call<{ form: LeadForm }>("POST", "/forms", { template_id: "contact-me" });
  const { id } = made.body.form;
  return (await call<{ form: LeadForm }>("PATCH", `/forms/${id}`, changes)).body.form;
}

/** Acts as a visitor's browser, which opens the form and sends it after a minute. */
function visitor({ on }: Shop, { url }: LeadForm, query = "") {
  const path = `${url}${query}`;
  const open = async (headers = {}) =>
    (await on.service.fetch(new Request(path, { headers }))).text();
  async function post(answers: Record<string, string>, wait = 60_000, headers = {}) {
    const page_opened = /name="page_opened" value="([^"]+)"/.exec(await open())?.[1] ?? "";
    on.setTime(wait);
    const body = new URLSearchParams({ page_opened, ...answers });
    return on.service.fetch(new Request(path, { method: "POST", headers, body }));
  }
  return {
    open,
    /** Sends the form like a browser without scripts. */
    post,
    async send(answers: Record<string, string>, wait?: number) {
      const reply = await post(answers, wait, { accept: "application/json" });
      const body = (await reply.json()) as Record<string, unknown>;
      return { status: reply.status, body };
    },
  };
}

const ada = {
  your_name: "Ada Long",
  email: "ada@x.example",
  phone: "+1 416 555 0101",
  how_can_we_help: "A <b>window</b> seat",
  you_may_write_to_me_about_this_i_can_cha: "yes",
};

test("a submitted form becomes a contact with tags, a note, a task and a consent, once", async () => {
  const shop = await campaignAccount();
  const { account } = shop;
  const status = account.write((tx) => insert(tx, "contact_statuses", { name: "New lead" }));
  const form = await newForm(shop, { tags: ["website", "seat"], status_id: status });
  const { send, open } = visitor(shop, form);

  expect(await send({ ...ada, email: "ada", your_name: "" })).toEqual({
    status: 400,
    body: { faults: { your_name: "Please fill this in.", email: "This isn't an email address." } },
  });
  expect((await send(ada, 500)).body.message).toContain("press the button once more");
  expect((await send({ ...ada, your_homepage: "http://spam.example" })).status).toBe(200);
  expect((await send({ ...ada, how_can_we_help: "x".repeat(10_000_000) })).status).toBe(413);
  expect(account.all("SELECT id FROM contacts")).toEqual([]);

  expect((await send(ada)).body.thanks).toContain("Thank you!");
  expect((await send({ ...ada, phone: "" })).status).toBe(200);
  expect(await open()).not.toContain("ada@x.example");

  const contacts = account.all("SELECT first_name, last_name, email, status_id FROM contacts");
  expect(contacts).toEqual([
    { first_name: "Ada", last_name: "Long", email: "ada@x.example", status_id: status },
  ]);
  const [note] = account.all<{ body: string }>("SELECT body FROM notes");
  expect(note?.body).toMatch(
    /A <b>window<\/b> seat\nAgreed on 2027-03-01 at .* UTC: “You may write/,
  );
  expect(account.all("SELECT name FROM tags ORDER BY name")).toEqual([
    { name: "seat" },
    { name: "website" },
  ]);
  expect(account.all("SELECT due_at > created_at AS later FROM tasks")).toEqual([
    { later: 1 },
    { later: 1 },
  ]);
  expect(account.all("SELECT channel, source, form_name FROM contact_consents")).toEqual([
    { channel: "email", source: "form", form_name: "Contact me" },
  ]);
  const { body } = await shop.call<{ submissions: object[] }>(
    "GET",
    `/forms/${form.id}/submissions`,
  );
  expect(body.submissions).toHaveLength(2);
  expect(body.submissions[0]).toMatchObject({ contact_name: "Ada Long", data: { phone: "" } });

  // She fills in the form for her child, whose name is stored only in the note.
  await send({ ...ada, your_name: "Lily Long" });
  const notes = account.all<{ body: string }>("SELECT body FROM notes");
  expect(notes.filter((one) => one.body.includes(": Lily Long"))).toHaveLength(1);
});

test("the link in a campaign fills in the recipient's name, and the submission shows the campaign", async () => {
  const shop = await campaignAccount();
  const form = await newForm(shop);
  const ben = { first_name: "Ben", last_name: "Reed", email: "ben@x.example" };
  shop.account.write((tx) => createContact(tx, { ...ben, phone: "+14165550177" }));
  const id = await shop.campaign({
    name: "Spring",
    content: email("Hi", `<a href="${form.url}">Ask</a>`),
  });
  await shop.call("POST", `/campaigns/${id}/send-now`);
  await shop.pass(3);
  const query = /\/f\/[\w-]+(\?r=[\w-]+)"/.exec(shop.resend.mails[0]?.html ?? "")?.[1];
  const { open, send } = visitor(shop, form, query);
  // The email may have been forwarded, so the form shows no more than the email.
  expect(await open()).toContain('value="Ben Reed"');
  expect(await open()).toContain('value="ben@x.example"');
  expect(await open()).not.toContain("555");
  expect(
    (await send({ your_name: "Ben Reed", email: "ben@x.example", how_can_we_help: "Hi" })).status,
  ).toBe(200);
  const { body } = await shop.call<{ submissions: object[] }>(
    "GET",
    `/forms/${form.id}/submissions`,
  );
  expect(body.submissions[0]).toMatchObject({ source_campaign_name: "Spring" });
});

test("a form accepts late answers, other languages and unusual phone numbers", async () => {
  const shop = await campaignAccount();
  const field = (type: string, label: string, more = {}) => ({ key: "", type, label, ...more });
  const fields = [
    field("text", "Nom"),
    field("text", "Prénom"),
    field("text", "Nom de l'entreprise"),
    field("phone", "Phone"),
    field("select", "Room", { options: ["Kitchen ", "Living  room", ""], required: true }),
  ];
  const { send } = visitor(shop, await newForm(shop, { fields }));
  const marie = { nom: "de la Tour", pr_nom: "Marie Anne", phone: "ext. 12, ask for me" };
  expect((await send({ ...marie, room: "Living room" }, 40 * DAY_MS)).status).toBe(200);
  const faulty = { ...marie, room: "Cellar", phone: "1".repeat(101) };
  expect((await send(faulty)).body.faults).toMatchObject({
    room: "Please pick one of these.",
    phone: "This isn't a phone number.",
  });
  const contacts = "SELECT first_name, last_name, phone FROM contacts";
  expect(shop.account.all(contacts)).toEqual([
    { first_name: "Marie Anne", last_name: "de la Tour", phone: marie.phone },
  ]);
  const whole = [field("text", "Nom complet"), field("email", "Email")];
  const other = visitor(shop, await newForm(shop, { fields: whole }));
  await other.send({ nom_complet: "Luc Roy", email: "luc@x.example" });
  expect(shop.account.all(contacts)).toContainEqual({
    first_name: "Luc",
    last_name: "Roy",
    phone: null,
  });
});

test("a form leads to the page that its owner has chosen, also without scripts", async () => {
  const shop = await campaignAccount();
  const next = "https://shop.example/thanks";
  const { post } = visitor(shop, await newForm(shop, { redirect_url: next }));
  const { status, headers } = await post(ada);
  // Browsers would refuse a redirect, because the page's security rules don't allow its form to lead to another site.
  expect([status, headers.get("refresh")]).toEqual([200, `0;url=${next}`]);
});

test("within another site a form is shown without a frame, and texts can't contain code", async () => {
  const shop = await campaignAccount();
  const evil = "</style><script>alert(1)</script>";
  const form = await newForm(shop, { title: evil, intro: `${evil} **now**` });
  const { open } = visitor(shop, form);
  const page = await open();
  expect(page).not.toContain("<script>alert");
  expect(page).toContain("Ada&#39;s shop");
  const framed = await open({ "sec-fetch-dest": "iframe" });
  expect(framed).toContain('<html lang="en" data-framed>');
  expect(framed).not.toContain('class="shop"');
  const refused = await shop.call("PATCH", `/forms/${form.id}`, {
    redirect_url: "javascript:alert(1)",
  });
  expect(refused.status).toBe(400);
  await shop.call("DELETE", `/forms/${form.id}`);
  expect(await open()).toContain("This form is gone");
});

test("somebody who sends one form too often doesn't block other forms for the same IP address", async () => {
  const shop = await campaignAccount();
  const [flooded, other] = [await newForm(shop), await newForm(shop)];
  const { send } = visitor(shop, flooded);
  for (let times = 0; times < 60; times++) expect((await send({}, 0)).status).toBe(400);
  expect((await send(ada, 3_000)).status).toBe(429);
  expect((await visitor(shop, other).send(ada)).status).toBe(200);
});

test("forms aren't accepted while the account is full", async () => {
  const shop = await campaignAccount({ ownComputer: false });
  const { send } = visitor(shop, await newForm(shop));
  const full = refuse("ACCOUNT_FULL", "Yours is full.");
  const sizes = vi.spyOn(shop.on.service.sizes, "whyFull").mockReturnValue(full);
  expect(await send(ada)).toMatchObject({
    status: 507,
    body: { message: expect.stringContaining("Ask Ada's shop directly") },
  });
  await send(ada);
  const mails =
    "SELECT payload ->> '$.subject' AS subject FROM jobs WHERE kind = 'connections.mail'";
  expect(shop.account.all(mails)).toEqual([{ subject: "Forms and bookings aren't taken" }]);
  sizes.mockRestore();
  expect((await send(ada)).status).toBe(200);
});
