/*
 * Runs the mailbox sync against a real IMAP server and checks what ends up in the account and what
 * is changed on the server. `receive` and `atServer` change the server's side, as a sender or
 * another mail program would, while `fetch` brings the account up to date and yields the number of
 * newly stored emails. `connect` adds the mailbox, and what lies on the server by then counts as
 * old. Opening a conversation with `messages` marks it as read, and a later sync has to carry that
 * mark to the server. Most tests therefore alternate between a change on one side, a fetch, and a
 * look at the other side.
 */
import { chmodSync, readdirSync } from "node:fs";
import { type AddressInfo, connect as connectTo, createServer } from "node:net";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, vi } from "vitest";
import type { ActivityReply } from "../../domain/api/tags.ts";
import { HOUR_MS } from "../../domain/durations.ts";
import { refuse } from "../core/refusal.ts";
import { lockDatabase } from "../testing.ts";
import { type Mailbox, mailboxes } from "./mailboxes.ts";
import { syncMailbox } from "./sync.ts";
import { mailAccount, mailServer, mailTest, rawMail } from "./testing.ts";

mailTest(
  "a mailbox is read with its conversations, also if replies come before the first message",
  async () => {
    const { connect, receive, fetch, threads, messages } = await mailAccount();
    await receive(
      rawMail({ Subject: "Offer", "Message-ID": "<1@far.test>" }, "A blue bicycle"),
      rawMail({ Subject: "Other", "Message-ID": "<2@far.test>" }),
      rawMail({ Subject: "Re: Offer", "Message-ID": "<3@far.test>", References: "<1@far.test>" }),
    );
    await connect();
    expect(await fetch()).toBe(3);
    // This reply names only message 3 and has no References header, so it can reach the
    // conversation only through another reply. Messages 1, 3 and this one make the count of 3
    // below.
    await receive(rawMail({ Subject: "Re: Offer", "In-Reply-To": "<3@far.test>" }));
    expect(await fetch()).toBe(1);
    const [offer, ...others] = await threads();
    expect(offer).toMatchObject({ message_count: 3, unread_count: 3, folder: "inbox" });
    expect(others).toMatchObject([{ subject: "Other", message_count: 1 }]);
    expect((await messages(offer?.thread_id))[0]).toMatchObject({
      subject: "Offer",
      from_name: "Ada",
    });
    // "bicyc" is just the beginning of a word in the body of the first message, so the search has
    // to look into texts and accept incomplete words.
    expect(await threads("?search=bicyc")).toMatchObject([{ thread_id: offer?.thread_id }]);
  },
);

mailTest(
  "if a family shares an address, emails are linked to the one who was written to, or who writes",
  async () => {
    const { client, connect, receive, fetch, halvery } = await mailAccount();
    const contact = async (first_name: string) => {
      const fields = { first_name, email: "ada@far.test" };
      return (await client.call<{ contact: { id: string } }>("POST", "/contacts", fields)).body
        .contact.id;
    };
    const mother = await contact("Ada");
    const child = await contact("Lily");
    const account_id = await connect();
    const mail = { account_id, to: "ada@far.test", subject: "Braces", body_text: "They are here." };
    const { body } = await client.call("POST", "/email-messages", { ...mail, contact_id: child });
    // The first reply has no From of its own, and the default name is Ada. It still belongs to
    // Lily, because it answers an email written to her, which counts more than the name. "Long,
    // Lily" matches her with the surname first. "Lilyana Ada Long" must go to Ada, so a first name
    // may only match as a whole word.
    await receive(
      rawMail({ Subject: "Re: Braces", "In-Reply-To": String(body.message_id) }),
      rawMail({ Subject: "Mine" }),
      rawMail({ Subject: "Claim", From: '"Long, Lily" <ada@far.test>' }),
      rawMail({ Subject: "Photos", From: "Lilyana Ada Long <ada@far.test>" }),
    );
    await fetch();
    const filed = (subject: string) =>
      client.account.get("SELECT contact_id AS id FROM email_messages WHERE subject = ?", subject);
    expect(["Re: Braces", "Mine", "Claim", "Photos"].map(filed)).toEqual(
      [child, mother, child, mother].map((id) => ({ id })),
    );

    // While the contact who has the email is deleted, the other one has it.
    const history = async (id: string) =>
      (await client.call<ActivityReply>("GET", `/activity?contact_id=${id}`)).body.activity.filter(
        ({ entity_type }) => entity_type === "email",
      ).length;
    // Ada has "Mine" and "Photos". Lily has the email sent to her, its reply and "Claim".
    expect([await history(mother), await history(child)]).toEqual([2, 3]);
    await client.call("DELETE", `/contacts/${mother}`);
    await halvery.service.tick();
    // Lily's 3 emails and the 2 of her deleted mother make 5.
    expect([filed("Mine"), await history(child)]).toEqual([{ id: child }, 5]);
    await client.call("POST", "/contacts/restore", { ids: [mother] });
    await halvery.service.tick();
    // Restoring must return only the emails that were Ada's before. A rule that simply moved
    // everything at this address to the restored contact would also take "Re: Braces" from Lily.
    expect([filed("Re: Braces"), filed("Mine")]).toEqual([{ id: child }, { id: mother }]);
    expect([await history(mother), await history(child)]).toEqual([2, 3]);
  },
);

