/** What callers hear before they leave a message: a text that is read out, or a recording. */
import type { Hono } from "hono";
import { z } from "zod";
import type { NumberReply } from "../../domain/api/phone.ts";
import { normalizePhone } from "../../domain/phone.ts";
import type { App } from "../area.ts";
import { bodyLimit, fileContent } from "../files/content.ts";
import { dropFiles, readFile, storeFile } from "../files/store.ts";
import { prose, readBody, text } from "../http/read.ts";
import { type JobHandler, schedule } from "../jobs/jobs.ts";
import { faulty, refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { type Account, update } from "../store/account.ts";
import { twilioFor, twilioIfAny } from "./connection.ts";
import { lineOf, numberById } from "./numbers.ts";

const LARGEST = 500 * 1024;
const TYPES = ["audio/mpeg", "audio/mp4", "audio/wav", "audio/x-wav", "audio/wave"];
const INSTRUCTIONS = `<Response>
  <Say>After the beep, say your greeting. Press pound when you are done.</Say>
  <Record maxLength="60" finishOnKey="#" playBeep="true"/>
</Response>`;
const EVERY = 10_000;
const MOST_LOOKS = 60;

const changes = z.object({
  voicemail_greeting_text: prose(500),
  ilvy_answers_inbound: z.boolean().transform(Number).optional(),
});
const upload = z.object({
  audio_b64: fileContent(1024 * 1024).refine((audio) => audio.length <= LARGEST, "is over 500 KB"),
  mime_type: z.enum(TYPES, "is no MP3, M4A or WAV"),
});

interface Ordered {
  id: string;
  call_sid: string;
  account_sid: string;
  looks: number;
}

export function greetingRoutes(app: App, service: Service): void {
  app.patch("/twilio-numbers/:id", async (c) => {
    const patch = await readBody(c, changes);
    const id = c.req.param("id");
    const number = c.var.account.write((tx) => {
      update(tx, "twilio_numbers", id, patch);
      return numberById(tx, id);
    });
    return c.json({ number } satisfies NumberReply);
  });

  app.post("/twilio-numbers/:id/voicemail-greeting-audio", async (c) => {
    const { audio_b64 } = await readBody(c, upload, bodyLimit(LARGEST));
    await keepGreeting(service, c.var.account, c.req.param("id"), audio_b64);
    return c.json({ number: numberById(c.var.account, c.req.param("id")) } satisfies NumberReply);
  });

  app.delete("/twilio-numbers/:id/voicemail-greeting-audio", (c) => {
    const { account } = c.var;
    const id = c.req.param("id");
    const former = fileOf(account, id);
    account.write((tx) =>
      update(tx, "twilio_numbers", id, { voicemail_greeting_url: null, greeting_file: null }),
    );
    dropFiles(account, [former]);
    return c.json({ ok: true });
  });

  app.post("/voicemail-greeting/:id/record", async (c) => {
    const { phone } = await readBody(c, z.object({ phone: text(100) }));
    const { account } = c.var;
    const { id, phone_number: from } = numberById(account, c.req.param("id"));
    const to = normalizePhone(phone);
    if (!to) throw faulty("phone", "is no number that can be read");
    const twilio = twilioFor(service, account);
    const account_sid = lineOf(account, from)?.account_sid ?? twilio.login.accountSid;
    const { sid: call_sid } = await twilio.placeCall(account_sid, from, to, INSTRUCTIONS);
    account.write((tx) => {
      const payload: Ordered = { id, call_sid, account_sid, looks: 0 };
      schedule(tx, { kind: "phone.greeting", key: id, dueAt: EVERY, payload });
    });
    return c.json({ ok: true, call_sid });
  });
}

/** Whoever calls the number hears it, too. */
export function publicGreetingRoutes(app: Hono, service: Service): void {
  app.get("/voicemail-greeting/:file", async (c) => {
    const id = c.req.param("file").replace(/\.mp3$/, "");
    const owner = service.directory.get<{ user_id: string }>(
      "SELECT user_id FROM phone_numbers WHERE number_id = ?",
      id,
    );
    const account = owner && service.account(owner.user_id);
    const file = account && fileOf(account, id);
    if (!file) throw refuse("NOT_FOUND", "This number has no recorded greeting.");
    const sound = await readFile(account, file);
    return new Response(new Uint8Array(sound), {
      headers: { "content-type": soundType(sound), "x-content-type-options": "nosniff" },
    });
  });
}

/** Looks whether the user has spoken, for as long as they may take. */
export const fetchingGreeting: JobHandler<Ordered> = {
  async run({ service, account, payload }) {
    const { id, call_sid, account_sid, looks } = payload;
    const twilio = twilioIfAny(service, account);
    if (!twilio || looks >= MOST_LOOKS) return;
    const recordings = await twilio.recordings(account_sid, call_sid);
    const spoken = recordings.find(({ status }) => status === "completed");
    if (!spoken) {
      const next: Ordered = { ...payload, looks: looks + 1 };
      return (tx) => schedule(tx, { kind: "phone.greeting", key: id, dueAt: EVERY, payload: next });
    }
    await keepGreeting(service, account, id, await twilio.content(spoken.address));
    // It would ask again else. Most have hung up by now.
    await twilio.endCall(account_sid, call_sid).catch(() => {});
  },
};

/** The address changes with each recording, so that a player doesn't repeat the one before. */
async function keepGreeting(
  service: Service,
  account: Account,
  id: string,
  content: Uint8Array,
): Promise<void> {
  const former = fileOf(account, id);
  await storeFile(account, content, (tx, file) => {
    numberById(tx, id);
    const voicemail_greeting_url = `${service.publicUrl}/voicemail-greeting/${id}.mp3?v=${file}`;
    update(tx, "twilio_numbers", id, { voicemail_greeting_url, greeting_file: file });
  });
  dropFiles(account, [former]);
}

function fileOf(account: Account, id: string): string | null {
  const number = account.get<{ greeting_file: string | null }>(
    "SELECT greeting_file FROM twilio_numbers WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  return number?.greeting_file ?? null;
}

/** Whatever the address ends in. */
function soundType(content: Uint8Array): string {
  const head = Buffer.from(content.subarray(0, 8)).toString("latin1");
  if (head.startsWith("RIFF")) return "audio/wav";
  return head.endsWith("ftyp") ? "audio/mp4" : "audio/mpeg";
}
