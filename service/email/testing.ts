/** An account whose mailbox lies on a real mail server. */
import { expect, test } from "vitest";
import type { EmailThread, MessageRecord, ThreadsReply } from "../../domain/api/email.ts";
import { type ImapFlow, withImap } from "../providers/mail-servers.ts";
import { testService } from "../testing.ts";
import { startMailServer } from "./mail-server.ts";

const server = await startMailServer();

/** Left out where no mail server can be had. */
export const mailTest = test.skipIf(!server);

let people = 0;

/** By default its clock is that of the mail server; with another one, tests move it. */
export async function mailAccount({ host, clock }: { host?: string; clock?: "moved" } = {}) {
  if (!server) throw new Error("There is no mail server.");
  const halvery = testService(clock ? {} : { now: () => new Date() });
  const client = await halvery.signUp();
  const mailbox = server.mailbox(`user${++people}@shop.test`, host);
  let id = "";

  const atServer = <T>(run: (imap: ImapFlow) => Promise<T>, user = mailbox.username) =>
    withImap(mailbox, { user, pass: "secret" }, true, run);

  return {
    halvery,
    client,
    mailbox,
    /** Does something in a mailbox of the server, by default in this account's. */
    atServer,
    /** Puts mails into the inbox on the server. */
    receive: (...mails: (string | Buffer)[]) =>
      atServer(async (imap) => {
        for (const one of mails) await imap.append("INBOX", one);
      }),
    async connect() {
      const path = "/email-accounts";
      const { status, body } = await client.call<{ id: string }>("POST", path, mailbox);
      expect(status).toBe(201);
      id = body.id;
      return id;
    },
    /** Answers how many messages came in. */
    async fetch() {
      const path = `/email-accounts/${id}/fetch-inbound`;
      return (await client.call<{ inserted: number }>("POST", path)).body.inserted;
    },
    async threads(query = ""): Promise<EmailThread[]> {
      return (await client.call<ThreadsReply>("GET", `/email-threads${query}`)).body.threads;
    },
    async messages(thread: string | undefined): Promise<MessageRecord[]> {
      const path = `/email-threads/${thread}/messages`;
      return (await client.call<{ messages: MessageRecord[] }>("GET", path)).body.messages;
    },
    /** All that has left for the outside with these words in its subject, as it arrived there. */
    arrived: (subject: string) =>
      atServer(async (imap) => {
        await imap.mailboxOpen("INBOX");
        const found = (await imap.search({ subject }, { uid: true })) || [];
        if (found.length === 0) return [];
        const mails = await imap.fetchAll(found.join(), { source: true }, { uid: true });
        return mails.map((one) => String(one.source));
      }, "world"),
  };
}

/** A mail as it travels. */
export function rawMail(headers: Record<string, string>, text = "Hello"): string {
  const all = { From: "Ada <ada@far.test>", To: "shop@shop.test", ...headers };
  const lines = Object.entries(all).map(([name, value]) => `${name}: ${value}`);
  return [...lines, "", text, ""].join("\n").replace(/\r?\n/g, "\r\n");
}
