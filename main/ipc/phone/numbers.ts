import { twilio } from "../../../bridge/contract/phone.ts";
import type { NumberReply, TwilioNumber } from "../../../domain/api/phone.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";

export function registerNumbersHandlers(endpoint: Endpoint): void {
  serve(endpoint, twilio.numbers, {
    list: () =>
      cloudDb.select<TwilioNumber>("twilio_numbers", { orderBy: "position, created_at, id" }),
    async add(input, label) {
      const phone_number = input.trim();
      if (!/^\+\d{8,15}$/.test(phone_number)) {
        throw new Error("Phone number must be in E.164 format (e.g. +14155551234).");
      }
      const body = { phone_number, label: label?.trim() || null };
      return (await workerApi<NumberReply>("/numbers/add", { method: "POST", body })).number;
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
  });
}

async function numberById(id: string): Promise<TwilioNumber | null> {
  const [number] = await cloudDb.select<TwilioNumber>("twilio_numbers", { where: { id } });
  return number ?? null;
}
