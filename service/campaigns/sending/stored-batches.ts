/** Stores emails in batches, exactly as Resend gets them, until it has taken them. */
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";
import type { Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import type { CampaignEmail } from "./build-email.ts";

export interface BatchEmail {
  recipient: string;
  step: string;
  domain: string;
  mail: CampaignEmail;
}

export interface Batch {
  id: string;
  emails: BatchEmail[];
  created_at: string;
}

/** All emails of a batch must come from one domain, because each domain has its own daily limit. */
export function storeBatch(tx: Tx, campaign: string, emails: BatchEmail[]): void {
  const recipients = emails.map(({ recipient }) => recipient);
  tx.run(
    `INSERT INTO campaign_batches (id, campaign_id, domain, recipients, packed, created_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
    crypto.randomUUID(),
    campaign,
    emails[0]?.domain,
    JSON.stringify(recipients),
    zstdCompressSync(JSON.stringify(emails)),
    tx.now,
  );
  tx.run(
    "UPDATE campaign_recipients SET due_at = NULL WHERE id IN (SELECT value FROM json_each(?))",
    JSON.stringify(recipients),
  );
}

export function nextBatch(db: Db, campaign: string): Batch | undefined {
  const row = db.get<{ id: string; packed: Uint8Array; created_at: string }>(
    "SELECT id, packed, created_at FROM campaign_batches WHERE campaign_id = ? ORDER BY created_at, rowid LIMIT 1",
    campaign,
  );
  return row && { ...row, emails: JSON.parse(zstdDecompressSync(row.packed).toString()) };
}

export const hasBatches = (db: Db, campaign: string): boolean =>
  db.get("SELECT 1 FROM campaign_batches WHERE campaign_id = ? LIMIT 1", campaign) !== undefined;

export const deleteBatch = (tx: Tx, { id }: Batch) =>
  tx.run("DELETE FROM campaign_batches WHERE id = ?", id);
