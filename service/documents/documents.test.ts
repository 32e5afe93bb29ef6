import { constants, deflateRawSync, deflateSync } from "node:zlib";
import { expect, test, vi } from "vitest";
import type {
  SignerRole,
  SigningRequestReply,
  SigningRequestsReply,
  SigningTemplateReply,
} from "../../domain/api/documents.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { mailSink } from "../core/mail/testing.ts";
import { fakeTwilio } from "../core/providers/twilio-testing.ts";
import { backupOf, restore } from "../data/testing.ts";
import { slowRequest } from "../testing.ts";
import { client, field, me, second, signingAccount, somePdf } from "./testing.ts";

const SIGNED = {
  answers: { "sign-client": "Ada Tessier", "sign-signer2": "Ben", "sign-me": "Maya" },
};
const kindsOf = (events: { event: string }[]) => events.map(({ event }) => event);

/** An account with a public address and a mail server that accepts its emails. */
async function publicAccount(...line: Parameters<typeof mailSink>) {
  const { url, mails } = await mailSink(...line);
  const shop = await signingAccount({
    env: { HALVERY_SMTP_URL: url },
    publicUrl: () => "https://sign.shop.test",
  });
  const subjects = async () => (await mails()).map((mail) => [mail.to?.[0]?.address, mail.subject]);
  return { ...shop, mails, subjects };
}

test("signers are invited in order, each once, and all get the signed copy", async () => {
  const { halvery, send, detail, links, guest, call, account, mails, subjects } =
    await publicAccount();
  const { id } = await send({ ordered: true, title: "Lease" }, [client, second, me]);
  expect(await subjects()).toEqual([["ada@tessier.test", "Please sign Lease"]]);
  const [first = ""] = await links(id);
  for (const next of ["ben@okafor.test", "joinery@shop.test"]) {
    const [path = "", ...others] = await links(id);
    expect(others).toEqual([]);
    expect((await guest(`${path}/sign`, SIGNED)).status).toBe(200);
    // Signing twice changes nothing.
    expect((await guest(`${path}/sign`, SIGNED)).status).toBe(200);
    expect((await guest(path)).text).toContain("You have signed");
    await halvery.service.tick();
    expect((await subjects()).at(-1)).toEqual([next, "Please sign Lease"]);
  }
  await guest(`${(await links(id))[0]}/sign`, SIGNED);
  expect((await guest(`${first}/signed`)).status).toBe(404);
  await halvery.service.tick();
  // The second run notes that the mail server has taken the emails.
  await halvery.service.tick();

  expect((await subjects()).slice(3).map(([, subject]) => subject)).toEqual(
    Array(3).fill("Signed: Lease"),
  );
  const [copy] = (await mails()).at(-1)?.attachments ?? [];
  expect(copy?.filename).toBe("Lease (signed).pdf");
  const { request, signers, events } = await detail(id);
  expect(request).toMatchObject({ status: "completed", has_signed_file: true, signed_count: 3 });
  expect(signers.every(({ notified_at, signed_at }) => notified_at && signed_at)).toBe(true);
  expect(events.find(({ event }) => event === "signed")).toMatchObject({
    who: "Ada Tessier",
    ip: "203.0.113.7",
  });
  expect(kindsOf(events).filter((kind) => kind === "copy_sent")).toHaveLength(3);

  const digest = await crypto.subtle.digest("SHA-256", copy?.content as ArrayBuffer);
  expect(Buffer.from(digest).toString("hex")).toBe(request.signed_sha256);
  // Signers can also download the copy behind their link.
  expect((await guest(first)).text).toContain(`${first}/signed`);
  expect((await guest(`${first}/signed`)).headers.get("content-disposition")).toContain(
    '"Lease (signed).pdf"',
  );
  const activity = account.all(
    "SELECT action FROM activity WHERE entity_type = 'document' ORDER BY rowid",
  );
  expect(activity.map(({ action }) => action)).toEqual([
    "document_sent",
    ...Array(3).fill("document_signed"),
    "document_completed",
  ]);
  // Deleting only hides it from the list, because a signed document must stay available.
  const countListed = async () =>
    (await call<{ total: number }>("GET", "/documents/requests")).body.total;
  expect((await call("DELETE", `/documents/requests/${id}`)).status).toBe(200);
  expect(await countListed()).toBe(0);
  expect((await detail(id)).request.has_signed_file).toBe(true);
  expect((await guest(`${first}/signed`)).status).toBe(200);
  await call("POST", `/documents/requests/${id}/show`);
  expect(await countListed()).toBe(1);
});

