/** The requests for conversations and for the content of messages. */
import { z } from "zod";
import type { MessageRecord, MessagesReply } from "../../domain/api/email.ts";
import type { App } from "../core/area.ts";
import { count, idList, readBody, readQuery, text } from "../core/http/read.ts";
import type { Service } from "../core/service.ts";
import type { Tx } from "../core/store/account.ts";
import { canNote } from "../core/store/wait-until-free.ts";
import { attachmentContent, bodyOf } from "./content.ts";
import { deleteThread, messagesOf, patchThread, snippetsOf } from "./conversation.ts";
import { syncSoon } from "./sync.ts";
import { listThreads } from "./thread-list.ts";

const threadQuery = z.object({
  search: text(500).optional(),
  account: text(100).optional(),
  before: text(100).optional(),
  // The page filters this list itself, so a short page could hide waiting emails behind many archived ones.
  limit: count(500, 500),
});

const messagesQuery = z.object({ mark_read: z.enum(["0", "1"]).default("1") });
const seenMessages = z.object({ known_until: text(100).optional(), seen: text(100).optional() });
const threadPatch = seenMessages.extend({
  is_read: z.boolean().optional(),
  folder: z.enum(["archive", "inbox"]).optional(),
});

export function threadRoutes(app: App, service: Service): void {
  app.get("/email-threads", (c) => c.json(listThreads(c.var.account, readQuery(c, threadQuery))));

  app.get("/email-threads/:id/messages", (c) => {
    const { account } = c.var;
    const { mark_read } = readQuery(c, messagesQuery);
    const id = c.req.param("id");
    const messages = messagesOf(account, id);
    const isAnyUnread = messages.some((message) => message.is_read === 0);
    if (mark_read === "1" && isAnyUnread && canNote(account)) {
      account.write((tx) => {
        patchThread(tx, id, { is_read: true });
        syncReadMarks(tx, messages);
      });
    }
    return c.json({ messages } satisfies MessagesReply);
  });

  app.patch("/email-threads/:id", async (c) => {
    const patch = await readBody(c, threadPatch);
    const id = c.req.param("id");
    c.var.account.write((tx) => {
      patchThread(tx, id, patch);
      if (patch.is_read !== undefined) syncReadMarks(tx, messagesOf(tx, id));
    });
    return c.json({ ok: true });
  });

  app.delete("/email-threads/:id", (c) => {
    const upTo = readQuery(c, seenMessages);
    c.var.account.write((tx) => deleteThread(tx, c.req.param("id"), upTo));
    return c.json({ ok: true });
  });

  app.post("/email-messages/snippets", async (c) => {
    const { ids } = await readBody(c, z.object({ ids: idList }));
    return c.json(snippetsOf(c.var.account, ids));
  });

  app.post("/email-messages/:id/body", async (c) =>
    c.json(await bodyOf(service, c.var.account, c.req.param("id"))),
  );

  app.get("/email-attachments/:id/download", async (c) => {
    const content = await attachmentContent(service, c.var.account, c.req.param("id"));
    return new Response(Buffer.from(content), {
      headers: { "content-type": "application/octet-stream" },
    });
  });
}

/** Syncs each mailbox with a message of the thread, because replies may have been sent from another one. */
function syncReadMarks(tx: Tx, messages: MessageRecord[]): void {
  for (const id of new Set(messages.map(({ account_id }) => account_id))) syncSoon(tx, id);
}
