/** The user's settings for all calls. */
import { z } from "zod";
import type { CallSettings } from "../../../domain/api/phone/calls.ts";
import type { App } from "../../core/area.ts";
import { readBody, text } from "../../core/http/read.ts";
import { assertNoConflict, withBefore } from "../../core/records/changes.ts";
import { refuse, refuseField } from "../../core/refusal.ts";
import { typedPhone } from "../../core/settings/country.ts";
import { update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { updateAnsweringSoon } from "../answering/scheduling.ts";
import { numbersOf } from "../numbers.ts";

const flag = z.boolean().transform(Number).optional();
const changes = z.object({
  mobile_fallback_number: text(100).trim().nullish(),
  call_forwarding_enabled: flag,
  voicemail_transcription_enabled: flag,
  call_recording_enabled: flag,
  call_transcription_enabled: flag,
  ilvy_default_voicemail_drop_id: text(100).nullish(),
});

export function callSettingsRoutes(app: App): void {
  app.get("/call-settings", (c) => c.json(callSettings(c.var.account)));

  app.patch("/call-settings", async (c) => {
    const {
      mobile_fallback_number: typed,
      before,
      ...patch
    } = await readBody(c, withBefore(changes));
    const mobile = typed && typedPhone(c.var.account, typed);
    if (typed && !mobile)
      throw refuseField("mobile_fallback_number", "is no number that can be read");
    const { account } = c.var;
    if (numbersOf(account).some(({ phone_number }) => phone_number === mobile)) {
      throw refuse("CONFLICT", "This is the number that is called: its calls would go round.");
    }
    account.write((tx) => {
      const forwarded = { mobile_fallback_number: mobile || null };
      const fields = typed === undefined ? patch : { ...patch, ...forwarded };
      assertNoConflict(callSettings(tx), fields, before);
      update(tx, "users", tx.userId, { ...fields });
      updateAnsweringSoon(tx);
    });
    return c.json(callSettings(account));
  });
}

/** By default, only voicemails are transcribed. */
export function callSettings(db: Db): CallSettings {
  const row = db.get<Record<keyof CallSettings, string | number | null>>(
    `SELECT mobile_fallback_number, call_forwarding_enabled, voicemail_transcription_enabled,
       call_recording_enabled, call_transcription_enabled,
       (SELECT id FROM voicemail_drops d
        WHERE d.id = ilvy_default_voicemail_drop_id AND d.deleted_at IS NULL) AS ilvy_default_voicemail_drop_id
     FROM users`,
  );
  return {
    mobile_fallback_number: (row?.mobile_fallback_number as string) || null,
    call_forwarding_enabled: row?.call_forwarding_enabled === 1,
    voicemail_transcription_enabled: (row?.voicemail_transcription_enabled ?? 1) === 1,
    call_recording_enabled: row?.call_recording_enabled === 1,
    call_transcription_enabled: row?.call_transcription_enabled === 1,
    ilvy_default_voicemail_drop_id: (row?.ilvy_default_voicemail_drop_id as string) ?? null,
  };
}
