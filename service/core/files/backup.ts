/**
 * Writes stored files to a backup and reads them back. They are split into pieces, because a file may be too large for one
 * row.
 */
import { utimesSync } from "node:fs";
import { open, writeFile } from "node:fs/promises";
import { z } from "zod";
import { refuse } from "../refusal.ts";
import type { Account } from "../store/account.ts";
import { deleteUnusedFiles, hasFile, pathOf, putFile } from "./store.ts";

/** The name under which a backup lists the files, beside its tables. */
export const STORED_FILES = "stored_files";
const PIECE_BYTES = 192 * 1024;

const piece = z.object({
  id: z.uuid(),
  /** The size of the whole file. */
  size: z.int().min(1),
  /** The position of the piece in the file. */
  at: z.int().min(0),
  data: z.base64(),
});
type Piece = z.infer<typeof piece>;

/** Returns the given files in pieces. */
export async function* filePieces(account: Account, ids: Set<string>): AsyncGenerator<Piece> {
  for (const id of ids) {
    if (!hasFile(account, id)) continue;
    const file = await open(pathOf(account, id));
    try {
      const { size } = await file.stat();
      for (let at = 0; at < size; at += PIECE_BYTES) {
        const { bytesRead, buffer } = await file.read({ buffer: Buffer.alloc(PIECE_BYTES) });
        yield { id, size, at, data: buffer.toString("base64", 0, bytesRead) };
      }
    } finally {
      await file.close();
    }
  }
}

/** Stores the files of a backup, and then the rows that use them. If that fails, the new files are deleted. */
export async function restoreFiles<T>(
  account: Account,
  rows: Iterable<[string, string]>,
  storeRows: () => T,
): Promise<T> {
  const added: string[] = [];
  try {
    const pieces = piecesIn(rows);
    for await (const first of pieces) {
      const content = contentFrom(first, pieces);
      if (hasFile(account, first.id)) {
        // The present time keeps `sweepFiles` from deleting the file before its row is added.
        utimesSync(pathOf(account, first.id), new Date(), new Date());
        for await (const _ of content);
      } else {
        const write = (path: string) => writeFile(path, content, { mode: 0o600, flush: true });
        await putFile(account, first.id, write, first.size);
        added.push(first.id);
      }
    }
    return storeRows();
  } catch (error) {
    // They may take up all of the disk.
    deleteUnusedFiles(account, added);
    throw error;
  }
}

async function* piecesIn(rows: Iterable<[string, string]>): AsyncGenerator<Piece> {
  for (const [, row] of rows) yield readPiece(row);
}

async function* contentFrom(first: Piece, rest: AsyncIterator<Piece>): AsyncGenerator<Uint8Array> {
  const { id, size } = first;
  let piece: Piece | undefined = first;
  for (let at = 0; at < size; ) {
    if (piece?.id !== id || piece.at !== at) throw damaged(`The file ${id} is incomplete.`);
    const content = Buffer.from(piece.data, "base64");
    yield content;
    at += content.length;
    if (at < size) piece = (await rest.next()).value;
  }
}

function readPiece(row: string): Piece {
  const read = piece.safeParse(JSON.parse(row));
  if (read.success) return read.data;
  throw damaged("One of its files can't be read.");
}

function damaged(what: string) {
  return refuse("INVALID_BODY", `This backup is damaged. Nothing was changed. ${what}`);
}