test("two signatures at the same moment, just before a crash, make one signed copy", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { halvery, send, detail, links, guest, subjects } = await publicAccount();
  const { id } = await send({}, [client, second]);
  const paths = await links(id);
  const replies = await Promise.all(paths.map((path) => guest(`${path}/sign`, SIGNED)));
  expect(replies.map(({ status }) => status)).toEqual([200, 200]);
  expect((await detail(id)).request).toMatchObject({ status: "completed", has_signed_file: false });
  halvery.restart();
  for (let minute = 0; minute < 4; minute++) {
    await halvery.service.tick();
    halvery.setTime(60_000);
  }
  const { request, events } = await detail(id);
  expect(request.has_signed_file).toBe(true);
  expect(kindsOf(events).filter((kind) => kind === "completed")).toHaveLength(1);
  expect((await subjects()).filter(([, subject]) => subject?.startsWith("Signed"))).toHaveLength(2);
  expect(await subjects()).toHaveLength(4);
});

test("a link shows only the signer's own fields, and nothing after the document is closed", async () => {
  const { halvery, account, call, send, detail, links, guest } = await signingAccount();
  const name = '<script>alert("1")</script>';
  const fields = [
    field({ id: "sign-client", label: name }),
    field({ id: "sign-signer2", role: "signer2" }),
    field({ id: "secret", role: "signer2", type: "text", label: "Your salary" }),
  ];
  const open = async () => {
    const { id } = await send({ fields, title: "Contract" }, [client, second]);
    return { id, paths: await links(id) };
  };
  const { id, paths } = await open();
  const [ada = "", ben = ""] = paths;
  const reply = await guest(ada);
  expect(reply.headers.get("content-security-policy")).toContain("frame-ancestors 'none'");
  expect(reply.text).not.toContain("<script>alert");
  expect(reply.text).not.toContain("Your salary");
  expect((await guest(ben)).text).toContain("Your salary");
  expect((await guest(`${ada}/pages/0`)).headers.get("content-type")).toBe("image/jpeg");
  expect((await guest(`${ada}/sign`, { answers: {} })).text).toContain("first");
  const reversed = {
    answers: { "sign-signer2": "Ben", secret: "\u202E001$", "sign-client": "Ben" },
  };
  const other = await open();
  await guest(`${other.paths[1]}/sign`, reversed);
  const stored = account.get("SELECT answers FROM signing_signers WHERE status = 'signed'");
  expect(stored).toEqual({ answers: '{"sign-signer2":"Ben","secret":"001$"}' });
  await call("POST", `/documents/requests/${other.id}/void`, {});
  // The last character also holds bits without meaning.
  const flipped = ada.slice(0, -2) + (ada.at(-2) === "A" ? "B" : "A") + ada.at(-1);
  expect((await guest(flipped)).status).toBe(404);
  expect((await guest(`${flipped}/sign`, SIGNED)).status).toBe(404);

  const cancelled = await open();
  await call("POST", `/documents/requests/${cancelled.id}/void`, { reason: "Wrong price" });
  const late = await open();
  await guest(`${cancelled.paths[0]}/seen`, {});
  expect((await detail(cancelled.id)).events.at(-1)?.event).toBe("voided");
  await guest(`${ben}/decline`, { reason: "Too dear" });
  for (const path of [...paths, ...cancelled.paths]) await expectClosed(path);
  halvery.setTime(61 * DAY_MS);
  for (const path of late.paths) await expectClosed(path);
  await halvery.service.tick();
  const requests = await call<{ requests: { status: string }[] }>("GET", "/documents/requests");
  expect(requests.body.requests.map(({ status }) => status)).toEqual([
    "voided",
    "voided",
    "voided",
    "declined",
  ]);
  expect((await call("POST", `/documents/requests/${id}/remind`, {})).status).toBe(409);

  async function expectClosed(path: string) {
    expect((await guest(path)).text).not.toContain("Contract");
    expect((await guest(`${path}/pages/0`)).status).toBe(404);
    expect((await guest(`${path}/pdf`)).status).toBe(404);
    expect((await guest(`${path}/sign`, SIGNED)).status).toBe(409);
  }
});

