/** Long lists cross as the JSON text that the account service wrote, in pieces, and only the page reads them. */

/** A row with its place in the list, since rows come in the order in which they are found fastest. */
export type PlacedRow<Row = unknown> = [place: number, row: Row];

/** A list whose text is still to come: placed rows, when it goes to the page. */
export class JsonText<List = unknown> {
  /** Hands out the text from its beginning, and again from there when the connection broke on the way. */
  readonly read: (take: (pieces: AsyncIterable<Uint8Array>) => Promise<void>) => Promise<void>;
  /** Never set; carries the type of the list. */
  declare readonly list?: List;
  constructor(read: JsonText["read"]) {
    this.read = read;
  }
}

/** The whole text, for a list that stays in the main process. */
export async function textPieces(text: JsonText): Promise<Uint8Array[]> {
  let pieces: Uint8Array[] = [];
  await text.read(async (coming) => {
    pieces = [];
    for await (const piece of coming) pieces.push(piece);
  });
  return pieces;
}

export interface ListReader {
  add(piece: Uint8Array): void;
  /** The whole list, after the last piece. */
  end(): unknown[];
}

/** Reads the rows as they come in. Every line of the text ends between two rows, and takes a few milliseconds. */
export function listReader(): ListReader {
  const decoder = new TextDecoder();
  const rows: PlacedRow[] = [];
  let text = "";
  let opening = "";
  const take = (more: string) => {
    for (const row of JSON.parse(opening + more)) rows.push(row);
    opening = "[";
  };
  return {
    add(piece) {
      text += decoder.decode(piece, { stream: true });
      const end = text.lastIndexOf(",\n");
      if (end < 0) return;
      take(`${text.slice(0, end)}]`);
      text = text.slice(end + 2);
    },
    end() {
      take(text);
      const list = Array(rows.length);
      for (const [place, row] of rows) list[place] = row;
      return list;
    },
  };
}
