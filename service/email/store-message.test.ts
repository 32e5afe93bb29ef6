import { expect } from "vitest";
import type { WaitingReply } from "../../domain/api/dashboard.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { waitingReplies } from "../dashboard/replies.ts";
import { mailAccount, mailTest, rawMail } from "./testing.ts";

async function shop() {
  const mail = await mailAccount();
  const own = mail.mailbox.email_address;
  const contact = async (first_name: string, email: string) => {
    const reply = await mail.client.call<{ contact: { id: string } }>("POST", "/contacts", {
      first_name,
      email,
    });
    return reply.body.contact.id;
  };
  const filed = () =>
    Object.fromEntries(
      mail.client.account
        .all<{ subject: string; contact_id: string | null; thread_id: string; folder: string }>(
          "SELECT subject, contact_id, thread_id, folder FROM email_messages WHERE deleted_at IS NULL",
        )
        .map((one) => [one.subject, one]),
    );
  const send = async (fields: object) => {
    const written = { to: "ada@far.test", subject: "Hi", body_text: "Hi", ...fields };
    return (await mail.client.call<{ message_id: string }>("POST", "/email-messages", written)).body
      .message_id;
  };
  const move = (from: string, uid: number, to: string) =>
    mail.atServer(async (imap) => {
      await imap.mailboxOpen(from);
      await imap.messageMove(String(uid), to, { uid: true });
    });
  const waiting = (): WaitingReply[] => waitingReplies(mail.client.account);
  return { ...mail, own, contact, filed, send, move, waiting };
}

mailTest("an email from the shop's own website form belongs to the customer", async () => {
  const { own, contact, connect, receive, fetch, filed, threads, waiting } = await shop();
  const ada = await contact("Ada", "ada@far.test");
  await connect();
  const form = {
    From: `Website <${own}>`,
    To: own,
    Subject: "Do you mend bicycles?",
    "Auto-Submitted": "auto-generated",
  };
  await receive(
    rawMail({ ...form, "Reply-To": "Ada <ada@far.test>" }),
    rawMail({ From: "forms@host.test", "Reply-To": "ada@far.test", Subject: "And tandems?" }),
    rawMail({ From: own, To: own, Subject: "Note to myself" }),
  );
  await fetch();
  const question = (await threads()).find(({ subject }) => subject === form.Subject);
  expect(question).toMatchObject({ direction: "inbound", folder: "inbox", contact_id: ada });
  expect(filed()["And tandems?"]?.contact_id).toBe(ada);
  expect(waiting()).toContainEqual(expect.objectContaining({ who: "Ada", what: form.Subject }));
});

mailTest(
  "emails from forms elsewhere have a conversation for each person, and are linked when the person becomes a contact",
  async () => {
    const { halvery, contact, connect, receive, fetch, filed } = await shop();
    await connect();
    const form = { From: "forms@host.test", References: "<form-17@host.test>" };
    await receive(
      rawMail({ ...form, "Reply-To": "Ada <Ada@far.test>", Subject: "A bike" }),
      rawMail({ ...form, "Reply-To": "ben@far.test", Subject: "A tandem" }),
      rawMail({ ...form, "Reply-To": "ada@far.test", Subject: "A bike, please" }),
    );
    await fetch();
    const ada = await contact("Ada", "ada@far.test");
    await halvery.service.tick();
    const { "A bike": bike, "A bike, please": again, "A tandem": tandem } = filed();
    expect(bike?.contact_id).toBe(ada);
    expect(again).toMatchObject({ thread_id: bike?.thread_id, contact_id: ada });
    expect(tandem?.thread_id).not.toBe(bike?.thread_id);
    expect(tandem?.contact_id).toBeNull();
  },
);

mailTest("a reply from another address of the same person is linked to their contact", async () => {
  const { contact, connect, receive, fetch, filed, send } = await shop();
  const ada = await contact("Ada", "ada@far.test");
  await connect();
  const alone = await send({ subject: "Offer" });
  const toTwo = await send({ subject: "Plans", cc: "ben@far.test" });
  await receive(
    rawMail({
      From: "a.lovelace@work.test",
      Subject: "Yes",
      "In-Reply-To": alone,
      "Message-ID": "<yes@work.test>",
    }),
    rawMail({ From: "ben@far.test", Subject: "No", "In-Reply-To": toTwo }),
    rawMail({ From: "mailer-daemon@far.test", Subject: "Undelivered", "In-Reply-To": alone }),
  );
  await fetch();
  await send({ subject: "Good", to: "a.lovelace@work.test", in_reply_to: "<yes@work.test>" });
  const { Yes, Good, No, Undelivered } = filed();
  const owners = [Yes, Good, No, Undelivered].map((one) => one?.contact_id);
  expect(owners).toEqual([ada, ada, null, null]);
});

