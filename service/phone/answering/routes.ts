/** The endpoints for which numbers take calls, and which one outgoing calls show. */
import { z } from "zod";
import type { RoutedNumber, VoiceSwitched } from "../../../domain/api/phone/calls.ts";
import type { App } from "../../core/area.ts";
import { readBody, text } from "../../core/http/read.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { update } from "../../core/store/account.ts";
import { twilioFor } from "../connection.ts";
import { lineOf } from "../lines.ts";
import { numberById, numbersOf, syncSoon } from "../numbers.ts";
import { restoreCallAddress, routeCallsHere } from "./routing.ts";
import { updateAnsweringSoon } from "./scheduling.ts";

const RETRY_MS = 60_000;

export function answeringRoutes(app: App, service: Service): void {
  app.post("/voice/numbers/:id", async (c) => {
    const { enabled } = await readBody(c, z.object({ enabled: z.boolean() }));
    const { account } = c.var;
    const { id, phone_number } = numberById(account, c.req.param("id"));
    account.write((tx) => {
      // Makes the first number that takes calls the one for outgoing calls, so that people who call back reach
      // somebody.
      const isFirst = !numbersOf(tx).some(({ voice_default }) => voice_default);
      const on = { voice_enabled: 1, ...(isFirst && { voice_default: 1 }) };
      const off = { voice_enabled: 0, voice_default: 0 };
      update(tx, "twilio_numbers", id, enabled ? on : off);
      updateAnsweringSoon(tx);
    });
    try {
      if (enabled) await routeCallsHere(service, account, id);
      else {
        const line = lineOf(account, phone_number);
        if (line?.former_voice)
          await restoreCallAddress(account, twilioFor(service, account), line);
        return c.json({} satisfies VoiceSwitched);
      }
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      console.warn(`[phone] Calls to ${phone_number}:`, error.message);
      account.write((tx) => syncSoon(tx, RETRY_MS));
      return c.json({ webhookError: error.message } satisfies VoiceSwitched);
    }
    return c.json({ webhookResult: { ok: true } } satisfies VoiceSwitched);
  });

  app.post("/voice/numbers/:id/default", (c) => {
    c.var.account.write((tx) => {
      const { id } = numberById(tx, c.req.param("id"));
      tx.run(
        `UPDATE twilio_numbers SET voice_default = (id = ? AND voice_enabled = 1), updated_at = ?
         WHERE deleted_at IS NULL`,
        id,
        tx.now,
      );
    });
    return c.json({ ok: true });
  });

  app.post("/voice/configure-number", async (c) => {
    const { twilio_number_id: id } = await readBody(c, z.object({ twilio_number_id: text(100) }));
    await routeCallsHere(service, c.var.account, id);
    return c.json({ ok: true } satisfies RoutedNumber);
  });
}
