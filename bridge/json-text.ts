/**
 * Sends long lists to the page as the JSON text of the account service, in pieces, so that only the page parses them.
 */

/**
 * A list whose text hasn't been read yet. Each row is an array that begins with the index of the row in the list,
 * because the service sends rows in the order in which it finds them fastest. After the index follows the row as an
 * object or, if there are `names`, one value for each name.
 */
export class JsonText<List = unknown> {
  /**
   * Passes the text to `take`. If the connection breaks, it calls `take` again with the text from the beginning. The
   * signal aborts when nobody needs the text any more.
   */
  readonly read: (
    take: (pieces: AsyncIterable<Uint8Array>) => Promise<void>,
    unneeded?: AbortSignal,
  ) => Promise<void>;
  /** Never set. It only carries the type of the list. */
  declare readonly list?: List;
  readonly names: string[] | undefined;
  constructor(read: JsonText["read"], names?: string[]) {
    this.read = read;
    this.names = names;
  }
}

/** Reads the whole text, for a list that the main process uses itself. */
export async function collectPieces(text: JsonText): Promise<Uint8Array[]> {
  let pieces: Uint8Array[] = [];
  await text.read(async (stream) => {
    pieces = [];
    for await (const piece of stream) pieces.push(piece);
  });
  return pieces;
}

export interface ListReader {
  add(piece: Uint8Array): void;
  /** Call it after the last piece. */
  end(): unknown[];
}

type IndexedRow = [index: number, ...values: unknown[]];

/** Parses the text while it arrives. Each line ends between two rows, and takes a few milliseconds. */
export function listReader(names?: string[]): ListReader {
  const rowOf = names ? rowBuilder(names) : ([, row]: IndexedRow) => row;
  const decoder = new TextDecoder();
  const indexes: number[] = [];
  const rows: unknown[] = [];
  let text = "";
  let opening = "";
  const parse = (lines: string) => {
    for (const indexedRow of JSON.parse(opening + lines) as IndexedRow[]) {
      indexes.push(indexedRow[0]);
      rows.push(rowOf(indexedRow));
    }
    opening = "[";
  };
  return {
    add(piece) {
      text += decoder.decode(piece, { stream: true });
      const end = text.lastIndexOf(",\n");
      if (end < 0) return;
      parse(`${text.slice(0, end)}]`);
      text = text.slice(end + 2);
    },
    end() {
      parse(text);
      const list = Array(rows.length);
      for (const [i, index] of indexes.entries()) list[index] = rows[i];
      return list;
    },
  };
}

/** Copies an object that already has all names, because browsers create objects fastest that way. */
function rowBuilder(names: string[]) {
  const blank = JSON.parse(`{${names.map((name) => `${JSON.stringify(name)}:null`)}}`);
  return (placed: IndexedRow): unknown => {
    const row = { ...blank };
    for (let i = 0; i < names.length; i++) row[names[i] as string] = placed[i + 1];
    return row;
  };
}
