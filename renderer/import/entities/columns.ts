/** The columns of company and deal files: what they can go into, the first guess, and the rows to send. */
import type { ImportCompanyRow, ImportDealRow } from "../../../domain/api/import.ts";
import { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import { DEAL_FIELDS } from "../../../domain/fields/deals.ts";
import {
  type FileField,
  type FileKey,
  type FileTable,
  fileKeys,
} from "../../../domain/fields/table.ts";
import { splitTagCell } from "../../../domain/import/contacts.ts";
import { type ForeignKey, foreignKeyOf } from "../../../domain/import/foreign-headers.ts";
import { plainHeader } from "../../../domain/import/targets.ts";
import { foldText } from "../../../domain/text.ts";

export type Entity = "companies" | "deals";
export type ImportRow = ImportCompanyRow & ImportDealRow;

export interface ImportColumn {
  /** Empty for a column that isn't imported; `cf.` and the field's key for a custom field. */
  key: string;
  label: string;
  /** Headers that mean it. A middle dot stands for a space, an underscore, a hyphen or nothing. */
  headers?: string;
}

const TAGS: ImportColumn = {
  key: "tags",
  label: "Tags (comma-separated)",
  headers: "tag, tags, label, labels",
};

export const ENTITY_IMPORT_COLUMNS: Record<Entity, ImportColumn[]> = {
  companies: columnsOf(COMPANY_FIELDS, "country", [
    {
      key: "street",
      label: "Street address",
      headers: "street, address, street·address, address·1, address·line·1",
    },
    { key: "address_city", label: "Address city", headers: "address·city" },
    {
      key: "province",
      label: "Address province / state",
      headers: "province, address·province, address·state",
    },
    {
      key: "postal_code",
      label: "Postal / ZIP code",
      headers: "postal·code, post·code, zip, zip·code",
    },
    { key: "address_country", label: "Address country", headers: "address·country" },
    TAGS,
  ]),
  deals: columnsOf(DEAL_FIELDS, "title", [
    { key: "value", label: "Value", headers: "value, amount, deal·value, price, revenue" },
    { key: "value_cents", label: "Value in cents", headers: "value·cents" },
    { key: "stage", label: "Stage", headers: "stage, status, pipeline·stage, deal·stage" },
    {
      key: "contact_email",
      label: "Contact email",
      headers: "email, e-mail, contact·email, contact·e-mail, associated·contact",
    },
    {
      key: "contact",
      label: "Contact name",
      headers: "contact, contact·name, contact·person, person",
    },
    {
      key: "company",
      label: "Company",
      headers: "company, company·name, organization, account, account·name, associated·company",
    },
    TAGS,
  ]),
};

/** A record's own fields, and behind one of them what a file says besides. */
function columnsOf<T extends FileTable>(
  table: T,
  before: FileKey<T>,
  others: ImportColumn[],
): ImportColumn[] {
  return fileKeys(table).flatMap((key) => {
    const { title, headers } = table[key] as FileField;
    const own = { key, label: title, headers: headers ?? undefined };
    return key === before ? [own, ...others] : [own];
  });
}

const FOREIGN: Record<Entity, Partial<Record<ForeignKey, string>>> = {
  companies: {
    name: "name",
    company: "name",
    industry: "industry",
    website: "website",
    city: "city",
    addr_street: "street",
    addr_province: "state",
    addr_postal: "postal_code",
    addr_country: "country",
    notes: "notes",
    tag: "tags",
  },
  deals: {
    name: "title",
    title: "title",
    position: "title",
    stage: "stage",
    status: "stage",
    value: "value",
    email: "contact_email",
    company: "company",
    close_date: "close_date",
    notes: "notes",
    tag: "tags",
  },
};

/** What some programs put before each header, as in "Deal - Title". */
const RECORD = /^(?:deal|organization) - /i;

/** How exports of this program head a custom field, by its key. */
const EXPORTED = /^cf:(.+)$/;
const CUSTOM = "cf.";

/** The key for each header; every key is taken once, by the first header that means it. */
export function guessEntityColumns(entity: Entity, headers: readonly string[]): string[] {
  const free = ENTITY_IMPORT_COLUMNS[entity].map(({ key, headers: forms = "" }) => ({
    key,
    form: new RegExp(`^(?:${forms.replaceAll(", ", "|").replaceAll("·", "[ _-]?")})$`, "i"),
  }));
  const bare = (text: string) => text.trim().replace(RECORD, "");
  const guess = (text: string) => {
    const [, own] = EXPORTED.exec(text.trim()) ?? [];
    if (own) return CUSTOM + own;
    const header = bare(text);
    const foreign = foreignOf(header);
    const other = foreign && FOREIGN[entity][foreign];
    const found = free.findIndex(({ key, form }) => form.test(header) || key === other);
    return found < 0 ? "" : (free.splice(found, 1)[0]?.key ?? "");
  };
  const keys = headers.map(() => "");
  // "Homepage" is the website where no other column is called so, and "Client" names a deal only where nothing else does.
  const turnOf = (text: string) => {
    if (free.some(({ form }) => form.test(bare(text)))) return 0;
    return foreignOf(text) === "name" ? 2 : 1;
  };
  const turns = headers.map((text, at) => ({ at, text, turn: turnOf(text) }));
  for (const { at, text } of turns.sort((a, b) => a.turn - b.turn)) keys[at] = guess(text);
  return keys;
}

const foreignOf = (header: string) => foreignKeyOf(foldText(plainHeader(header)));

export const customColumn = (field: { field_key: string; label: string }): ImportColumn => ({
  key: CUSTOM + field.field_key,
  label: `${field.label} (custom)`,
});

const ROWS_A_PIECE = 200;

/** The same as JSON, in pieces of work between which the page can draw. */
export function* encodeEntityImportRows(
  rows: readonly string[][],
  mapping: readonly string[],
): Generator<void, Uint8Array> {
  const pieces: string[] = [];
  for (let at = 0; at < rows.length; at += ROWS_A_PIECE) {
    const piece = buildEntityImportRows(rows.slice(at, at + ROWS_A_PIECE), mapping);
    pieces.push(JSON.stringify(piece).slice(1, -1));
    yield;
  }
  return new TextEncoder().encode(`[${pieces.join()}]`);
}

/** Only cells with text; `mapping` holds the key for each column. */
export function buildEntityImportRows(
  rows: readonly string[][],
  mapping: readonly string[],
): ImportRow[] {
  return rows.map((cells) => {
    const filled = mapping.flatMap((key, i): [string, string][] => {
      const text = cells[i]?.trim();
      return key && text ? [[key, text]] : [];
    });
    const custom = filled.filter(([key]) => key.startsWith(CUSTOM));
    const row = Object.fromEntries(
      filled
        .filter(([key]) => !key.startsWith(CUSTOM))
        .map(([key, text]) => [key, key === "tags" ? splitTagCell(text) : text]),
    ) as ImportRow;
    if (custom.length === 0) return row;
    const custom_fields = Object.fromEntries(
      custom.map(([key, text]) => [key.slice(CUSTOM.length), text]),
    );
    return { ...row, custom_fields };
  });
}
