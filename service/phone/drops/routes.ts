/** The endpoints of voicemail drops: messages that the user records by phone, uploads, or has read by the AI voice. */
import { z } from "zod";
import type { VoicemailDrop } from "../../../domain/api/phone/calls.ts";
import type { App } from "../../core/area.ts";
import { bodyLimit } from "../../core/files/content.ts";
import { name, readBody, text, unused } from "../../core/http/read.ts";
import { mergeWithStored, withBefore } from "../../core/records/changes.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, softDelete, update } from "../../core/store/account.ts";
import { connectedElevenLabs } from "../../frontdesk/agent/account.ts";
import { updateAnsweringSoon } from "../answering/scheduling.ts";
import { callerNumber } from "../live/prepare-call.ts";
import { soundField } from "../sounds/files.ts";
import { soundAddress } from "../sounds/links.ts";
import { callToRecord } from "../sounds/record-by-phone.ts";
import { leaveDropRoutes } from "./leave-drop.ts";
import { type StoredDrop, storeDropSound, storedDrop, storedDrops } from "./sounds.ts";

const MAX_BYTES = 6 * 1024 * 1024;

const named = z.object({ name: name(100) });
// The sound itself tells its type.
const upload = z.object({ audio_b64: soundField(MAX_BYTES), audio_mime: unused });

export function dropRoutes(app: App, service: Service): void {
  const show = (account: Account, id: string): { voicemail_drop: VoicemailDrop } => ({
    voicemail_drop: toVoicemailDrop(service, account, storedDrop(account, id)),
  });

  app.get("/voicemail-drops", (c) => {
    const drops = storedDrops(c.var.account);
    return c.json({
      voicemail_drops: drops.map((drop) => toVoicemailDrop(service, c.var.account, drop)),
    });
  });

  app.post("/voicemail-drops", async (c) => {
    const fields = await readBody(c, named);
    const id = c.var.account.write((tx) => insert(tx, "voicemail_drops", fields));
    return c.json(show(c.var.account, id), 201);
  });

  leaveDropRoutes(app, service);

  app.patch("/voicemail-drops/:id", async (c) => {
    const body = await readBody(c, withBefore(named));
    const id = c.req.param("id");
    c.var.account.write((tx) => {
      update(tx, "voicemail_drops", id, mergeWithStored(storedDrop(tx, id), body));
    });
    return c.json(show(c.var.account, id));
  });

  app.delete("/voicemail-drops/:id", (c) => {
    const id = c.req.param("id");
    const { account } = c.var;
    account.write((tx) => {
      softDelete(tx, "voicemail_drops", id);
      updateAnsweringSoon(tx);
    });
    return c.json({ ok: true });
  });

  app.post("/voicemail-drops/:id/record", async (c) => {
    const { phone } = await readBody(c, z.object({ phone: text(100) }));
    const { id } = storedDrop(c.var.account, c.req.param("id"));
    const { phone_number: from } = callerNumber(c.var.account);
    const wanted = { id, isDrop: true };
    const call_sid = await callToRecord(service, c.var.account, from, phone, wanted);
    return c.json({ call_sid }, 201);
  });

  app.post("/voicemail-drops/:id/upload", async (c) => {
    const { audio_b64 } = await readBody(c, upload, bodyLimit(MAX_BYTES));
    const id = c.req.param("id");
    const source = { source: "upload", script_text: null } as const;
    await storeDropSound(c.var.account, id, audio_b64, source);
    return c.json(show(c.var.account, id));
  });

  app.post("/voicemail-drops/:id/generate-ilvy", async (c) => {
    const { text: script_text } = await readBody(c, z.object({ text: name(2_000) }));
    const { account } = c.var;
    const { id } = storedDrop(account, c.req.param("id"));
    const elevenLabs = connectedElevenLabs(service, account);
    if (!elevenLabs) {
      throw refuse(
        "ELEVENLABS_NOT_CONNECTED",
        "Connect your ElevenLabs account in Settings → Frontdesk first: its voice reads your script.",
      );
    }
    const sound = await elevenLabs.speak(script_text);
    await storeDropSound(account, id, sound, { source: "ilvy_tts", script_text });
    // The user pays ElevenLabs for it.
    return c.json({ ...show(account, id), cost_cents: 0 });
  });
}

function toVoicemailDrop(service: Service, account: Account, drop: StoredDrop): VoicemailDrop {
  const { audio_file: file } = drop;
  return {
    id: drop.id,
    name: drop.name,
    has_audio: file !== null,
    duration_ms: drop.duration_ms,
    source: drop.source,
    script_text: drop.script_text,
    audio_url: file && `${soundAddress(service, account, file)}.mp3`,
    created_at: drop.created_at,
    updated_at: drop.updated_at,
  };
}
