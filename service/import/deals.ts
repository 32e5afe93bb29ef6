/**
 * Imported deals, one a row. Nothing names a deal but what it says, so a row that says the same as a stored deal is
 * taken for that deal, each stored deal once: the same file again adds nothing.
 */

import { DEAL_FIELDS } from "../../domain/fields/deals.ts";
import { emailsIn } from "../../domain/import/contacts.ts";
import { MOST_CENTS } from "../../domain/money.ts";
import { foldText } from "../../domain/text.ts";
import { isPointed, readAmount } from "../../domain/typed.ts";
import { ownCurrency } from "../billing/settings.ts";
import { createDeal } from "../deals/deals.ts";
import { firstOpenStage, pipelines, stagesOf } from "../deals/stages.ts";
import { noteFound } from "../ground/records/batches.ts";
import type { Tx } from "../ground/store/account.ts";
import { withoutEvents } from "../ground/store/acting.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { cellBook, dayFirstIn, fieldBook } from "./cells.ts";
import type { DealRow, DealsImport } from "./fields.ts";
import { companyBook, leftOut, tagBook } from "./parts.ts";
import { findCustomer } from "./person.ts";

export interface ImportedDeals {
  created: number;
  /** Rows whose deal is there already. */
  known: number;
  /** Rows without a name. */
  skipped: number;
  new_companies: number;
  contacts_not_found: number;
  bad_values: number;
  bad_dates: number;
  unknown_stages: string[];
  left_out: string[];
}

export function importDeals(loud: Tx, { rows, is_day_first }: DealsImport): ImportedDeals {
  const tx = withoutEvents(loud);
  const companies = companyBook(tx);
  const dayFirst = dayFirstIn(rows, is_day_first);
  const cells = cellBook(DEAL_FIELDS, dayFirst);
  const fields = fieldBook(tx, "deal", dayFirst);
  const currency = ownCurrency(tx);
  const stages = stageIds(tx);
  const otherwise = firstOpenStage(tx).id;
  const unknownStages = new Set<string>();
  const tagged = tagBook(tx, "deals");
  const made = new Set<string>();
  const taken = new Set<string>();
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
    const own = cells.valuesOf(row);
    if (row.close_date && !own.close_date) counts.bad_dates++;
    // Some write the person's name beside it.
    const [email] = emailsIn(row.contact_email ?? null);
    const contact = findCustomer(tx, email, row.contact);
    if ((row.contact_email || row.contact) && !contact) counts.contacts_not_found++;
    if (contact) found.contacts.add(contact);
    const stage = stages.get(foldText(row.stage));
    if (row.stage && !stage) unknownStages.add(row.stage);

    const says = {
      title: row.title,
      value_cents: value ?? 0,
      contact_id: contact ?? null,
      company_id: row.company ? companies.idOf(row.company) : null,
      close_date: own.close_date,
    };
    const known = sameDeal(tx, says, taken);
    const id =
      known ??
      createDeal(tx, {
        ...own,
        ...says,
        stage_id: stage ?? otherwise,
        custom_fields: fields.fitting(row.custom_fields),
      }).id;
    (known ? found.deals : made).add(id);
    taken.add(id);
    tagged.add(id, row.tags);
  }
  tagged.apply(made);
  for (const [table, ids] of Object.entries(found)) noteFound(tx, table, ids);
  const gone = leftOut("These custom fields no longer exist", fields.gone);
  const pointed = rows.find(({ value }) => value && isPointed(value, currency))?.value;
  return {
    ...counts,
    created: made.size,
    known: found.deals.size,
    new_companies: companies.made.size,
    unknown_stages: [...unknownStages],
    left_out: [
      ...(pointed ? [`Values such as "${pointed}" are taken for thousands.`] : []),
      ...gone,
      ...cells.misfits({ but: DEAL_FIELDS.close_date.title }),
      ...fields.misfits(),
    ],
  };
}

/** In cents: 0 when there is none, null when it can't be read. */
function centsOf({ value, value_cents }: DealRow, currency: string): number | null {
  const cents = value_cents ? Number(value_cents) : value ? readAmount(value, { currency }) : 0;
  return cents !== null && Number.isInteger(cents) && cents >= 0 && cents <= MOST_CENTS
    ? cents
    : null;
}

/** What other programs and languages call the stages in which deals end. */
const ENDS = {
  won: "won, closed won, gagne, gagnee, affaire gagnee, signe, signee, gewonnen, ganado, ganada, vinto, vinta, ganho",
  lost: "lost, closed lost, perdu, perdue, affaire perdue, verloren, perdido, perdida, perso, persa",
};

/** By folded name. Where two pipelines have a stage of the same name, the first pipeline's counts. */
function stageIds(db: Db): Map<string, string> {
  const stages = pipelines(db).flatMap((pipeline) => stagesOf(db, pipeline.id));
  const ends = [
    [ENDS.won, stages.find(({ is_won }) => is_won)],
    [ENDS.lost, stages.find(({ is_lost }) => is_lost)],
  ] as const;
  return new Map([
    // What has ended elsewhere isn't open again here, whatever the user's own stages are called.
    ...ends.flatMap(([names, stage]): [string, string][] =>
      stage ? names.split(", ").map((name) => [name, stage.id]) : [],
    ),
    ...stages.reverse().map((stage): [string, string] => [foldText(stage.name), stage.id]),
  ]);
}

interface Said {
  title: string;
  value_cents: number;
  contact_id: string | null;
  company_id: string | null;
  close_date: string | null;
}

function sameDeal(db: Db, deal: Said, taken: Set<string>): string | undefined {
  const same = db.all<{ id: string }>(
    `SELECT id FROM deals WHERE title = ? AND value_cents = ? AND contact_id IS ? AND company_id IS ?
       AND close_date IS ? AND deleted_at IS NULL ORDER BY created_at, id`,
    deal.title,
    deal.value_cents,
    deal.contact_id,
    deal.company_id,
    deal.close_date,
  );
  return same.find(({ id }) => !taken.has(id))?.id;
}
