/** Schemas for requests about contacts. */
import { z } from "zod";
import { BULK_FIELDS, CONSENT_CHANNELS } from "../../domain/api/contacts.ts";
import { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import { idList, line, text } from "../core/http/read.ts";
import { requestSchemas } from "../core/records/request-schemas.ts";

const id = text(100);

export const { created: newContact, patch: contactPatch } = requestSchemas(CONTACT_FIELDS);

const many = { ids: idList, batch_id: z.uuid().optional() };
export const bulkUpdate = z.union([
  z.object({ ...many, set: z.partialRecord(z.enum(BULK_FIELDS), line()) }),
  z.object({ ...many, custom_field: z.object({ key: text(200), value: text().nullable() }) }),
]);

/** Contacts that one request can merge into the one that is kept. */
export const MAX_MERGED = 50;

export const merge = z.object({
  keep_id: id,
  merge_ids: z.array(id).min(1).max(MAX_MERGED, `holds more than ${MAX_MERGED} contacts`),
});

export const consent = z.object({
  channel: z.enum(CONSENT_CHANNELS),
  wording: line(500),
  given_at: z.union([z.iso.date(), z.iso.datetime({ offset: true })], "is not a date"),
});
