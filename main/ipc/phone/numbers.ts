/** The user's phone numbers: their order and names by SQL, everything that concerns Twilio through the account service. */
import { billing, numbers, twilio } from "../../../bridge/contract/phone.ts";
import type {
  BoughtNumber,
  ChangedNumber,
  CreditBalance,
  NumberOffers,
  NumberReply,
  PromotedNumber,
  ReleasedNumber,
  TwilioNumber,
} from "../../../domain/api/phone.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";

const action = (id: string, name: string) => `/twilio-numbers/${encodeURIComponent(id)}/${name}`;
const release = (id: string, included = false) =>
  workerApi<ReleasedNumber>(action(id, "release"), {
    method: "POST",
    body: included ? { release_included: true } : {},
  });

export function registerNumbersHandlers(endpoint: Endpoint): void {
  serve(endpoint, twilio.numbers, {
    list: () =>
      cloudDb.select<TwilioNumber>("twilio_numbers", { orderBy: "position, created_at, id" }),
    async add(typed, label) {
      const phone_number = typed.trim();
      if (!/^\+\d{8,15}$/.test(phone_number)) {
        throw new Error("Phone number must be in E.164 format (e.g. +14155551234).");
      }
      const body = { phone_number, label: label?.trim() || null };
      return (await workerApi<NumberReply>("/numbers/add", { method: "POST", body })).number;
    },
    async updateLabel(id, label) {
      await cloudDb.update("twilio_numbers", id, { label: label?.trim() || null });
      return numberById(id);
    },
    async setDefault(id) {
      if (!(await numberById(id))) throw new Error(`twilio_numbers id ${id} not found`);
      await cloudDb.batch([
        {
          sql: `UPDATE twilio_numbers SET is_default = (id = ?), updated_at = ?
                WHERE user_id = ? AND deleted_at IS NULL`,
          args: [id, new Date().toISOString(), await cloudDb.getUserId()],
        },
      ]);
      return (await numberById(id)) as TwilioNumber;
    },
    async remove(id) {
      await release(id);
      return { ok: true };
    },
    async reorder(ids) {
      const userId = await cloudDb.getUserId();
      const now = new Date().toISOString();
      const statements = ids.map((id, i) => ({
        sql: "UPDATE twilio_numbers SET position = ?, updated_at = ? WHERE id = ? AND user_id = ?",
        args: [i + 1, now, id, userId],
      }));
      if (statements.length > 0) await cloudDb.batch(statements);
      return { ok: true };
    },
    updateGreetingText: (id, voicemail_greeting_text) =>
      workerApi(`/twilio-numbers/${encodeURIComponent(id)}`, {
        method: "PATCH",
        body: { voicemail_greeting_text },
      }),
    uploadGreetingAudio: (id, audio_b64, mime_type) =>
      workerApi(action(id, "voicemail-greeting-audio"), {
        method: "POST",
        body: { audio_b64, mime_type },
      }),
    clearGreetingAudio: (id) =>
      workerApi(action(id, "voicemail-greeting-audio"), { method: "DELETE" }),
    recordGreeting: (id, phone) =>
      workerApi(`/voicemail-greeting/${encodeURIComponent(id)}/record`, {
        method: "POST",
        body: { phone },
      }),
  });

  serve(endpoint, billing, { balance: () => workerApi<CreditBalance>("/billing/balance") });

  serve(endpoint, numbers, {
    search: ({ country = "US", type, area_code, contains, page_size }) =>
      workerApi<NumberOffers>("/numbers/available", {
        query: { country, type, area_code, contains, page_size },
      }),
    purchase: (phone_number, country) =>
      workerApi<BoughtNumber>("/numbers/purchase", {
        method: "POST",
        body: { phone_number, country },
      }),
    release,
    promote: (id) => workerApi<PromotedNumber>(action(id, "promote"), { method: "POST" }),
    change: (id, phone_number, country) =>
      workerApi<ChangedNumber>(action(id, "change"), {
        method: "POST",
        body: { phone_number, country },
      }),
  });
}

async function numberById(id: string): Promise<TwilioNumber | null> {
  const [number] = await cloudDb.select<TwilioNumber>("twilio_numbers", { where: { id } });
  return number ?? null;
}