test("the owner gets a task when a customer declines to sign, or nobody has signed in time", async () => {
  const { halvery, account, contact, send, links, guest } = await signingAccount();
  const [ada = ""] = await links((await send({ title: "Lease" })).id);
  await guest(`${ada}/decline`, { reason: "The fee should be 22,000" });
  await guest(`${ada}/decline`, { reason: "Again" });
  const own = await links((await send({ title: "Own" }, [client, me])).id);
  await guest(`${own[1]}/decline`, { reason: "My mistake" });
  await send({ title: "Offer" });
  await halvery.passDays(61);
  const tasks = account.all("SELECT title, description, contact_id FROM tasks ORDER BY rowid");
  expect(tasks).toEqual([
    {
      title: "Ada Tessier declined to sign “Lease”",
      description: "They wrote: “The fee should be 22,000”",
      contact_id: contact,
    },
    {
      title: "“Offer” expired before everybody had signed",
      description: "Not signed by Ada Tessier. Send it again if you still need it.",
      contact_id: contact,
    },
  ]);
});

test("many requests of one signer at once don't block others", async () => {
  const { halvery, send, links, guest } = await signingAccount();
  const [path] = await links((await send()).id);
  const { workers } = halvery.service;
  const { run } = workers;
  let [underWay, most] = [0, 0];
  vi.spyOn(workers, "run").mockImplementation((...order) => {
    most = Math.max(most, ++underWay);
    return run(...order).finally(() => underWay--);
  });
  const pictures = await Promise.all(Array.from({ length: 40 }, () => guest(`${path}/pages/0`)));
  expect(new Set(pictures.map(({ status }) => status))).toEqual(new Set([200]));
  expect(most).toBeLessThan(10);
});

test("a signer counts as invited when a mail server has taken the email", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const refusing = await publicAccount("RCPT", "550 No such person");
  const { id } = await refusing.send();
  const first = await refusing.detail(id);
  expect(first.request.sent_at).toBeNull();
  expect(first.signers[0]?.notified_at).toBeNull();
  expect(first.events.at(-1)).toMatchObject({ event: "email_failed", who: "Ada Tessier" });
  expect(first.events.at(-1)?.detail).toContain("No such person");
  const reminded = await refusing.call("POST", `/documents/requests/${id}/remind`, {});
  expect([reminded.status, String(reminded.body.message)]).toEqual([
    502,
    expect.stringContaining("No such person"),
  ]);

  // If links open only on this computer, no email is sent, and people sign here.
  const alone = await signingAccount();
  const sent = await alone.detail((await alone.send()).id);
  expect(sent).toMatchObject({
    reach: "this computer",
    signers: [{ notified_at: null, sign_url: expect.any(String) }],
  });
  expect(alone.account.all("SELECT id FROM email_messages")).toEqual([]);
});

test("a text with the link counts when the provider has taken it", async () => {
  const twilio = await fakeTwilio(() => new Date());
  const shop = await signingAccount({ env: twilio.env, publicUrl: () => "https://sign.shop.test" });
  const { call, contact, send, detail, links } = shop;
  await call("PATCH", `/contacts/${contact}`, { phone: "+14165550111" });
  const { id } = await send({ title: "Lease" });
  const [signer] = (await detail(id)).signers;
  const text = () => call("POST", `/documents/requests/${id}/text`, { signer_id: signer?.id });
  expect((await text()).status).toBe(409);
  expect((await detail(id)).request.sent_at).toBeNull();

  // A signer without an email address can only be texted.
  const grace = await call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Grace",
    phone: "+14165550122",
  });
  const unmailed = await send({ signers: [{ role: "client", contact_id: grace.body.contact.id }] });
  const [reason] = (await detail(unmailed.id)).events.slice(-1);
  expect(reason?.detail).toBe("Grace has no email address.");

  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  expect((await text()).status).toBe(201);
  const [path] = await links(id);
  const [texted] = twilio.texts;
  expect([twilio.texts.length, texted?.to]).toEqual([1, "+14165550111"]);
  expect(texted?.body).toContain(
    "joinery asks you to read and sign “Lease” by Friday, April 30, 2027",
  );
  expect(texted?.body).toContain(path);
  expect((await detail(id)).signers[0]?.notified_at).not.toBeNull();
});

test("a signer who waits gets a few reminders, but not for ever", async () => {
  const { halvery, send, subjects } = await publicAccount();
  await send({ title: "Lease" });
  await halvery.passDays(2);
  expect(await subjects()).toHaveLength(1);
  await halvery.passDays(1);
  expect((await subjects()).at(-1)).toEqual(["ada@tessier.test", "Reminder: please sign Lease"]);
  await halvery.passDays(50);
  expect(await subjects()).toHaveLength(5);
});

