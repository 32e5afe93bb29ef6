/**
 * Reads a JSON document that is too large for memory. Returns the objects in its lists one by one, and at the end the
 * document without them:
 *
 *   const reader = rowReader(3, (list, row) => …);     {"version": 2, "tables": {"contacts": [{…}, {…}]}}
 *   for (const text of pieces) reader.add(text);
 *   reader.rest();                                     {"version": 2, "tables": {"contacts": []}}
 *
 * The caller has to parse the rows and the rest. Only that shows whether the document is valid.
 */
export interface RowReader {
  add(text: string): void;
  rest(): string;
}

/** `depth` is the nesting level of the lists. */
export function rowReader(depth: number, take: (list: string, row: string) => void): RowReader {
  let rest = "";
  let row = "";
  let list: string | null = null;
  let level = 0;
  let isInText = false;
  let isEscaped = false;

  function add(text: string): void {
    let start = 0;
    const keepUntil = (end: number) => {
      const part = text.slice(start, end);
      start = end;
      if (list === null) rest += part;
      else if (level > depth) row += part;
      else rest += part.trim();
    };

    for (let i = 0; i < text.length; i++) {
      if (isInText) {
        // `indexOf` is several times faster than looking at each character.
        const quote = text.indexOf('"', i);
        const end = quote < 0 ? text.length : quote;
        isEscaped = endsEscaped(text, i, end, isEscaped);
        if (quote >= 0) {
          isInText = isEscaped;
          isEscaped = false;
        }
        i = end;
        continue;
      }
      const character = text.charCodeAt(i);
      if (character === QUOTE) {
        isInText = true;
      } else if (character === LIST || character === OBJECT) {
        keepUntil(i);
        level++;
        if (level === depth && character === LIST) list = nameBefore(rest);
      } else if (character === LIST_END || character === OBJECT_END) {
        if (list !== null && level === depth + 1) {
          keepUntil(i + 1);
          take(list, row);
          row = "";
        }
        level--;
        if (level < depth) list = null;
      } else if (character === COMMA && list !== null && level === depth) {
        keepUntil(i);
        start = i + 1;
      }
    }
    keepUntil(text.length);
  }
  return { add, rest: () => rest };
}

/** Whether an odd number of backslashes stands before `end`, so that the next character is escaped. */
function endsEscaped(text: string, start: number, end: number, isStartEscaped: boolean): boolean {
  let at = end;
  while (at > start && text.charCodeAt(at - 1) === BACKSLASH) at--;
  const isOdd = (end - at) % 2 === 1;
  return at === start && isStartEscaped ? !isOdd : isOdd;
}

function nameBefore(text: string): string {
  return JSON.parse(/("(?:[^"\\]|\\.)*")\s*:\s*$/.exec(text.slice(-200))?.[1] ?? '""');
}

const [QUOTE, BACKSLASH, COMMA, LIST, LIST_END, OBJECT, OBJECT_END] = Array.from(
  '"\\,[]{}',
  (character) => character.charCodeAt(0),
);
