/**
 * Imported contacts: each row finds the person it is about, or makes one. A file that comes a second time finds all of
 * its people again, so that an import that stopped half-way can simply be repeated.
 */
import type { ContactFields } from "../../domain/api/contacts.ts";
import type { Renamed } from "../../domain/api/import.ts";
import { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import type { ImportContactRow } from "../../domain/import/contacts.ts";
import { optedOutOf } from "../../domain/import/opted-out.ts";
import {
  groupByAddress,
  groupByPerson,
  type Person,
  type PersonRow,
} from "../../domain/import/people.ts";
import { formatPhone } from "../../domain/phone.ts";
import { foldText } from "../../domain/text.ts";
import {
  contactAddresses,
  contactById,
  contactSearch,
  createContact,
} from "../contacts/contacts.ts";
import { suppress } from "../email/suppressions.ts";
import { noteFound } from "../ground/records/batches.ts";
import { accountCountry, typedPhone } from "../ground/settings/country.ts";
import type { Tx } from "../ground/store/account.ts";
import { withoutEvents } from "../ground/store/acting.ts";
import { unsubscribe } from "../sending/unwanted.ts";
import { optOut } from "../texts/opt-outs.ts";
import { cellBook, dayFirstIn, fieldBook } from "./cells.ts";
import { isStandIn, merge } from "./merging.ts";
import { addressBook, companyBook, filled, statusBook, tagBook, tellImported } from "./parts.ts";
import { findPerson, hasName, isShared } from "./person.ts";

export interface ContactImport {
  rows: ImportContactRow[];
  /** Folded names of companies in earlier requests, which are not to be counted as new once more. */
  seen_companies?: string[];
  /** For everyone in the file. */
  tags?: string[];
  /** The id or name of a status for everyone whose row names none. */
  status?: string;
  day_first?: string[];
}

export interface ImportedContacts {
  created: number;
  updated: number;
  /** Rows about a person whom an earlier row of the file was about. */
  repeated: number;
  skipped: number;
  bad_emails: number;
  named_by_phone: number;
  new_companies: number;
  gone_fields: string[];
  /** Who gets another name. */
  renamed: Renamed[];
  /** What of the rows could not be stored. */
  left_out: string[];
}

export function importContacts(
  loud: Tx,
  { rows, seen_companies = [], tags = [], status, day_first }: ContactImport,
): ImportedContacts {
  const tx = withoutEvents(loud);
  const companies = companyBook(tx);
  const dayFirst = dayFirstIn(rows).union(new Set(day_first));
  const cells = cellBook(CONTACT_FIELDS, dayFirst);
  const fields = fieldBook(tx, "contact", dayFirst);
  const statuses = statusBook(tx);
  const tagged = tagBook(tx, "contacts");
  const addresses = addressBook(tx, contactAddresses, contactSearch);
  const touched = new Set<string>();
  const made = new Set<string>();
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

  function importPerson(said: PersonRow[], isFamily: boolean): void {
    const persons = said.map(({ person }) => person);
    let id = findPerson(tx, persons, isFamily);
    for (const { row, person } of said) {
      if (row.email && !person.email) counts.bad_emails++;
      if (person.isNameless) counts.named_by_phone++;
      counts[!id ? "created" : touched.has(id) ? "repeated" : "updated"]++;

      const given = {
        ...cells.valuesOf(row),
        email: person.email,
        company_id: row.company ? companies.idOf(row.company) : null,
        status_id: statuses.idOf(row.status ?? status),
        custom_fields: fields.fitting(row.custom_fields),
      };
      if (id) {
        // A row without a name may be about any of those who share the address.
        const isAnybody = !hasName(person) && (isFamily || isShared(tx, person.email));
        const isVague = isStandIn(person.email, given.first_name) && !given.last_name;
        const change = merge(tx, id, given, {
          onlyFills: person.isNameless || isAnybody,
          phones: isAnybody ? "noted" : isVague || touched.has(id) ? "added" : "replaced",
        });
        if (foldText(change.from) !== foldText(change.to)) renamed.set(id, change);
      } else {
        id = create(tx, person, given);
        made.add(id);
      }
      touched.add(id);
      tagged.add(id, [...row.tags, ...tags]);
      if (row.address) addresses.add(id, row.address);
      for (const channel of optedOutOf(row.opted_out ?? "")) optedOut[channel].add(id);
    }
  }
  for (const family of groupByAddress(people)) {
    for (const said of family) importPerson(said, family.length > 1);
  }
  tagged.apply(made);
  addresses.apply();
  stopMessages(tx, optedOut);
  noteFound(tx, "contacts", touched.difference(made));
  tellImported(loud, touched);
  return {
    ...counts,
    new_companies: companies.made.difference(new Set(seen_companies)).size,
    gone_fields: [...fields.gone],
    renamed: [...renamed.values()],
    left_out: [...cells.misfits(), ...fields.misfits(), ...statuses.unknown()],
  };
}

/** Who has no name is called by the first part of their address, else by their number. */
function create(tx: Tx, { email, name }: Person, given: ContactFields): string {
  const phone = given.phone ?? given.phone_secondary ?? "";
  const standIn = email?.replace(/@.*/, "") ?? formatPhone(typedPhone(tx, phone) || phone);
  const first_name = name ? given.first_name : standIn;
  return createContact(tx, { ...filled(given), first_name }).id;
}

/**
 * An import may stop messages to a person, never allow them again. The lists keep their address and numbers for when the
 * contact is deleted, and added anew.
 */
function stopMessages(tx: Tx, { sms, email }: Record<"sms" | "email", Set<string>>): void {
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