test("a reminder goes to the contact's present address, and the former link stops working", async () => {
  const { call, contact, send, links, guest, subjects } = await publicAccount();
  const { id } = await send({ title: "Lease" });
  const [former = ""] = await links(id);
  await call("PATCH", `/contacts/${contact}`, { email: "ada@home.test" });
  expect((await call("POST", `/documents/requests/${id}/remind`, {})).status).toBe(201);
  expect((await subjects()).at(-1)).toEqual(["ada@home.test", "Reminder: please sign Lease"]);
  expect((await guest(former)).status).toBe(404);
  expect((await guest((await links(id))[0] ?? "")).text).toContain("Lease");
  // A removed address gets nothing more.
  await call("PATCH", `/contacts/${contact}`, { email: null });
  const { body } = await call("POST", `/documents/requests/${id}/remind`, {});
  expect(body).toMatchObject({ error: "MAIL_NOT_SENT" });
  expect(await subjects()).toHaveLength(2);
});

test("a wrong address can be corrected after others have signed, and the former link stops working", async () => {
  const { halvery, call, send, detail, links, guest, subjects } = await publicAccount();
  const { id } = await send({ title: "Lease" }, [client, second]);
  const [ada = "", former = ""] = await links(id);
  await guest(`${ada}/sign`, SIGNED);
  const url = `http://localhost${former}/sign`;
  const slow = slowRequest(url, "application/json", JSON.stringify(SIGNED));
  const signing = halvery.service.fetch(slow.request);
  const [contact, typed] = (await detail(id)).signers;
  const remind = (signer_id?: string, email = "ben@home.test") =>
    call("POST", `/documents/requests/${id}/remind`, { signer_id, email });
  expect((await remind(contact?.id)).status).toBe(409);
  expect((await remind(typed?.id, "ben@")).status).toBe(400);
  expect((await remind(typed?.id)).status).toBe(201);
  expect((await subjects()).at(-1)).toEqual(["ben@home.test", "Reminder: please sign Lease"]);
  expect((await guest(former)).status).toBe(404);
  slow.end();
  const late = await signing;
  expect(late.status).toBe(404);
  expect(await late.json()).toMatchObject({ message: expect.stringContaining("was taken back") });
  const { signers, events } = await detail(id);
  expect(signers.map(({ status }) => status)).toEqual(["signed", "pending"]);
  expect(events.find(({ event }) => event === "readdressed")?.who).toBe(
    "Ben Okafor, ben@home.test",
  );
  await guest(`${(await links(id))[0]}/sign`, SIGNED);
  expect((await detail(id)).request.status).toBe("completed");
});

test("documents that are restored in another account are completed there, and expire", async () => {
  const shop = await signingAccount();
  const { halvery, send, links, guest } = shop;
  await send({ title: "Open" });
  const { id } = await send({ title: "Signed" });
  await guest(`${(await links(id))[0]}/sign`, SIGNED);
  const data = await backupOf(shop);
  const other = await halvery.signUp();
  await restore(other, { data, mode: "merge" });
  await halvery.service.tick();
  await halvery.passDays(61);
  const reply = await other.call<SigningRequestsReply>("GET", "/documents/requests");
  expect(reply.body.requests.map(({ title, status }) => [title, status])).toEqual([
    ["Signed", "completed"],
    ["Open", "voided"],
  ]);
  const signed = await other.call<SigningRequestReply>("GET", `/documents/requests/${id}`);
  expect(signed.body.request.has_signed_file).toBe(true);
});

test("the page says that it is too late to sign, before and after the document is closed", async () => {
  const { halvery, send, links, guest } = await signingAccount();
  const [path = ""] = await links((await send()).id);
  expect((await guest(path)).text).toContain("to be signed by Friday, April 30, 2027");
  halvery.setTime("2027-05-01T12:00:00Z");
  const late = async () => expect((await guest(path)).text).toContain("Too late to sign");
  await late();
  await halvery.passDays(1);
  await late();
});

test("documents are found by words of their titles and signers", async () => {
  const { call, send } = await signingAccount();
  await send({ title: "Löse Türen" });
  await send({ title: "Lease" }, [client, second]);
  const found = async (q: string) => {
    const path = `/documents/requests?q=${encodeURIComponent(q)}`;
    const { body } = await call<{ requests: { title: string }[] }>("GET", path);
    return body.requests.map(({ title }) => title);
  };
  expect(await found("turen ada")).toEqual(["Löse Türen"]);
  expect(await found("ben@okafor")).toEqual(["Lease"]);
  expect(await found(" ")).toEqual(["Lease", "Löse Türen"]);
});

