/** Checks the requests that write emails. */
import { z } from "zod";
import { text } from "../core/http/read.ts";
import { time } from "../core/records/request-schemas.ts";

/** Text for a header of an email. A line break in it would start another header. */
export const headerLine = (longest = 2_000) =>
  text(longest).regex(/^[^\r\n]*$/, "holds a line break");

const addresses = headerLine(100_000).optional();
const longText = text(2_000_000);
const flag = z.boolean().optional();

const draftTexts = z.object({
  to: text(100_000),
  cc: text(100_000),
  bcc: text(100_000),
  subject: text(2_000),
  body_text: longText,
});

export const message = z.object({
  request_id: text(100).optional(),
  account_id: text(100).optional(),
  to: addresses,
  cc: addresses,
  bcc: addresses,
  subject: headerLine(),
  body_text: longText,
  body_html: longText.optional(),
  contact_id: text(100).optional(),
  in_reply_to: headerLine().optional(),
  from_email: headerLine(320).optional(),
  from_name: headerLine(200).nullish(),
  reply_to: headerLine(320).optional(),
  track_opens: flag,
  scheduled_send_at: time.optional(),
  as_draft: flag,
  draft: z.object({ id: text(100), before: draftTexts }).optional(),
  attachments: z
    .array(
      z.object({
        filename: headerLine(500).min(1),
        content_type: z.string().regex(/^[\w.+-]+\/[\w.+-]+$/, "is no type of file"),
        content_b64: z.string(),
      }),
    )
    .max(100)
    .default([]),
});

/** The changed fields of a draft, and their former texts in `before`. */
export const draftPatch = message
  .partial()
  .omit({ request_id: true, attachments: true, draft: true })
  .extend({ before: draftTexts.optional() });

export const bulk = z.object({
  request_id: text(100).optional(),
  contact_ids: z.array(text(100)).min(1).max(50_000),
  subject: headerLine().trim().min(1, "is missing"),
  body_text: longText.min(1, "is missing"),
  body_html: longText.nullish(),
  account_id: text(100).nullish(),
  from_email: headerLine(320).nullish(),
  reply_to: headerLine(320).nullish(),
  scheduled_send_at: time.nullish(),
});
