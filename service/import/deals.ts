/**
 * A row with the same values as a stored deal counts as that deal, because deals have no key. Each stored deal matches
 * one row only. So the same file adds nothing the second time.
 */

import { DEAL_FIELDS } from "../../domain/fields/deals.ts";
import { emailsIn } from "../../domain/import/contacts.ts";
import { MAX_CENTS } from "../../domain/money.ts";
import { foldText } from "../../domain/text.ts";
import { hasAmbiguousPoint } from "../../domain/typed.ts";
import { accountCurrency } from "../billing/settings.ts";
import { noteFound } from "../core/records/undo.ts";
import type { Tx } from "../core/store/account.ts";
import { withoutEvents } from "../core/store/acting.ts";
import type { Db } from "../core/store/sqlite.ts";
import { createDeal } from "../deals/deals.ts";
import { firstOpenStage, pipelines, stagesOf } from "../deals/stages.ts";
import { readDealValue } from "../deals/typed-value.ts";
import { cellReader, customFieldReader, dayFirstColumns } from "./cells.ts";
import type { DealRow, DealsImport } from "./fields.ts";
import { findCustomer } from "./person.ts";
import { appendNotes, companyFinder, findCompany, leftOutWarning, tagWriter } from "./shared.ts";

export interface ImportedDeals {
  created: number;
  /** Rows whose deal exists already. */
  known: number;
  /** Rows without a title. */
  skipped: number;
  new_companies: number;
  contacts_not_found: number;
  bad_values: number;
  bad_dates: number;
  unknown_stages: string[];
  left_out: string[];
}

export function importDeals(txWithEvents: Tx, { rows, is_day_first }: DealsImport): ImportedDeals {
  const tx = withoutEvents(txWithEvents);
  const companies = companyFinder(tx);
  const dayFirst = dayFirstColumns(rows, is_day_first);
  const cells = cellReader(DEAL_FIELDS, dayFirst);
  const fields = customFieldReader(tx, "deal", dayFirst);
  const currency = accountCurrency(tx);
  const stages = stageIds(tx);
  const defaultStage = firstOpenStage(tx).id;
  const unknownStages = new Set<string>();
  const tagWrites = tagWriter(tx, "deals");
  const createdIds = new Set<string>();
  const findSameDeal = sameDealFinder(tx);
  const findContact = customerFinder(tx);
  const found = { deals: new Set<string>(), contacts: new Set<string>() };
  const counts = {
    skipped: 0,
    contacts_not_found: 0,
    bad_values: 0,
    bad_dates: 0,
  };

  for (const row of rows) {
    if (!row.title) {
      counts.skipped++;
      continue;
    }
    const value = centsOf(row, currency);
    if (value === null) counts.bad_values++;
    const values = cells.valuesOf(row);
    if (row.close_date && !values.close_date) counts.bad_dates++;
    // Some files have "Ada Reyes (ada@example.com)" there.
    const [email] = emailsIn(row.contact_email ?? null);
    // Deals without another title are called like their customer.
    const customer = row.contact ?? (email ? null : row.title);
    const contact = findContact(email, customer);
    // The customer of a deal may be a company.
    const mayBeCompany = customer && !contact && !row.company;
    const customerCompany = mayBeCompany ? findCompany(tx, customer) : undefined;
    const isUnknown = !contact && !customerCompany;
    if ((row.contact_email || row.contact) && isUnknown) counts.contacts_not_found++;
    if (contact) found.contacts.add(contact);
    const stage = stages.get(foldText(row.stage));
    if (row.stage && !stage) unknownStages.add(row.stage);

    const details = {
      title: row.title,
      value_cents: value ?? 0,
      contact_id: contact ?? null,
      company_id: row.company ? companies.idOf(row.company) : (customerCompany ?? null),
      close_date: values.close_date,
    };
    const existing = findSameDeal(details);
    const id =
      existing ??
      createDeal(tx, {
        ...values,
        ...(value === null &&
          appendNotes(values, { notes: `Value: ${row.value_cents ?? row.value}` })),
        ...details,
        stage_id: stage ?? defaultStage,
        custom_fields: fields.validValues(row.custom_fields),
      }).id;
    (existing ? found.deals : createdIds).add(id);
    tagWrites.add(id, row.tags);
  }
  tagWrites.apply(createdIds);
  for (const [table, ids] of Object.entries(found)) noteFound(tx, table, ids);
  const unknownFields = leftOutWarning("These custom fields no longer exist", fields.unknownKeys);
  const ambiguous = rows.find(({ value }) => value && hasAmbiguousPoint(value, currency))?.value;
  return {
    ...counts,
    created: createdIds.size,
    known: found.deals.size,
    new_companies: companies.createdNames.size,
    unknown_stages: [...unknownStages],
    left_out: [
      ...(ambiguous ? [`Values such as "${ambiguous}" are taken for thousands.`] : []),
      ...unknownFields,
      ...cells.warnings({ except: DEAL_FIELDS.close_date.title }),
      ...fields.warnings(),
    ],
  };
}

