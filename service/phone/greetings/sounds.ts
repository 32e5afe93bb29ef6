import { deleteUnusedFiles, storeFile } from "../../core/files/store.ts";
import type { Service } from "../../core/service.ts";
import { type Account, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { updateAnsweringSoon } from "../answering/scheduling.ts";
import { numberById } from "../numbers.ts";

/** Each recording gets a new address, so that players don't repeat the former one. */
export async function storeGreeting(
  service: Service,
  account: Account,
  id: string,
  content: Uint8Array,
): Promise<void> {
  const former = greetingFile(account, id);
  await storeFile(account, content, (tx, file) => {
    numberById(tx, id);
    const voicemail_greeting_url = `${service.publicUrl}/voicemail-greeting/${id}.mp3?v=${file}`;
    update(tx, "twilio_numbers", id, { voicemail_greeting_url, greeting_file: file });
    updateAnsweringSoon(tx);
  });
  deleteUnusedFiles(account, [former]);
}

export function greetingFile(db: Db, id: string): string | null {
  const number = db.get<{ greeting_file: string | null }>(
    "SELECT greeting_file FROM twilio_numbers WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  return number?.greeting_file ?? null;
}