mailTest("such a reply is also linked if it is read before the email that it answers", async () => {
  const { own, contact, connect, receive, fetch, filed, atServer } = await shop();
  const ada = await contact("Ada", "ada@far.test");
  await connect();
  await fetch();
  const asked = {
    From: own,
    To: "ada@far.test",
    Subject: "Offer",
    "Message-ID": "<offer@phone>",
  };
  await atServer((imap) => imap.append("Sent", rawMail(asked), ["\\Seen"]));
  const answer = { From: "ada@work.test", "In-Reply-To": "<offer@phone>" };
  await receive(
    rawMail({ ...answer, Subject: "Yes", "Message-ID": "<yes@work.test>" }),
    rawMail({ ...answer, Subject: "Today?", "In-Reply-To": "<yes@work.test>" }),
    rawMail({ ...answer, Subject: "Failed", From: "mailer-daemon@far.test" }),
  );
  await fetch();
  const { Offer, Yes, "Today?": Today, Failed } = filed();
  expect([Offer, Yes, Today, Failed].map((one) => one?.contact_id)).toEqual([ada, ada, ada, null]);
});

mailTest("an unknown reference only joins emails that have a person in common", async () => {
  const { connect, receive, fetch, filed } = await shop();
  const References = "<ticket@made.up>";
  const byGroup = { To: "info@shop.test", "Reply-To": "info@shop.test" };
  await receive(
    rawMail({ From: "ada@far.test", Subject: "One", References }),
    rawMail({ From: "eve@far.test", Subject: "Two", References }),
    rawMail({ From: "eve@far.test", Subject: "Three", References }),
    rawMail({ From: "ben@far.test", Cc: "ADA@far.test", Subject: "Four", References }),
    rawMail({ ...byGroup, From: "cleo@far.test", Subject: "Five", References }),
    rawMail({ ...byGroup, From: "dan@far.test", Subject: "Six", References }),
  );
  await connect();
  await fetch();
  const { One, Two, Three, Four, Five, Six } = filed();
  expect(Two?.thread_id).toBe(Three?.thread_id);
  expect(One?.thread_id).toBe(Four?.thread_id);
  expect(One?.thread_id).not.toBe(Two?.thread_id);
  expect(Five?.thread_id).not.toBe(Six?.thread_id);
});

mailTest("a conversation continues if the user replies from another mailbox", async () => {
  const sales = await mailAccount();
  const { client, connect, receive, fetch, filed, send, threads } = await shop();
  await connect();
  const { body } = await client.call<{ id: string }>("POST", "/email-accounts", sales.mailbox);
  await receive(rawMail({ Subject: "Question", "Message-ID": "<q@far.test>" }));
  await fetch();
  await send({ account_id: body.id, subject: "Answer", in_reply_to: "<q@far.test>" });
  const { Question, Answer } = filed();
  expect(Answer?.thread_id).toBe(Question?.thread_id);
  for (const query of ["", `?account=${body.id}`]) {
    expect(await threads(query)).toMatchObject([{ subject: "Answer", message_count: 2 }]);
  }
});

mailTest(
  "an unread email only goes to the archive if the user has moved or deleted it on the server",
  async () => {
    const { connect, receive, fetch, filed, move, messages, atServer, waiting } = await shop();
    await atServer((imap) => imap.mailboxCreate("Trash"));
    const names = ["Archived", "Deleted", "Taken away", "Read, then taken away", "Stays"];
    await receive(
      ...names.map((Subject, n) => rawMail({ Subject, "Message-ID": `<${n}@far.test>` })),
    );
    await connect();
    await fetch();
    await messages(filed()["Read, then taken away"]?.thread_id);
    await fetch();
    await move("INBOX", 1, "Archive");
    await move("INBOX", 2, "Trash");
    await atServer(async (imap) => {
      await imap.mailboxOpen("INBOX");
      await imap.messageDelete("3,4", { uid: true });
    });
    await fetch();
    const places = names.map((name) => filed()[name]?.folder);
    expect(places).toEqual(["archive", "archive", "inbox", "archive", "inbox"]);
    expect(waiting().map(({ what }) => what)).toEqual(["Stays", "Taken away"]);
  },
);

mailTest(
  "customers' emails that a rule has moved to a folder are shown in the inbox, newsletters aren't",
  async () => {
    const { own, contact, connect, fetch, filed, send, atServer } = await shop();
    await contact("Ada", "ada@far.test");
    await atServer((imap) => imap.mailboxCreate("Sorted"));
    await connect();
    await fetch();
    const asked = await send({ to: "supplier@far.test", subject: "Order" });
    const put = (mail: Record<string, string>, folder = "Sorted", at?: Date) =>
      atServer((imap) => imap.append(folder, rawMail(mail), [], at));
    await put({ Subject: "From a contact" });
    await put({ From: "supplier@far.test", Subject: "An answer", "In-Reply-To": asked });
    await put({ From: "news@far.test", Subject: "News" });
    await put({ Subject: "Old" }, "Sorted", new Date(Date.now() - 90 * DAY_MS));
    await atServer(async (imap) => {
      for (const name of ["Notes", "Kontakte"]) await imap.mailboxCreate(name);
    });
    await put({ From: own, Subject: "A note" }, "Notes");
    await put({ From: "new@far.test", Subject: "About contacts" }, "Kontakte");
    await fetch();
    const folders = Object.values(filed()).map(({ subject, folder }) => `${subject}: ${folder}`);
    expect(folders.sort()).toEqual([
      "About contacts: archive",
      "An answer: inbox",
      "From a contact: inbox",
      "News: archive",
      "Old: archive",
      "Order: sent",
    ]);
  },
);

