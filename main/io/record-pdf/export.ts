/** Saves records as one PDF, each on its own page. */
import type { UserReply } from "../../../domain/api/identity.ts";
import type { Shell } from "../../../shell/shell.ts";
import { workerApi } from "../../account/worker-api.ts";
import { today } from "../export-csv.ts";
import {
  PDF_MARGINS,
  pdfFooterTemplate,
  pdfHeaderTemplate,
  recordPdfDocument,
} from "./document.ts";
import { buildRecordPdfSection, type PrintOptions, type RecordPdfSection } from "./records.ts";

type User = UserReply["user"];

/** The account's currency. If the settings can't be read, the last known value is used. */
let currency = "USD";

export async function exportRecordPdf(
  shell: Shell,
  kind: string,
  id: string,
): Promise<string | null> {
  const { user, printing } = await readAccount();
  const { html, title } = await buildRecordPdfSection(kind, id, printing);
  const stem = title === null ? kind : `${kind}-${pdfFileSlug(title)}`;
  const document = await print(shell, recordPdfDocument(stem, [html]), user);
  return shell.saveAs(`halvery-${stem}-${today()}.pdf`, document, `Export ${kind} to PDF`);
}

const PLURALS: Record<string, string> = {
  contact: "contacts",
  company: "companies",
  deal: "deals",
};

export async function exportRecordsPdf(
  shell: Shell,
  kind: string,
  ids: string[],
): Promise<string | null> {
  if (ids.length === 0) return null;
  const { user, printing } = await readAccount();
  const sections = await buildSections(kind, ids, printing);
  const title = `${kind}-bulk-export`;
  const html = sections.map((section) => section.html);
  const document = await print(shell, recordPdfDocument(title, html), user);
  const kinds = PLURALS[kind] ?? "deals";
  const exported = ids.length === 1 ? `1 ${kind}` : `${ids.length} ${kinds}`;
  return shell.saveAs(`halvery-${kinds}-${today()}.pdf`, document, `Export ${exported} to PDF`);
}

const MAX_PARALLEL = 4;

async function buildSections(
  kind: string,
  ids: string[],
  printing: PrintOptions,
): Promise<RecordPdfSection[]> {
  const sections: RecordPdfSection[] = [];
  const remaining = ids.entries();
  const build = async () => {
    for (const [i, id] of remaining) sections[i] = await buildRecordPdfSection(kind, id, printing);
  };
  await Promise.all(Array.from({ length: MAX_PARALLEL }, build));
  return sections;
}

async function readAccount(): Promise<{ user: User; printing: PrintOptions }> {
  const [{ user }] = await Promise.all([workerApi<UserReply>("/me"), refreshPdfCurrency()]);
  return { user, printing: { currency, zone: user.timezone || "UTC" } };
}

async function refreshPdfCurrency(): Promise<void> {
  try {
    const reply = await workerApi<{ settings?: { default_currency?: string } } | null>(
      "/invoice-settings",
    );
    const code = (reply?.settings?.default_currency ?? "").trim().toUpperCase();
    currency = /^[A-Z]{3}$/.test(code) ? code : "USD";
  } catch {}
}

export function pdfFileSlug(title: string): string {
  const slug = title.toLowerCase().replace(/[^a-z0-9]+/g, "-");
  return slug.replace(/^-|-$/g, "").slice(0, 60) || "untitled";
}

async function print(shell: Shell, document: string, user: User): Promise<Uint8Array> {
  return shell.printToPdf(document, {
    paper: "letter",
    margins: PDF_MARGINS,
    headerHtml: pdfHeaderTemplate(user.display_name || "Halvery"),
    footerHtml: pdfFooterTemplate(new Date()),
  });
}
