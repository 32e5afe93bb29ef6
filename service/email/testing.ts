/** Creates accounts with a mailbox on a real mail server. */
import { expect, test } from "vitest";
import type { EmailThread, MessageRecord, ThreadsReply } from "../../domain/api/email.ts";
import { type ImapFlow, withImap } from "../core/providers/mail-servers.ts";
import { testService } from "../testing.ts";
import { startMailServer } from "./mail-server.ts";

/** Null if no mail server is installed. */
export const mailServer = await startMailServer();

export const mailTest = test.skipIf(!mailServer);

export function inMailbox<T>(address: string, run: (imap: ImapFlow) => Promise<T>): Promise<T> {
  if (!mailServer) throw new Error("There is no mail server.");
  const login = { user: address, pass: "secret" };
  return withImap(mailServer.mailbox(address), login, true, run);
}

export const deliver = (address: string, ...mails: string[]) =>
  inMailbox(address, async (imap) => {
    for (const mail of mails) await imap.append("INBOX", mail);
  });

let people = 0;

/** The account uses the real time, like the mail server. With `clock: "moved"`, the test sets the time. */
export async function mailAccount({ host, clock }: { host?: string; clock?: "moved" } = {}) {
  if (!mailServer) throw new Error("There is no mail server.");
  const halvery = testService(clock ? {} : { now: () => new Date() });
  const client = await halvery.signUp();
  const mailbox = mailServer.mailbox(`user${++people}@shop.test`, host);
  let id = "";

  return {
    halvery,
    client,
    mailbox,
    atServer: <T>(run: (imap: ImapFlow) => Promise<T>) => inMailbox(mailbox.username, run),
    receive: (...mails: string[]) => deliver(mailbox.username, ...mails),
    async connect() {
      const path = "/email-accounts";
      const { status, body } = await client.call<{ id: string }>("POST", path, mailbox);
      expect(status).toBe(201);
      id = body.id;
      return id;
    },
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
    /** Returns the emails that have left the server, by words of their subject. */
    arrived: (subject: string) =>
      inMailbox("world", async (imap) => {
        await imap.mailboxOpen("INBOX");
        const found = (await imap.search({ subject }, { uid: true })) || [];
        if (found.length === 0) return [];
        const mails = await imap.fetchAll(found.join(), { source: true }, { uid: true });
        return mails.map((mail) => String(mail.source));
      }),
  };
}

export function rawMail(headers: Record<string, string>, text = "Hello"): string {
  const all = { From: "Ada <ada@far.test>", To: "shop@shop.test", ...headers };
  const lines = Object.entries(all).map(([name, value]) => `${name}: ${value}`);
  return [...lines, "", text, ""].join("\n").replace(/\r?\n/g, "\r\n");
}
