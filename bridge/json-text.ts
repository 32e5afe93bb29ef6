/** Long lists cross as the JSON text that the account service wrote, in pieces, and only the page reads them. */

/**
 * A list whose text is still to come. A row that goes to the page begins with its place in the list, since rows come in
 * the order in which they are found fastest. Then the row itself follows, or, where names are given, what stands under
 * each.
 */
export class JsonText<List = unknown> {
  /**
   * Hands out the text from its beginning, and again from there when the connection broke on the way. The signal tells
   * that nobody needs it any more.
   */
  readonly read: (
    take: (pieces: AsyncIterable<Uint8Array>) => Promise<void>,
    unneeded?: AbortSignal,
  ) => Promise<void>;
  /** Never set; carries the type of the list. */
  declare readonly list?: List;
  readonly names: string[] | undefined;
  constructor(read: JsonText["read"], names?: string[]) {
    this.read = read;
    this.names = names;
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

type PlacedRow = [place: number, ...values: unknown[]];

/** Reads the rows as they come in. Every line of the text ends between two rows, and takes a few milliseconds. */
export function listReader(names?: string[]): ListReader {
  const rowOf = names ? named(names) : ([, row]: PlacedRow) => row;
  const decoder = new TextDecoder();
  const places: number[] = [];
  const rows: unknown[] = [];
  let text = "";
  let opening = "";
  const take = (more: string) => {
    for (const placed of JSON.parse(opening + more) as PlacedRow[]) {
      places.push(placed[0]);
      rows.push(rowOf(placed));
    }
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
      for (const [i, place] of places.entries()) list[place] = rows[i];
      return list;
    },
  };
}

/** Browsers make an object fastest as a copy of one that has all its names. */
function named(names: string[]) {
  const blank = JSON.parse(`{${names.map((name) => `${JSON.stringify(name)}:null`)}}`);
  return (placed: PlacedRow): unknown => {
    const row = { ...blank };
    for (let i = 0; i < names.length; i++) row[names[i] as string] = placed[i + 1];
    return row;
  };
}