/** Returns 0 for an empty cell, and null if the value can't be read. */
function centsOf({ value, value_cents }: DealRow, currency: string): number | null {
  if (!value_cents) return value ? readDealValue(value, { currency }) : 0;
  const cents = Number(value_cents);
  return Number.isInteger(cents) && cents >= 0 && cents <= MAX_CENTS ? cents : null;
}

/** Names of the final stages in other programs and languages. */
const FINAL_STAGES = {
  won: "won, closed won, gagne, gagnee, affaire gagnee, signe, signee, gewonnen, ganado, ganada, vinto, vinta, ganho",
  lost: "lost, closed lost, perdu, perdue, affaire perdue, verloren, perdido, perdida, perso, persa",
};

/**
 * Returns the stages' ids by folded name. If two pipelines have a stage of the same name, the first pipeline counts.
 */
function stageIds(db: Db): Map<string, string> {
  const stages = pipelines(db).flatMap((pipeline) => stagesOf(db, pipeline.id));
  const finalStages = [
    [FINAL_STAGES.won, stages.find(({ is_won }) => is_won)],
    [FINAL_STAGES.lost, stages.find(({ is_lost }) => is_lost)],
  ] as const;
  return new Map([
    // Won and lost deals stay so, even if the user calls these stages by other names.
    ...finalStages.flatMap(([names, stage]): [string, string][] =>
      stage ? names.split(", ").map((name) => [name, stage.id]) : [],
    ),
    ...stages.reverse().map((stage): [string, string] => [foldText(stage.name), stage.id]),
  ]);
}

interface DealDetails {
  title: string;
  value_cents: number;
  contact_id: string | null;
  company_id: string | null;
  close_date: string | null;
}

/** Returns another stored deal with these details at each call. Reads them once, because many rows may be the same. */
function sameDealFinder(db: Db): (deal: DealDetails) => string | undefined {
  const remaining = new Map<string, string[]>();
  return (deal) => {
    const { title, value_cents, contact_id, company_id, close_date } = deal;
    const details = [title, value_cents, contact_id, company_id, close_date];
    const key = JSON.stringify(details);
    const ids =
      remaining.get(key) ??
      db
        .all<{ id: string }>(
          `SELECT id FROM deals WHERE title = ? AND value_cents = ? AND contact_id IS ? AND company_id IS ?
             AND close_date IS ? AND deleted_at IS NULL ORDER BY created_at DESC, id DESC`,
          ...details,
        )
        .map(({ id }) => id);
    remaining.set(key, ids);
    return ids.pop();
  };
}

/** Finds the contact of each customer once, because thousands of contacts may have the same name. */
function customerFinder(db: Db) {
  const found = new Map<string, string | undefined>();
  return (email: string | undefined, name: string | null) => {
    const key = JSON.stringify([email, name]);
    if (!found.has(key)) found.set(key, findCustomer(db, email, name));
    return found.get(key);
  };
}
