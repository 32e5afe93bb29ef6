/** What requests about contacts may hold. */
import { z } from "zod";
import { BULK_FIELDS, CONSENT_CHANNELS } from "../../domain/api/contacts.ts";
import { idList, line, prose, text } from "../http/read.ts";
import { fieldValues } from "../tags/custom-fields.ts";

const id = text(100);

export const contactFields = z.object({
  first_name: line(),
  last_name: line(),
  email: line(320),
  phone: line(100),
  phone_secondary: line(100),
  primary_phone: z.enum(["phone", "phone_secondary"]).nullish(),
  preferred_twilio_number_id: line(100),
  company_id: line(100),
  position: line(),
  city: line(),
  source: line(),
  notes: prose(200_000),
  avatar_color: line(20),
  ilvy_briefing: prose(),
  status_id: line(100),
  custom_fields: fieldValues.optional(),
});

export const bulkUpdate = z.union([
  z.object({ ids: idList, set: z.partialRecord(z.enum(BULK_FIELDS), line()) }),
  z.object({ ids: idList, custom_field: z.object({ key: text(200), value: text().nullable() }) }),
]);

/** What one merge takes, besides the contact that stays. */
export const MOST_MERGED = 50;

export const merge = z.object({
  keep_id: id,
  merge_ids: z.array(id).min(1).max(MOST_MERGED, `holds more than ${MOST_MERGED} contacts`),
});

export const consent = z.object({
  channel: z.enum(CONSENT_CHANNELS),
  wording: line(500),
  given_at: z.union([z.iso.date(), z.iso.datetime({ offset: true })], "is not a date"),
});
