/** Stores the recordings of voicemail drops, which are messages that a call leaves on an answering machine. */
import type { VoicemailDrop } from "../../../domain/api/phone/calls.ts";
import { deleteUnusedFiles, storeFile } from "../../core/files/store.ts";
import { refuse } from "../../core/refusal.ts";
import { type Account, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { updateAnsweringSoon } from "../answering/scheduling.ts";
import { readSound } from "../sounds/formats.ts";

export type StoredDrop = Omit<VoicemailDrop, "audio_url"> & { audio_file: string | null };

export const storedDrops = (db: Db): StoredDrop[] =>
  db.all("SELECT * FROM voicemail_drops WHERE deleted_at IS NULL ORDER BY created_at, id");

export function storedDrop(db: Db, id: string): StoredDrop {
  const drop = db.get<StoredDrop>(
    "SELECT * FROM voicemail_drops WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!drop) throw refuse("NOT_FOUND", "This voicemail drop is no longer there.");
  return drop;
}

export async function storeDropSound(
  account: Account,
  id: string,
  content: Uint8Array,
  from: { source: VoicemailDrop["source"]; script_text?: string | null },
): Promise<void> {
  const former = storedDrop(account, id).audio_file;
  await storeFile(account, content, (tx, audio_file) => {
    storedDrop(tx, id);
    const duration_ms = readSound(content)?.durationMs ?? null;
    update(tx, "voicemail_drops", id, { audio_file, duration_ms, ...from });
    updateAnsweringSoon(tx);
  });
  deleteUnusedFiles(account, [former]);
}