mailTest(
  "a sent email whose id the provider has changed is stored once, and its replies join the conversation",
  async () => {
    const { own, connect, receive, fetch, filed, send, atServer, threads } = await shop();
    await connect();
    const former = await send({ subject: "Offer" });
    const renamed = {
      From: own,
      To: "ada@far.test",
      Subject: "Offer",
      "Message-ID": "<new@outlook.test>",
      "X-Microsoft-Original-Message-ID": former,
    };
    await receive(rawMail({ Subject: "Yes", "In-Reply-To": "<new@outlook.test>" }));
    await fetch();
    await atServer((imap) => imap.append("Sent", rawMail(renamed), ["\\Seen"]));
    await fetch();
    expect(filed().Yes?.thread_id).toBe(filed().Offer?.thread_id);
    expect(await threads()).toMatchObject([{ message_count: 2 }]);
  },
);

mailTest(
  "a contact at müller.de is found however their mail program spells the address",
  async () => {
    const { contact, connect, receive, fetch, filed } = await shop();
    const jo = await contact("Jo", "jo@müller.de");
    await receive(rawMail({ From: "jo@xn--mller-kva.de", Subject: "Hi" }));
    await connect();
    await fetch();
    expect(filed().Hi?.contact_id).toBe(jo);
  },
);

mailTest(
  "a mailbox that moves to another provider still gets new emails, whatever their numbers are",
  async () => {
    const { client, connect, receive, fetch, filed } = await shop();
    await receive(rawMail({ Subject: "Before" }));
    await connect();
    await fetch();
    // Many servers have the `uid_validity` "1", and the former mailbox had more messages.
    client.account.write((tx) => {
      tx.run("UPDATE email_folders SET last_uid = 900");
      tx.run("UPDATE email_accounts SET imap_host = 'former.test'");
    });
    await receive(rawMail({ Subject: "After" }));
    await connect();
    await fetch();
    expect(filed().After?.folder).toBe("inbox");
  },
);

mailTest(
  "a customer's email is shown in the inbox even if a rule has just created its folder",
  async () => {
    const { contact, connect, fetch, filed, atServer } = await shop();
    await contact("Ada", "ada@far.test");
    await connect();
    await fetch();
    await atServer(async (imap) => {
      await imap.mailboxCreate("Customers");
      await imap.append("Customers", rawMail({ Subject: "Help" }));
      await imap.append("Customers", rawMail({ Subject: "Old" }), [], new Date(Date.now() - 864e5));
    });
    await fetch();
    expect([filed().Help?.folder, filed().Old?.folder]).toEqual(["inbox", "archive"]);
  },
);

mailTest(
  "archiving or deleting a conversation concerns only the messages that the user has seen",
  async () => {
    const { client, connect, receive, fetch, threads } = await shop();
    await connect();
    const References = "<first@far.test>";
    await receive(rawMail({ Subject: "First", "Message-ID": References }));
    await fetch();
    const [shown] = await threads();
    await receive(rawMail({ Subject: "Second", References, "Message-ID": "<second@far.test>" }));
    await fetch();
    const path = `/email-threads/${shown?.thread_id}`;
    const seen = shown?.latest_message_id;
    await client.call("PATCH", path, { is_read: true, folder: "archive", seen });
    expect(await threads()).toMatchObject([
      { subject: "Second", folder: "inbox", unread_count: 1 },
    ]);
    await client.call("DELETE", `${path}?known_until=${shown?.last_arrival}`);
    expect(await threads()).toMatchObject([{ subject: "Second", message_count: 1 }]);
    await client.call("DELETE", path);
    expect(await threads()).toEqual([]);
  },
);

mailTest(
  "an email that was sent before the user's reply, but fetched after it, still waits for a reply",
  async () => {
    const { client, connect, receive, fetch, threads, send, atServer, waiting } = await shop();
    await connect();
    const References = "<first@far.test>";
    await receive(rawMail({ Subject: "First", "Message-ID": References }));
    await fetch();
    const sentAt = new Date();
    const late = rawMail({ Subject: "Second", References });
    await send({ subject: "Answer", in_reply_to: References });
    const [shown] = await threads();
    const path = `/email-threads/${shown?.thread_id}`;
    await client.call("PATCH", path, { is_read: true });
    expect(waiting()).toEqual([]);
    await atServer((imap) => imap.append("INBOX", late, [], new Date(sentAt.getTime() - 60_000)));
    await fetch();
    expect(waiting()).toMatchObject([{ what: "Second" }]);
    const archive = async (known_until = "") => {
      await client.call("PATCH", path, { folder: "archive", known_until });
      return (await threads())[0];
    };
    const left = { subject: "Answer", folder: "inbox", unread_count: 1, message_count: 3 };
    const now = await archive(shown?.last_arrival);
    expect(now).toMatchObject(left);
    expect(await archive(now?.last_arrival)).toMatchObject({ folder: "archive" });
  },
);