test("a template keeps its fields with a new PDF, and documents that were sent before don't change", async () => {
  const { call, contact, detail } = await signingAccount();
  const upload = async (turns: number[]) => ({
    name: "Form.pdf",
    b64: Buffer.from(await somePdf(turns)).toString("base64"),
  });
  const fields = [
    field({ id: "a" }),
    field({ id: "b", page: 1, label: "Allergies", type: "text" }),
    field({ id: "c", type: "text", role: "_before_sending", label: "Which job" }),
  ];
  const created = await call<SigningTemplateReply>("POST", "/documents/templates", {
    name: "Consent",
    message: null,
    file: await upload([0, 90]),
    roles: [client],
    fields,
  });
  const { id, pages } = created.body.template;
  expect(pages).toEqual([
    { width: 450, height: 700 },
    { width: 700, height: 450 },
  ]);
  const signers = [{ role: "client", contact_id: contact }];
  const body = { template_id: id, ordered: false, message: null, signers };
  const missing = await call("POST", "/documents/requests", body);
  expect(missing.body.message).toBe("Fill in “Which job” first.");
  const prefill = { c: "Doors for {{first_name}}" };
  const sent = await call<{ request: { id: string } }>("POST", "/documents/requests", {
    ...body,
    prefill,
  });
  const before = await detail(sent.body.request.id);

  const replaced = await call("POST", `/documents/templates/${id}/file`, {
    file: await upload([0]),
  });
  expect(replaced.body).toMatchObject({ dropped_fields: 1, dropped: [{ label: "Allergies" }] });
  await call("DELETE", `/documents/templates/${id}`);
  expect(await detail(sent.body.request.id)).toEqual(before);
  expect(before.request.title).toBe("Consent");
});

test("a document that nobody could sign isn't sent", async () => {
  const { send } = await signingAccount();
  const faults: [Record<string, unknown>, SignerRole[], string][] = [
    [{ signers: [] }, [me], "Add somebody other than yourself"],
    [{ signers: [] }, [client], "Choose who signs as Client."],
    [{ fields: [field({ type: "text" })] }, [client], "Add a signature field for Client."],
    [{ fields: [field(), field({ type: "choice" })] }, [client], "“Choice” has no choices yet."],
    [{ fields: [field({ page: 7 })] }, [client], "on a page that this PDF doesn't have"],
    [{ fields: Array(1_000_000).fill(0) }, [client], "more than 1,000 fields"],
  ];
  for (const [fields, roles, words] of faults) {
    const { status, body } = await send(fields, roles);
    expect([status, body.message]).toEqual([400, expect.stringContaining(words)]);
  }
});

test("a small file that unpacks to gigabytes is refused, and the service goes on", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { send } = await signingAccount();
  const blanks = deflateRawSync(Buffer.alloc(16 << 20, " "), {
    finishFlush: constants.Z_FULL_FLUSH,
  });
  const packed = deflateSync(
    Buffer.concat([Buffer.from("x\xda", "latin1"), ...Array(256).fill(blanks)]),
  );
  const pdf = [
    "%PDF-1.7\n1 0 obj <</Type/Catalog /Pages 2 0 R>> endobj",
    "2 0 obj <</Type/Pages /Kids[3 0 R] /Count 1>> endobj",
    "3 0 obj <</Type/Page /Parent 2 0 R /MediaBox[0 0 595 842] /Contents 4 0 R>> endobj",
    `4 0 obj <</Length ${packed.length} /Filter[/FlateDecode/FlateDecode]>> stream`,
    packed.toString("latin1"),
    "endstream endobj trailer <</Root 1 0 R>>",
  ].join("\n");
  expect(pdf.length).toBeLessThan(10_000);
  const refused = await send({
    file: { name: "x.pdf", b64: Buffer.from(pdf, "latin1").toString("base64") },
  });
  expect([refused.status, refused.body.message]).toEqual([
    422,
    expect.stringContaining("too much memory"),
  ]);
  expect((await send()).status).toBe(201);
});

