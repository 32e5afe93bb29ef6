/** Measures loading and searching all contacts, and other lists of records. */
import { DatabaseSync } from "node:sqlite";
import type { Figure } from "../bench.ts";
import { boardFigures } from "./board.ts";
import { SIZE } from "./data.ts";
import { listFigures } from "./list.ts";
import { pageFigures } from "./pages.ts";
import { type Program, startLargeProgram } from "./program.ts";

const LOADS = 3;
/** Other programs can slow down a try, so only the fastest counts. */
const TIMES = 5;

/** What screens request besides all contacts. Each request finds something in the example account. */
export const OPERATIONS = [
  "contacts.list({ query: 'élodie 47' })",
  "contacts.list({ query: '555 toronto' })",
  "contacts.list({ tagName: 'Tag 1', limit: 500 })",
  "contacts.search('garcia12')",
  "contacts.pick('garcia 12')",
  "contacts.count()",
  "contacts.findDuplicates({ email: 'ana.16@example.test', phone: '416 500 0017' })",
  "contacts.duplicateGroups()",
  "companies.list()",
  "companies.search('law')",
  "companies.pick('law')",
  "companies.pickerList()",
  "companies.industries()",
  "deals.list()",
  "deals.list({ perStage: 20 })",
  "deals.figures('2026-01-01T00:00:00.000Z')",
  "deals.stages.usage()",
  "deals.contactStatuses.list()",
  "tags.list()",
  "tags.usage()",
  "activity.list({ limit: 200 })",
  "savedViews.list()",
  "tasks.list()",
  "recentlyDeleted.list('contacts')",
];

export async function contactFigures(): Promise<Figure[]> {
  const program = await startLargeProgram();
  try {
    const loads = await loadAll(program);
    const asked = await measureRequests(program);
    return [
      ...loads,
      ...(await listFigures(program)),
      ...(await boardFigures(program)),
      ...(await pageFigures(program)),
      ...asked,
    ];
  } finally {
    await program.close();
  }
}

async function loadAll({ inPage, report, memory }: Program): Promise<Figure[]> {
  const load = () => timeInPage(inPage, "contacts.list()");
  const blocks: number[] = [];
  const freezes: number[] = [];
  for (let i = 0; i < LOADS; i++) {
    await report();
    freezes.push(await longestFreeze(inPage, "contacts.list()"));
    blocks.push((await report()).longestBlock);
  }
  const used = memory();

  const readAndCode = minimumTime(await inPage("api.contacts.list()"));
  const took: number[] = [];
  const least: number[] = [];
  for (let i = 0; i < TIMES; i++) {
    took.push(await load());
    least.push(readAndCode());
  }
  return [
    {
      name: `all ${SIZE.contacts} contacts in the page, against reading and coding them once`,
      value: Math.min(...took) / Math.min(...least),
      most: 1.5,
      unit: "×",
    },
    {
      name: "  the longest time in which the page draws nothing",
      value: Math.min(...freezes),
      most: 50,
      unit: "ms",
    },
    {
      name: "  the main process's longest block",
      value: Math.min(...blocks),
      most: 20,
      unit: "ms",
    },
    { name: "  memory of main process and service", value: used, most: 400, unit: "MB" },
  ];
}

/** Measures the minimum time for a list: reading the same rows from a single table, and converting them to JSON. */
function minimumTime(rows: object[]): () => number {
  const db = new DatabaseSync("");
  const columns = Object.keys(rows[0] ?? {});
  db.exec(`CREATE TABLE rows (${columns.join(", ")})`);
  const add = db.prepare(`INSERT INTO rows VALUES (${columns.map(() => "?").join(", ")})`);
  for (const row of rows) {
    const values = Object.values(row);
    add.run(...values.map((value) => (Object(value) === value ? JSON.stringify(value) : value)));
  }
  const read = db.prepare("SELECT * FROM rows");
  return () => {
    const start = performance.now();
    JSON.stringify(read.all());
    return performance.now() - start;
  };
}

export async function measureRequests(
  { inPage, report }: Program,
  operations = OPERATIONS,
): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const operation of operations) {
    const took: number[] = [];
    for (let i = 0; i < TIMES; i++) {
      await report();
      await timeInPage(inPage, operation);
      took.push(Math.max(...(await report()).requests));
    }
    figures.push({
      name: `service: ${operation}`,
      value: Math.min(...took),
      most: operation.includes("query:") ? 30 : 60,
      unit: "ms",
    });
  }
  return figures;
}

function timeInPage(inPage: Program["inPage"], operation: string): Promise<number> {
  return inPage(`(async () => {
    const start = performance.now();
    await api.${operation};
    return performance.now() - start;
  })()`);
}

/** The longest time between two frames while the page waits for the result. */
function longestFreeze(inPage: Program["inPage"], operation: string): Promise<number> {
  return inPage(`(async () => {
    let last = performance.now();
    let longest = 0;
    let isWaiting = true;
    const frame = () => {
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
      if (isWaiting) requestAnimationFrame(frame);
    };
    requestAnimationFrame(frame);
    await api.${operation};
    isWaiting = false;
    await new Promise(requestAnimationFrame);
    return longest;
  })()`);
}