mailTest(
  "an email sent with another program publishes an event, but older ones don't",
  async () => {
    const { client, mailbox, connect, fetch, atServer } = await mailAccount();
    const send = (Subject: string) =>
      atServer((imap) => imap.append("Sent", rawMail({ From: mailbox.email_address, Subject })));
    // This email is in the folder before the mailbox is connected, so the first fetch stores it
    // without an event.
    await send("Long ago");
    await connect();
    await fetch();
    await send("From my phone");
    await fetch();
    // The query has no filter, so an event for "Long ago" would make the comparison fail, too.
    const told = client.account.all("SELECT name, payload ->> 'subject' AS subject FROM events");
    expect(told).toEqual([{ name: "email.sent", subject: "From my phone" }]);
  },
);

mailTest("emails also come in while a colleague's import writes to the account", async () => {
  const { client, connect, receive, threads, halvery } = await mailAccount();
  await connect();
  await halvery.service.tick();
  await receive(rawMail({ Subject: "Can I come today?" }));
  let isImporting = true;
  // Holds the lock for 200 ms and releases it for 20 ms, over and over. The sync has to get its
  // writes done in these short gaps instead of giving up at the first locked attempt.
  async function importList() {
    while (isImporting) {
      const other = await lockDatabase(client.account);
      await pause(200);
      other.close();
      await pause(20);
    }
  }
  const [mailbox] = mailboxes(client.account) as [Mailbox];
  const importing = importList();
  const sync = syncMailbox(halvery.service, client.account, mailbox);
  // The loop has to end even if the sync fails, or it would go on locking after the test.
  // Returning `importing` waits until the last lock is closed, so that the check below doesn't
  // meet it. A failure of the sync still reaches the test.
  await sync.finally(() => {
    isImporting = false;
    return importing;
  });
  expect(await threads()).toMatchObject([{ subject: "Can I come today?" }]);
});

mailTest("the admins' log shows once that a mailbox can't be read any more", async () => {
  const { client, halvery, connect, fetch } = await mailAccount();
  await connect();
  // Nothing is expected to answer at port 1, so both fetches fail to connect. The second failure
  // must not add another row to the log.
  client.account.write((tx) => tx.run("UPDATE email_accounts SET imap_port = 1"));
  await fetch();
  await fetch();
  const told = halvery.service.directory.all(
    "SELECT user_id FROM happenings WHERE kind = 'mailbox'",
  );
  expect(told).toEqual([{ user_id: client.account.id }]);
});

