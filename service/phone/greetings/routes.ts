/**
 * The endpoints of greetings. Callers hear one before they leave a message: a text that is read out, or a recording.
 */
import type { Hono } from "hono";
import { z } from "zod";
import type { NumberReply } from "../../../domain/api/phone.ts";
import type { App } from "../../core/area.ts";
import { bodyLimit } from "../../core/files/content.ts";
import { deleteUnusedFiles } from "../../core/files/store.ts";
import { line, prose, readBody, text, unused } from "../../core/http/read.ts";
import { mergeWithStored, withBefore } from "../../core/records/changes.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { update } from "../../core/store/account.ts";
import { openInTurn } from "../../core/store/opened.ts";
import { assertReady } from "../../frontdesk/agent/readiness.ts";
import { applyNow } from "../answering/apply-now.ts";
import { updateAnsweringSoon } from "../answering/scheduling.ts";
import { numberById } from "../numbers.ts";
import { soundField, soundReply } from "../sounds/files.ts";
import { callToRecord } from "../sounds/record-by-phone.ts";
import { greetingFile, storeGreeting } from "./sounds.ts";

const MAX_BYTES = 1024 * 1024;

const changes = z.object({
  label: line(200),
  voicemail_greeting_text: prose(500),
  ilvy_answers_inbound: z.boolean().transform(Number).optional(),
});
const upload = z.object({ audio_b64: soundField(MAX_BYTES), mime_type: unused });

export function greetingRoutes(app: App, service: Service): void {
  app.patch("/twilio-numbers/:id", async (c) => {
    const body = await readBody(c, withBefore(changes));
    const id = c.req.param("id");
    const number = c.var.account.write((tx) => {
      const patch = mergeWithStored(numberById(tx, id), body);
      if (patch.ilvy_answers_inbound) assertReady(tx);
      update(tx, "twilio_numbers", id, patch);
      updateAnsweringSoon(tx);
      return numberById(tx, id);
    });
    const isSwitched = body.ilvy_answers_inbound !== undefined;
    const waiting_because = isSwitched ? await applyNow(service, c.var.account) : null;
    return c.json({ number, waiting_because } satisfies NumberReply);
  });

  app.post("/twilio-numbers/:id/voicemail-greeting-audio", async (c) => {
    const { audio_b64 } = await readBody(c, upload, bodyLimit(MAX_BYTES));
    await storeGreeting(service, c.var.account, c.req.param("id"), audio_b64);
    return c.json({ number: numberById(c.var.account, c.req.param("id")) } satisfies NumberReply);
  });

  app.delete("/twilio-numbers/:id/voicemail-greeting-audio", (c) => {
    const { account } = c.var;
    const id = c.req.param("id");
    const former = greetingFile(account, id);
    account.write((tx) => {
      update(tx, "twilio_numbers", id, { voicemail_greeting_url: null, greeting_file: null });
      updateAnsweringSoon(tx);
    });
    deleteUnusedFiles(account, [former]);
    return c.json({ ok: true });
  });

  app.post("/voicemail-greeting/:id/record", async (c) => {
    const { phone } = await readBody(c, z.object({ phone: text(100) }));
    const { id, phone_number: from } = numberById(c.var.account, c.req.param("id"));
    const call_sid = await callToRecord(service, c.var.account, from, phone, { id });
    return c.json({ ok: true, call_sid }, 201);
  });
}

/** Needs no sign-in, because every caller hears the greeting. */
export function publicGreetingRoutes(app: Hono, service: Service): void {
  app.get("/voicemail-greeting/:file", async (c) => {
    const id = c.req.param("file").replace(/\.mp3$/, "");
    const owner = service.directory.get<{ user_id: string }>(
      "SELECT user_id FROM phone_numbers WHERE number_id = ?",
      id,
    );
    const account = owner && service.account(owner.user_id);
    if (account) await openInTurn(account, service.updates);
    const file = account && greetingFile(account, id);
    if (!file) throw refuse("NOT_FOUND", "This number has no recorded greeting.");
    return soundReply(account, file);
  });
}
