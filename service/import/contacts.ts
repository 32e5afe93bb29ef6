/**
 * Each row updates a contact or creates one. The same file finds the same people again, so an import that stopped
 * half-way can simply be repeated.
 */
import type { ContactFields } from "../../domain/api/contacts.ts";
import type { Renamed } from "../../domain/api/import.ts";
import { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import type { ImportContactRow } from "../../domain/import/contacts.ts";
import { isSharedMailbox } from "../../domain/import/mailboxes.ts";
import { optedOutChannels } from "../../domain/import/opted-out.ts";
import {
  groupByAddress,
  groupByPerson,
  namesOf,
  type Person,
  type PersonRow,
} from "../../domain/import/people.ts";
import { formatPhone } from "../../domain/phone.ts";
import { optedOut as isOptedOut } from "../../domain/rows/sql.ts";
import { foldText } from "../../domain/text.ts";
import { companyAddresses, companySearch } from "../companies/companies.ts";
import {
  contactAddresses,
  contactById,
  contactSearch,
  createContact,
  updateContact,
} from "../contacts/contacts.ts";
import { noteFound } from "../core/records/undo.ts";
import { accountCountry, typedPhone } from "../core/settings/country.ts";
import type { Tx } from "../core/store/account.ts";
import { withoutEvents } from "../core/store/acting.ts";
import { suppress } from "../email/suppressions.ts";
import { unsubscribe } from "../sending/do-not-contact.ts";
import { optOut } from "../texts/opt-outs.ts";
import { addressWriter } from "./addresses.ts";
import { cellReader, customFieldReader, dayFirstColumns } from "./cells.ts";
import { companyName, isPlaceholderName, mergeRow } from "./merging.ts";
import { type Family, findPerson, hasName, isEmailShared } from "./person.ts";
import {
  companyFinder,
  noteWriter,
  publishImported,
  statusFinder,
  tagWriter,
  withoutEmpty,
} from "./shared.ts";
import { findByNumber, streetFinder } from "./stored-people.ts";

export interface ContactImport {
  rows: ImportContactRow[];
  /** Folded names of new companies in earlier requests, which aren't counted again. */
  seen_companies?: string[];
  /** For all people in the file. */
  tags?: string[];
  /** The id or name of a status for people whose row has none. */
  status?: string;
  day_first?: string[];
  /** Folded names of companies that get the address in their rows, unless they have one. */
  companies_with_address?: string[];
}

export interface ImportedContacts {
  created: number;
  updated: number;
  /** Rows about the same person as an earlier row. */
  repeated: number;
  skipped: number;
  bad_emails: number;
  named_by_phone: number;
  new_companies: number;
  gone_fields: string[];
  /** Contacts whose name changes. */
  renamed: Renamed[];
  /** Sentences that say what couldn't be stored. */
  left_out: string[];
}

export function importContacts(txWithEvents: Tx, imported: ContactImport): ImportedContacts {
  const { rows, seen_companies = [], tags = [], status, day_first } = imported;
  const tx = withoutEvents(txWithEvents);
  const companies = companyFinder(tx);
  const dayFirst = dayFirstColumns(rows).union(new Set(day_first));
  const cells = cellReader(CONTACT_FIELDS, dayFirst);
  const fields = customFieldReader(tx, "contact", dayFirst);
  const statuses = statusFinder(tx);
  const tagWrites = tagWriter(tx, "contacts");
  const addresses = addressWriter(tx, contactAddresses, contactSearch);
  const offices = addressWriter(tx, companyAddresses, companySearch);
  const withOffice = new Set(imported.companies_with_address);
  const locatedIds = new Set<string>();
  const importedIds = new Set<string>();
  const createdIds = new Set<string>();
  const notes = noteWriter(tx, "contacts", updateContact);
  const optedOut = { sms: new Set<string>(), email: new Set<string>() };
  const renamed = new Map<string, Renamed>();
  const people = groupByPerson(rows, accountCountry(tx));
  const counts = {
    created: 0,
    updated: 0,
    repeated: 0,
    skipped: rows.length - people.flat().length,
    bad_emails: 0,
    named_by_phone: 0,
  };

  const findByStreet = streetFinder(tx);
  function importPerson(personRows: PersonRow[], family: Family): void {
    const persons = personRows.map(({ person }) => person);
    const rows = personRows.map(({ row }) => row);
    let id = findPerson(tx, persons, family, findByStreet);
    const shouldNoteReplaced = fields.shouldNoteReplaced(id, rows);
    for (const { row, person } of personRows) {
      if (row.email && !person.email) counts.bad_emails++;
      if (person.isNameless && !row.company) counts.named_by_phone++;
      counts[!id ? "created" : importedIds.has(id) ? "repeated" : "updated"]++;

      const values = {
        ...cells.valuesOf(row),
        email: person.email,
        company_id: row.company ? companies.idOf(row.company) : null,
        status_id: statuses.idOf(row.status ?? status),
        custom_fields: fields.validValues(row.custom_fields),
      };
      if (id) {
        // Several people have this address, and a row without a name may be about any of them.
        const isAmbiguous =
          !hasName(person) && (family.isSeveral || isEmailShared(tx, person.email));
        const isVague = isPlaceholderName(person.email, values.first_name) && !values.last_name;
        const merged = mergeRow(tx, id, values, {
          onlyFills: person.isNameless || isAmbiguous,
          phones: isAmbiguous ? "noted" : isVague || importedIds.has(id) ? "added" : "replaced",
        });
        const { from, to } = merged.renamed;
        if (foldText(from) !== foldText(to)) renamed.set(id, { from, to });
        notes.add(id, merged.notes);
      } else {
        // Whoever has refused newsletters may come back with another address.
        const namesake = hasName(person) && findByNumber(tx, person);
        id = createImported(tx, person, values);
        if (namesake && refusesEmails(tx, namesake)) optedOut.email.add(id);
        createdIds.add(id);
      }
      importedIds.add(id);
      tagWrites.add(id, [...row.tags, ...tags]);
      if (row.address && addresses.add(id, row.address) === "full")
        notes.add(id, [Object.values(row.address).filter(Boolean).join(", ")]);
      if (values.company_id && row.address && withOffice.has(foldText(row.company))) {
        offices.add(values.company_id, row.address, { onlyFirst: true });
        locatedIds.add(values.company_id);
      }
      for (const channel of optedOutChannels(row.opted_out ?? "")) optedOut[channel].add(id);
    }
    if (id && shouldNoteReplaced) notes.add(id, fields.replacedRows(id, rows));
  }
  for (const members of groupByAddress(people)) {
    const names = namesOf(members.flat().map(({ person }) => person.nameParts));
    for (const rows of members) importPerson(rows, { isSeveral: members.length > 1, names });
  }
  notes.apply();
  tagWrites.apply(createdIds);
  addresses.apply();
  offices.apply();
  storeOptOuts(tx, optedOut);
  noteFound(tx, "contacts", importedIds.difference(createdIds));
  noteFound(tx, "companies", locatedIds);
  publishImported(txWithEvents, importedIds);
  return {
    ...counts,
    new_companies: companies.createdNames.difference(new Set(seen_companies)).size,
    gone_fields: [...fields.unknownKeys],
    renamed: [...renamed.values()],
    left_out: [...cells.warnings(), ...fields.warnings(), ...statuses.warnings()],
  };
}

/**
 * Without a name, the contact is called by the first part of the email address, or by the number. An address such as
 * info@ belongs to the whole company, so the contact gets the company's name. So does a contact with only a number.
 */
function createImported(tx: Tx, { email, name }: Person, values: ContactFields): string {
  const phone = values.phone ?? values.phone_secondary ?? "";
  const placeholder = email?.replace(/@.*/, "") ?? formatPhone(typedPhone(tx, phone) || phone);
  const isNamed = name && (values.last_name || !isPlaceholderName(email, values.first_name));
  const isForCompany = !isNamed && (!email || isSharedMailbox(email));
  const company = isForCompany ? companyName(tx, values) : undefined;
  const first_name = company ?? (name ? values.first_name : placeholder);
  return createContact(tx, { ...withoutEmpty(values), first_name }).id;
}

const refusesEmails = (tx: Tx, id: string): boolean =>
  tx.get(`SELECT 1 FROM contacts c WHERE id = ? AND ${isOptedOut("c", "email")}`, id) !== undefined;

/**
 * An import can add opt-outs, but never remove them. The lists also store address and numbers, so that the opt-out
 * still counts if the contact is deleted and added again.
 */
function storeOptOuts(tx: Tx, { sms, email }: Record<"sms" | "email", Set<string>>): void {
  for (const id of email) {
    unsubscribe(tx, id, "email");
    const address = contactById(tx, id).email;
    if (address) suppress(tx, address, "imported");
  }
  const numbers = [...sms].flatMap((id) => {
    unsubscribe(tx, id, "sms");
    const { phone, phone_secondary } = contactById(tx, id);
    return [phone, phone_secondary].flatMap((typed) => typedPhone(tx, typed ?? "") || typed || []);
  });
  if (numbers.length > 0) optOut(tx, numbers, "imported");
}
