/** Each file is stored first, and then linked to the email when that is written. */
import { saveFile } from "../core/files/store.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { addAttachment } from "./store-message.ts";

export interface KeptFile {
  file: string;
  filename: string;
  content_type: string;
  size: number;
}

export async function keepFile(
  account: Account,
  { content, ...about }: { filename: string; content_type: string; content: Uint8Array },
): Promise<KeptFile> {
  return {
    ...about,
    size: content.length,
    file: await saveFile(account, content, { isSent: true }),
  };
}

export function attachFiles(tx: Tx, messageId: string, files: KeptFile[]): void {
  for (const { file, filename, content_type: contentType, size } of files) {
    const about = { filename, contentType, size, cid: null, disposition: "attachment" } as const;
    addAttachment(tx, messageId, about, file);
  }
}