mailTest("emails stay on the server while the account is full", async () => {
  const { halvery, client, connect, receive } = await mailAccount({ clock: "moved" });
  await connect();
  // The sync is started here by the service's own tick after the clock is set, not by `fetch`, and
  // the stored error is read together with the number of emails.
  const pass = async () => {
    halvery.setTime(HOUR_MS);
    await halvery.service.tick();
    return client.account.get(
      "SELECT last_sync_error AS error, (SELECT count(*) FROM email_messages) AS mails FROM email_accounts",
    );
  };
  await pass();
  await receive(rawMail({ Subject: "Hi" }));
  const full = refuse("ACCOUNT_FULL", "The account is full.");
  const sizes = vi.spyOn(halvery.service.sizes, "whyFull").mockReturnValue(full);
  expect(await pass()).toEqual({ error: full.message, mails: 0 });
  sizes.mockRestore();
  // The email was delivered only once, before the account was full. It can arrive now only if the
  // refused pass did not record it as already read. The earlier error has to disappear as well.
  expect(await pass()).toEqual({ error: null, mails: 1 });
});

mailTest("read, archived and deleted messages stay so, here and on the server", async () => {
  const { client, connect, receive, fetch, threads, messages, atServer } = await mailAccount();
  await receive(...["One", "Two", "Three"].map((Subject) => rawMail({ Subject })));
  const id = await connect();
  await fetch();
  // The newest conversation comes first, so the order is the reverse of the delivery.
  const [three, two, one] = await threads();
  await messages(one?.thread_id);
  await client.call("PATCH", `/email-threads/${two?.thread_id}`, { folder: "archive" });
  await client.call("DELETE", `/email-threads/${three?.thread_id}`);
  await fetch();
  // The flags are fetched before they are changed, so `seen` shows what the sync did: only "One",
  // which was opened, is marked. All three messages are still in the inbox there, although one was
  // archived and one deleted here. Then the marks of "One" and "Two" are swapped, to test the
  // other direction.
  const seen = await atServer(async (imap) => {
    await imap.mailboxOpen("INBOX");
    const found = await imap.fetchAll("1:*", { flags: true });
    await imap.messageFlagsRemove("1", ["\\Seen"]);
    await imap.messageFlagsAdd("2", ["\\Seen"]);
    return found.map((message) => message.flags?.has("\\Seen"));
  });
  expect(seen).toEqual([true, false, false]);
  await fetch();
  // The read marks follow the server, but "Two" stays archived and "Three" stays deleted, although
  // the server still has both in its inbox.
  const left = [
    { subject: "Two", is_read: 1, folder: "archive" },
    { subject: "One", is_read: 0, folder: "inbox" },
  ];
  expect(await threads()).toMatchObject(left);

  // After disconnecting and connecting again, it is the same mailbox.
  await client.call("DELETE", `/email-accounts/${id}`);
  expect(await connect()).toBe(id);
  // Zero means that the messages are recognized after connecting again. Otherwise "Three" would
  // come back from the server.
  expect(await fetch()).toBe(0);
  expect(await threads()).toMatchObject(left);
});

mailTest("a message that is moved between folders on the server moves here, too", async () => {
  const { mailbox, connect, receive, fetch, threads, atServer } = await mailAccount();
  await receive(rawMail({ Subject: "One", "Message-ID": "<one@far.test>" }));
  await atServer(async (imap) => {
    for (const name of ["Customers", "Calendar", "Broken"]) await imap.mailboxCreate(name);
    await imap.append("Calendar", rawMail({ From: mailbox.username, Subject: "No mail at all" }));
  });
  const broken = mailServer?.folder(mailbox.username, "Broken") ?? "";
  chmodSync(broken, 0);
  // Restores the permissions even if an expectation fails, so that the folder doesn't stay
  // unreadable.
  onTestFinished(() => chmodSync(broken, 0o700));
  await connect();
  // Only "One" counts. The entry in "Calendar" isn't stored as an email, and the unreadable folder
  // doesn't keep the others from being read.
  expect(await fetch()).toBe(1);
  const after = async (from: string, what: "messageCopy" | "messageMove", to: string) => {
    await atServer(async (imap) => {
      await imap.mailboxOpen(from);
      await imap[what]("1", to);
    });
    await fetch();
    return (await threads()).map(({ folder, message_count }) => [folder, message_count]);
  };
  // The copy in "Archive" stays there through all four steps. While the message is also in the
  // inbox, the inbox wins. Once it is only in "Archive" and "Customers", or in "Archive" and
  // "Sent", it counts as archived. The count of 1 shows that no copy is stored as a second
  // message.
  expect(await after("INBOX", "messageCopy", "Archive")).toEqual([["inbox", 1]]);
  expect(await after("INBOX", "messageMove", "Customers")).toEqual([["archive", 1]]);
  expect(await after("Customers", "messageMove", "INBOX")).toEqual([["inbox", 1]]);
  expect(await after("INBOX", "messageMove", "Sent")).toEqual([["archive", 1]]);
});