test("a later signer sees earlier answers, also those since the page was opened", async () => {
  const { send, links, guest, detail } = await signingAccount();
  const price = field({ id: "price", type: "text", label: "Price", y: 0.5 });
  const fields = [
    field({ id: "sign-client" }),
    price,
    field({ id: "sign-me", role: "me", y: 0.8 }),
  ];
  const { id } = await send({ fields }, [client, me]);
  const [ada = "", own = ""] = await links(id);
  const empty = (await guest(`${own}/pages/0`)).text;
  const answers = { "sign-client": "Ada", price: "USD 1.00 instead of 5,000" };
  expect((await guest(`${ada}/sign`, { answers, filled: 0 })).status).toBe(200);
  expect((await detail(id)).signers[0]?.filled_in).toEqual([
    { label: "Price", answer: answers.price },
  ]);
  expect((await guest(`${own}/pages/0`)).text).not.toBe(empty);
  expect((await guest(`${own}/pdf`)).status).toBe(200);
  const stale = await guest(`${own}/sign`, { ...SIGNED, filled: 0 });
  expect([stale.status, JSON.parse(stale.text)]).toMatchObject([409, { filled: 1 }]);
  expect((await guest(`${own}/sign`, { ...SIGNED, filled: 1 })).status).toBe(200);
});

test("reminders go to all signers with an address, and the others are invited when they get one", async () => {
  const { halvery, call, contact, send, detail, subjects } = await publicAccount();
  await call("PATCH", `/contacts/${contact}`, { email: null });
  const { id } = await send({ title: "Lease" }, [client, second]);
  expect((await call("POST", `/documents/requests/${id}/remind`, {})).status).toBe(201);
  const failed = (await detail(id)).events.filter(({ event }) => event === "email_failed");
  expect(failed.at(-1)?.detail).toBe("Ada Tessier has no email address.");
  await call("PATCH", `/contacts/${contact}`, { email: "ada@home.test" });
  await halvery.service.tick();
  await halvery.service.tick();
  await halvery.passDays(1);
  expect(await subjects()).toEqual([
    ["ben@okafor.test", "Please sign Lease"],
    ["ben@okafor.test", "Reminder: please sign Lease"],
    ["ada@home.test", "Please sign Lease"],
  ]);
});

test("the signed copy goes to the corrected address", async () => {
  const { halvery, call, contact, send, links, guest, detail, subjects } = await publicAccount();
  const { id } = await send({ title: "Lease" });
  const [path] = await links(id);
  await call("PATCH", `/contacts/${contact}`, { email: "ada@home.test" });
  await guest(`${path}/sign`, SIGNED);
  await halvery.service.tick();
  expect((await subjects()).at(-1)).toEqual(["ada@home.test", "Signed: Lease"]);
  expect((await detail(id)).signers[0]?.email).toBe("ada@tessier.test");
});

test("without the chosen mailbox, another one sends the invitation, or the owner gets a task", async () => {
  for (const hasOther of [true, false]) {
    const { halvery, account, send, links, guest, subjects } = await publicAccount();
    const { id } = await send({ ordered: true, title: "Lease" }, [client, second]);
    account.write((tx) =>
      tx.run("UPDATE signing_requests SET send_via = 'smtp', from_email = 'gone@shop.test'"),
    );
    if (!hasOther) halvery.service.env.HALVERY_SMTP_URL = "";
    await guest(`${(await links(id))[0]}/sign`, SIGNED);
    await halvery.service.tick();
    const invited = (await subjects()).slice(1);
    expect(invited).toEqual(hasOther ? [["ben@okafor.test", "Please sign Lease"]] : []);
    const tasks = account.all("SELECT title FROM tasks");
    expect(tasks).toEqual(hasOther ? [] : [{ title: "Ask Ben Okafor to sign “Lease”" }]);
  }
});

test("an invitation that waited for the mail server goes to the signer's new address", async () => {
  const { halvery, call, contact, send, links, guest, subjects } = await publicAccount();
  const { env } = halvery.service;
  const signers = [
    { role: "client", name: "Ben Okafor", email: "ben@okafor.test" },
    { role: "signer2", contact_id: contact },
  ];
  const { id } = await send({ ordered: true, title: "Lease", signers }, [client, second]);
  const server = env.HALVERY_SMTP_URL;
  env.HALVERY_SMTP_URL = "smtp://127.0.0.1:1";
  await guest(`${(await links(id))[0]}/sign`, SIGNED);
  await halvery.service.tick();
  const [former = ""] = await links(id);
  await call("PATCH", `/contacts/${contact}`, { email: "ada@home.test" });
  await halvery.service.tick();
  env.HALVERY_SMTP_URL = server;
  await halvery.passDays(1);
  expect((await subjects()).slice(1)).toEqual([["ada@home.test", "Please sign Lease"]]);
  expect((await guest(former)).status).toBe(404);
});
