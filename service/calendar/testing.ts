/** A shop that people can book, and a mail server, for tests. */
import { type AddressInfo, createServer, type Socket } from "node:net";
import { createInterface } from "node:readline";
import { onTestFinished } from "vitest";
import type { MeetingType } from "../../domain/api/calendar.ts";
import { type Client, testService } from "../testing.ts";

export const HOURS = {
  days: [1, 2, 3, 4, 5],
  start: "09:00",
  end: "17:00",
  timezone: "America/Toronto",
};
export const visit = {
  name: "Site visit",
  slug: "site-visit",
  duration_min: 60,
  availability: HOURS,
};
const ruth = { name: "Ruth Castellan", email: "ruth@castellan.test", phone: "(905) 555-0186" };
let requests = 0;

export interface Booked {
  url: string;
  message: string;
  open_times: number[];
}

/** It is Monday, 1 March 2027, 4 in the morning in Toronto. */
export async function shop(fields = {}, env = {}) {
  const service = testService({ publicUrl: () => "https://crm.test", env });
  const maya = await service.signUp("maya@shop.test");
  await maya.call("PATCH", "/me", {
    slug: "maya",
    company_name: "Maya's",
    timezone: HOURS.timezone,
  });
  const { body: type } = await maya.call<MeetingType>("POST", "/meeting-types", {
    ...visit,
    ...fields,
  });
  const open = async (path: string, init?: RequestInit) => {
    const reply = await service.service.fetch(new Request(new URL(path, "https://crm.test"), init));
    return { status: reply.status, text: await reply.text() };
  };
  return {
    service,
    maya,
    type,
    open,
    book: (start_at: string, more = {}) =>
      service.call<Booked>("POST", "/book/maya/site-visit", {
        start_at,
        timezone: "Pacific/Auckland",
        request_id: `request-number-${++requests}`,
        ...ruth,
        ...more,
      }),
    slots: async (from: string, to = from) => {
      const path = `/meeting-types/${type.id}/slots?from=${from}&to=${to}`;
      return (await maya.call<{ slots: string[] }>("GET", path)).body.slots;
    },
    meetings: () =>
      maya.account.all<Record<"id" | "due_at" | "title", string>>(
        "SELECT id, due_at, title FROM tasks WHERE deleted_at IS NULL ORDER BY due_at",
      ),
  };
}

export const addEvent = (maya: Client, fields: object) =>
  maya.call<{ task: { id: string } }>("POST", "/tasks", {
    title: "Busy",
    kind: "event",
    ...fields,
  });

/** Accepts every email, and keeps it as text. */
export async function mailServer() {
  const mails: string[] = [];
  /** If `hangsUp` is true, the connection ends before an email is confirmed. */
  const server = Object.assign(createServer(serve), { hangsUp: false });
  function serve(socket: Socket): void {
    socket.write("220 ready\r\n");
    let mail: string[] | undefined;
    createInterface(socket).on("line", (line) => {
      // SMTP doubles a dot at the beginning of a line.
      if (mail && line !== ".") return mail.push(line.replace(/^\./, ""));
      if (mail) mails.push(mail.join("\n").replace(/=\n/g, "").replaceAll("=3D", "="));
      if (mail && server.hangsUp) return socket.destroy();
      mail = line === "DATA" ? [] : undefined;
      socket.write(mail ? "354 go on\r\n" : "250 ok\r\n");
    });
  }
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  return {
    server,
    url: `smtp://127.0.0.1:${(server.address() as AddressInfo).port}`,
    all: () => mails,
    last: () => mails.at(-1) ?? "",
    subjects: () => mails.map((mail) => /^Subject: (.*)$/m.exec(mail)?.[1]),
  };
}

/** A mailbox whose server can't be reached. */
export const silentMailbox = (email_address: string) => ({
  email_address,
  username: email_address,
  password: "secret",
  imap_host: "127.0.0.1",
  imap_port: 1,
  imap_secure: true,
  smtp_host: "127.0.0.1",
  smtp_port: 1,
  smtp_secure: true,
});