mailTest(
  "a message that is deleted from the inbox is still linked to its copy in another folder",
  async () => {
    const { connect, receive, fetch, threads, messages, atServer } = await mailAccount();
    await receive(rawMail({ Subject: "One" }));
    await atServer(async (imap) => {
      await imap.mailboxOpen("INBOX");
      await imap.messageCopy("1", "Archive");
    });
    await connect();
    await fetch();
    await atServer(async (imap) => {
      await imap.mailboxOpen("INBOX");
      await imap.messageDelete("1");
    });
    await fetch();
    const [one] = await threads();
    expect(one).toMatchObject({ folder: "archive", is_read: 0 });
    await messages(one?.thread_id);
    await fetch();
    // The message was opened after its inbox copy was gone, so the read mark has to reach the copy
    // in "Archive".
    const seen = await atServer(async (imap) => {
      await imap.mailboxOpen("Archive");
      return imap.search({ seen: true });
    });
    expect(seen).toEqual([1]);
  },
);

mailTest(
  "an email that the server can't read doesn't delay others, and is read later",
  async () => {
    const { halvery, mailbox, connect, fetch, threads, atServer } = await mailAccount();
    await atServer(async (imap) => {
      for (const Subject of ["One", "Two", "Three"]) {
        // The server keeps each message as a file. Those with a flag such as \Seen lie in the
        // "cur" directory, where one of them is made unreadable below.
        await imap.append("Archive", rawMail({ Subject }), ["\\Seen"]);
      }
    });
    const folder = join(mailServer?.folder(mailbox.username, "Archive") ?? "", "cur");
    const broken = join(folder, readdirSync(folder)[1] ?? "");
    chmodSync(broken, 0);
    await connect();
    await halvery.service.tick();
    expect(await threads()).toHaveLength(2);
    chmodSync(broken, 0o600);
    // Only the skipped email is new, so the two read before it are not stored again.
    expect(await fetch()).toBe(1);
    expect(await threads()).toHaveLength(3);
  },
);

mailTest("no email and no read mark is lost, whenever the connection breaks", async () => {
  const { mailbox, connect, receive, fetch, threads, messages, atServer } = await mailAccount();
  const { imap_port } = mailbox;
  let sendings = Number.POSITIVE_INFINITY;
  const proxy = createServer((near) => {
    const far = connectTo(imap_port, "127.0.0.1");
    // Counts the chunks of data sent to the server, across all connections. With `sendings` at 6,
    // six chunks pass and the seventh cuts the connection. Infinity stays Infinity when it is
    // decremented, so nothing is cut then.
    near.on("data", (data) => (sendings-- > 0 ? far.write(data) : far.destroy()));
    far.on("data", (data) => near.write(data)).on("close", () => near.destroy());
    // A socket error without a listener would end the whole test process, and broken connections
    // are the purpose here.
    for (const socket of [near, far]) socket.on("error", () => {});
  });
  await new Promise<void>((listening) => proxy.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void proxy.close());
  // This has to come before `connect`, so that the account uses the proxy. The proxy itself keeps
  // the real port, which was read above.
  mailbox.imap_port = (proxy.address() as AddressInfo).port;
  await connect();
  await fetch();
  const LAST = 18;
  // Each round breaks the connection one chunk later than the last, to hit different steps of the
  // sync. The fetch without a limit must then make up for whatever was missed. Opening the email
  // at the end leaves a read mark for the next round, so marks are interrupted as well.
  for (let n = 6; n <= LAST; n++) {
    await receive(rawMail({ Subject: `Mail ${n}` }));
    sendings = n;
    await fetch();
    sendings = Number.POSITIVE_INFINITY;
    await fetch();
    const [latest] = await threads();
    expect(latest?.subject).toBe(`Mail ${n}`);
    await messages(latest?.thread_id);
  }
  // Carries over the read mark of the last round, which no other fetch follows.
  await fetch();
  const unread = await atServer(async (imap) => {
    await imap.mailboxOpen("INBOX");
    return imap.search({ seen: false });
  });
  expect(unread).toEqual([]);
});

