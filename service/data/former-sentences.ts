/**
 * Adds codes to the rows of older versions. These stored only a sentence, and compared it to decide what to do. A
 * migration adds the codes to the rows of an account, and a restore to those of an older backup.
 *
 * Never change a sentence in this file, even if the program words it differently now. Such rows would no longer be
 * recognized, and a customer could get a message twice.
 */
import type { ProblemCode } from "../../domain/problems.ts";
import type { Db } from "../core/store/sqlite.ts";

interface Former {
  table: string;
  /** Where the sentence is stored. */
  column: string;
  /** Narrows the search. Unsent emails have an index of their own. */
  among?: string;
  sentences: [ProblemCode, string][];
}

const FORMER: Former[] = [
  {
    table: "sms_messages",
    column: "error_message",
    among: "status = 'failed'",
    sentences: [["MAYBE_SENT", "This text may not have been sent."]],
  },
  {
    table: "email_messages INDEXED BY email_messages_unsent",
    column: "send_error",
    among: "folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL",
    sentences: [
      [
        "MAYBE_SENT",
        "This email may not have been sent: the connection to the mail server broke off. Ask the recipient before you send it again.",
      ],
      [
        "TOO_LATE",
        "Not sent: Halvery wasn't running at its time, or couldn't send. Send it now if it is still wanted.",
      ],
    ],
  },
  {
    table: "campaigns",
    column: "problem",
    among: "status = 'paused'",
    sentences: [
      [
        "TOO_LATE",
        "Halvery wasn't running when this campaign was to go out, so it waits. Resume it if it is still wanted.",
      ],
      [
        "STOOD_STILL",
        "Its messages couldn't be sent for half a day, so this campaign waits. Resume it if it is still wanted.",
      ],
    ],
  },
  {
    table: "campaign_recipients",
    column: "failure_reason",
    among: "status = 'failed'",
    sentences: [
      ["MAYBE_SENT", "The connection to Resend was cut off, so this may have been delivered."],
      ["MAYBE_SENT", "This text may not have been sent."],
    ],
  },
  {
    table: "workflow_runs",
    column: "error",
    among: "status = 'skipped'",
    sentences: [["MERGED", "This contact was merged with one who was in this workflow, too."]],
  },
  {
    table: "invoice_schedules",
    column: "last_error",
    sentences: [
      ["CUSTOMER_GONE", "Its customer was deleted."],
      [
        "CUSTOMER_GONE",
        "Its customer was deleted when this one fell due. Look through the draft, and send it yourself.",
      ],
      [
        "NUMBER_UNSURE",
        "It waits until you confirm the next number under Settings → Invoicing → Numbering & defaults.",
      ],
    ],
  },
];

export function replaceFormerSentences(db: Db): void {
  listMissing(db);
  for (const { table, column, among = "TRUE", sentences } of FORMER) {
    for (const [code, sentence] of sentences) {
      db.run(
        `UPDATE ${table} SET problem_code = ? WHERE ${among} AND ${column} = ? AND problem_code IS NULL`,
        code,
        sentence,
      );
    }
  }
}

/** Older versions stored such a sentence for each deleted thing that a workflow, a campaign or a view asks for. */
const MISSING =
  / ?The (tag|status|stage|pipeline|field|campaign) “(.*?)” that it asks for was deleted\./g;

const TABLES: Record<string, string> = {
  tag: "tags",
  status: "contact_statuses",
  stage: "deal_stages",
  pipeline: "pipelines",
  field: "custom_fields",
  campaign: "campaigns",
};

/** Moves these sentences from the column `problem` to the column `missing`, as a list of the deleted things. */
function listMissing(db: Db): void {
  for (const table of ["workflows", "campaigns", "saved_views"]) {
    const rows = db.all<{ id: string; problem: string }>(
      `SELECT id, problem FROM ${table} WHERE problem IS NOT NULL AND missing IS NULL`,
    );
    for (const { id, problem } of rows) {
      const missing = [...problem.matchAll(MISSING)].map(([, word = "", name]) => ({
        table: TABLES[word],
        name,
      }));
      if (missing.length === 0) continue;
      db.run(
        `UPDATE ${table} SET problem = ?, missing = ? WHERE id = ?`,
        problem.replace(MISSING, "") || null,
        JSON.stringify(missing),
        id,
      );
    }
  }
}
