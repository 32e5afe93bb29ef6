/** Measures all pages and lists again in an account with records of several years. */
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Figure } from "../bench.ts";
import { measureRequests, OPERATIONS } from "./contacts.ts";
import { othersFigures } from "./others.ts";
import { pageFigures } from "./pages.ts";
import { prepareAccount, startLargeProgram } from "./program.ts";
import { addYears } from "./years-data.ts";

/** The smaller account has only a few of these records. */
const MORE_OPERATIONS = [
  "tasks.list({ open: true })",
  "tasks.counts()",
  "sms.threads()",
  "sms.unreadCount()",
  "email.threads()",
  "email.threads({ search: 'walnut' })",
  "email.unreadCount()",
  "voice.callsPage()",
  "voice.callsPage({ search: 'garcia' })",
  "voicemail.list()",
  "invoices.list()",
  "invoices.list({ q: 'garcia' })",
  "quotes.list({ q: 'garcia' })",
  "campaigns.list()",
  "timeEntries.list()",
  "dashboard.figures()",
  "db.stats()",
];
/** The page never requests all tasks at once, only those of a period. */
const ALL_TASKS = "tasks.list()";

export async function yearsFigures(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "halvery-bench-"));
  try {
    await prepareAccount(folder, addYears);
    return [...(await programFigures(folder)), ...(await othersFigures(folder))];
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  }
}

async function programFigures(folder: string): Promise<Figure[]> {
  const program = await startLargeProgram((copy) => cpSync(folder, copy, { recursive: true }));
  try {
    await program.openHome();
    const asked = [
      ...OPERATIONS.filter((operation) => operation !== ALL_TASKS),
      ...MORE_OPERATIONS,
    ];
    const figures = [...(await pageFigures(program)), ...(await measureRequests(program, asked))];
    return figures.map((figure) => ({ ...figure, name: `after years: ${figure.name}` }));
  } finally {
    await program.close();
  }
}