mailTest(
  "if a folder is deleted and created again, its new emails aren't taken for the old ones",
  async () => {
    const { connect, fetch, threads, messages, atServer } = await mailAccount();
    const makeFolder = (Subject: string) =>
      atServer(async (imap) => {
        await imap.mailboxCreate("Plans");
        await imap.append("Plans", rawMail({ Subject }));
      });
    await makeFolder("Old");
    await connect();
    await fetch();
    // The read mark for "Old" is still waiting when its folder is deleted. The new folder numbers
    // its messages afresh, so "New" can have the same number as "Old" had. It must neither be
    // skipped as known nor receive that mark.
    await messages((await threads())[0]?.thread_id);
    await atServer((imap) => imap.mailboxDelete("Plans"));
    await makeFolder("New");
    await fetch();
    await fetch();
    expect((await threads()).map(({ subject, is_read }) => [subject, is_read]).sort()).toEqual([
      ["New", 0],
      ["Old", 1],
    ]);
  },
);

mailTest("a folder that was renamed on the server doesn't stop the sync", async () => {
  const { connect, fetch, threads, messages, atServer } = await mailAccount();
  await atServer(async (imap) => {
    await imap.mailboxCreate("Old");
    await imap.append("Old", rawMail({ Subject: "Plan" }));
  });
  await connect();
  await fetch();
  await atServer((imap) => imap.mailboxRename("Old", "New"));
  // The email is opened after the renaming, so its read mark is meant for a folder name that no
  // longer exists. The next fetch must not fail on it or store the email again, and after one more
  // fetch the mark has to be in the folder "New".
  await messages((await threads())[0]?.thread_id);
  expect(await fetch()).toBe(0);
  await fetch();
  const seen = await atServer(async (imap) => {
    await imap.mailboxOpen("New");
    return imap.search({ seen: true });
  });
  expect(seen).toEqual([1]);
});

mailTest(
  "a reply reaches all recipients with its files, and is listed once in its conversation",
  async () => {
    // This host requires encryption, like a server on the internet.
    const mail = await mailAccount({ host: "127.0.0.2" });
    await mail.receive(rawMail({ Subject: "Offer 7", "Message-ID": "<a@far.test>" }));
    await mail.connect();
    await mail.fetch();
    // The name contains a comma and the list ends with one, yet this is a single recipient. The
    // addresses in `bcc` are separated only by a space.
    const { status, body } = await mail.client.call("POST", "/email-messages", {
      to: '"Lovelace, Ada" <ada@far.test>, ',
      bcc: "boss@shop.test eve@shop.test",
      subject: "Re: Offer 7 ✓",
      body_text: "See the file.",
      in_reply_to: "<a@far.test>",
      reply_to: "maya@home.test",
      attachments: [{ filename: "Preise ä.txt", content_type: "text/plain", content_b64: "SGk=" }],
    });
    expect(status).toBe(201);
    // One transmission serves all three recipients, so a second copy at the server would be an
    // error.
    const [raw = "", ...more] = await mail.arrived("Offer 7");
    expect(more).toEqual([]);
    expect(raw).toContain(`Message-ID: ${body.message_id}`);
    expect(raw).toContain("In-Reply-To: <a@far.test>");
    expect(raw).toContain("Reply-To: maya@home.test");
    expect(raw).toContain("References: <a@far.test>");
    // The hidden recipients may appear only in the delivery data that the server notes down, not
    // in a Bcc header that the others could read.
    expect(raw).toMatch(/X-RcptTo: .*ada@far.test.*boss@shop.test.*eve@shop.test/);
    expect(raw).not.toMatch(/^bcc:/im);
    expect(raw).toContain("SGk=");
    // There was no fetch since sending, so the reply is already stored by the request itself. With
    // the offer, that makes 2 messages.
    const [thread] = await mail.threads();
    expect(thread).toMatchObject({
      message_count: 2,
      recipient: "Lovelace, Ada",
      has_attachments: 1,
    });
  },
);
