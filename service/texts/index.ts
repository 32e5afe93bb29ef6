/** Text messages and who wants none, and the templates for texts and emails. */
import { z } from "zod";
import type { CancelledTexts, PollReply, TextsReply } from "../../domain/api/texts.ts";
import type { App, Area } from "../core/area.ts";
import { count, readBody, readQuery, text } from "../core/http/read.ts";
import type { Service } from "../core/service.ts";
import { canNote } from "../core/store/wait-until-free.ts";
import { bulkRoutes } from "./bulk.ts";
import { composingRoutes } from "./composing.ts";
import { optOutRoutes } from "./opt-outs.ts";
import { fetchMediaJob, pictureRoutes, publicPictureRoutes } from "./pictures.ts";
import { fetchTexts, fetchTextsJob, webhookRoutes } from "./receiving.ts";
import { textMigrations, textTables } from "./schema.ts";
import { sendingJobs } from "./sending.ts";
import { seedTemplates, templateRoutes } from "./templates.ts";
import { deleteConversation, markRead, onContactSaved, textsWhere, WAITING } from "./texts.ts";
import { cancelSend, cancelText, sendLate } from "./waiting.ts";

export const texts: Area = {
  migrations: textMigrations,
  tables: textTables,
  jobs: { ...sendingJobs, "texts.ask": fetchTextsJob, "texts.fetch": fetchMediaJob },
  listeners: { "texts.adopt": onContactSaved },
  seed: (account) => account.write(seedTemplates),
  routes(app, service) {
    conversationRoutes(app, service);
    composingRoutes(app, service);
    bulkRoutes(app);
    pictureRoutes(app, service);
    optOutRoutes(app);
    templateRoutes(app);
  },
  publicRoutes(app, service) {
    webhookRoutes(app, service);
    publicPictureRoutes(app, service);
  },
};

function conversationRoutes(app: App, service: Service): void {
  app.get("/sms-messages", (c) => {
    readQuery(c, z.object({ status: z.literal("scheduled") }));
    const waiting = `${WAITING} ORDER BY scheduled_send_at, id`;
    return c.json({ messages: textsWhere(c.var.account, waiting) } satisfies TextsReply);
  });

  app.delete("/sms-messages/:id", (c) => {
    const { scope } = readQuery(c, z.object({ scope: z.literal("send").optional() }));
    const id = c.req.param("id");
    const gone = c.var.account.write((tx) => {
      if (scope) return cancelSend(tx, id);
      cancelText(tx, id);
      return 0;
    });
    return c.json({ gone } satisfies CancelledTexts);
  });

  app.post("/sms-messages/:id/send", async (c) => {
    const { whole_send } = await readBody(c, z.object({ whole_send: z.boolean().nullish() }));
    c.var.account.write((tx) => sendLate(tx, c.req.param("id"), whole_send ?? false));
    await service.startJobs(c.var.account);
    return c.json({ ok: true });
  });

  app.post("/sms-messages/poll-inbound", async (c) =>
    c.json({ inserted: await fetchTexts(service, c.var.account) } satisfies PollReply),
  );

  app.get("/sms-threads/:key/messages", (c) => {
    const options = z.object({ limit: count(1_000, 200), mark_read: z.string().optional() });
    const { limit, mark_read } = readQuery(c, options);
    const key = c.req.param("key");
    const { account } = c.var;
    const messages = textsWhere(
      account,
      "thread_key = ? ORDER BY sent_at DESC LIMIT ?",
      key,
      limit,
    );
    if (mark_read !== "0" && canNote(account)) account.write((tx) => markRead(tx, key));
    return c.json({ messages } satisfies TextsReply);
  });

  app.delete("/sms-threads/:key", (c) => {
    const { seen } = readQuery(c, z.object({ seen: text(100).optional() }));
    c.var.account.write((tx) => deleteConversation(tx, c.req.param("key"), seen));
    return c.json({ ok: true });
  });
}
