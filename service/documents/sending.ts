/** Sends a document to its signers, from a template or from an uploaded PDF. A sent document never changes. */

import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { PdfPageSize, SignerRole, SigningField } from "../../domain/api/documents.ts";
import { nextTime } from "../../domain/due-times.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { splitFullName } from "../../domain/names.ts";
import { fillTemplateVariables, templateContactOf } from "../../domain/placeholders.ts";
import { BEFORE_SENDING_ROLE } from "../../domain/signing.ts";
import { accountCurrency } from "../billing/settings.ts";
import { loadContact } from "../contacts/contacts.ts";
import { readFile, saveFile } from "../core/files/store.ts";
import { line, prose, text } from "../core/http/read.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { accountCountry } from "../core/settings/country.ts";
import { accountDay, accountZone } from "../core/settings/zone.ts";
import { type Account, insert } from "../core/store/account.ts";
import { replyTo, runOnce } from "../core/store/once.ts";
import type { Db } from "../core/store/sqlite.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { type Answers, answerList, marksOf, readAnswers } from "./answers.ts";
import { planNextDay } from "./daily-job.ts";
import { waitForEmail } from "./email-outcomes.ts";
import { canInvite, prepareEmail } from "./emails.ts";
import { checkForm, fieldList, roleList } from "./fields.ts";
import { readUploadedPdf, sha256, uploadedPdf } from "./pdfs.ts";
import { person, type Signer, signersFor, userName } from "./people.ts";
import { addEvent } from "./rows.ts";
import { templateById } from "./templates.ts";

/**
 * A PDF comes either by `template_id` or by `file` with `roles` and `fields`. The schema leaves
 * all four optional, and `loadSource` refuses a body that has neither. If both are there, the
 * template wins.
 */
export const requestBody = z.object({
  request_id: text(100).optional(),
  template_id: text(100).optional(),
  file: uploadedPdf.optional(),
  roles: roleList.optional(),
  fields: fieldList.optional(),
  title: line(160),
  message: prose(2_000),
  ordered: z.boolean(),
  signers: z.array(person).max(20),
  send_via: z.enum(["smtp", "resend", "halvery"]).nullish(),
  from_email: line(200),
  prefill: answerList.optional(),
});
type Body = z.output<typeof requestBody>;

const DAYS_TO_SIGN = 60;

/** Returns the request's id, once the first invitations were sent or have failed. */
export async function sendForSigning(
  service: Service,
  account: Account,
  body: Body,
): Promise<string> {
  // The prefix keeps these keys apart from those of new templates, which start with "template ".
  // Without a `request_id` there is no key, and each call sends a new document.
  const requestKey = body.request_id && `signing ${body.request_id}`;
  const done = replyTo(account, requestKey || undefined);
  // A repeated call gets the first call's id here, before any PDF is read, stamped or saved again.
  // Two calls at the same time can both pass this point, and `runOnce` below deals with those.
  if (done) return JSON.parse(done).id;

  const source = await loadSource(service, account, body);
  checkForm(source);
  const signers = signersFor(service, account, source, body.signers);
  // Comes after the form and the signers are checked, because it saves a file, which a refused
  // request shouldn't leave behind. It also needs the first signer, whose details fill the
  // placeholders.
  const sent = await printPrefilled(service, account, source, body.prefill ?? {}, signers);
  const now = account.now().getTime();
  const zone = accountZone(account);
  // The id is made here and not by the insert, because the invitations are prepared before the row
  // exists. With a single signer there is no order to keep, so `ordered` is dropped. As for the
  // last day: a document sent on 1 March at 15:00 reaches 30 April at 15:00 after 60 days, and
  // expires at the midnight that follows, when 1 May begins.
  const request = {
    id: randomUUID(),
    template_id: body.template_id ?? null,
    title: body.title ?? source.name,
    message: body.message ?? null,
    ordered: body.ordered && signers.length > 1,
    send_via: body.send_via ?? null,
    from_email: body.from_email ?? null,
    // The midnight that ends the last day.
    expires_at: new Date(
      nextTime({ zone, time: "00:00" }, now + DAYS_TO_SIGN * DAY_MS) as number,
    ).toISOString(),
  };
  // With an order, only the first signer is invited now. `sign` schedules the invitation of the
  // next one when the turn passes on. If the service can't invite, the list is empty, and the
  // request is stored all the same.
  const signersToInvite = canInvite(service)
    ? request.ordered
      ? signers.slice(0, 1)
      : signers
    : [];
  // Preparing is asynchronous and the transaction's callback is not, so the emails are made ready
  // first. Each one yields a function that writes it later, inside the transaction.
  const emails = await Promise.all(
    signersToInvite.map((signer) => prepareEmail(service, account, "invitation", request, signer)),
  );
  // The request, its signers, the event, the daily plan and the emails are written in one
  // transaction. If another call with the same key was first, the callback is skipped, and the id
  // and the message ids come from that call's reply.
  const { id, mails: messageIds } = await writeWhenFree(account, (tx) =>
    runOnce(tx, requestKey || undefined, () => {
      // `sent` adds the file, its size and its hash. The fields to be filled in before sending are
      // left out, because their answers are already printed on the stored PDF.
      insert(tx, "signing_requests", {
        ...request,
        ...sent,
        pages: JSON.stringify(source.pages),
        fields: JSON.stringify(source.fields.filter(({ role }) => role !== BEFORE_SENDING_ROLE)),
      });
      for (const signer of signers)
        insert(tx, "signing_signers", { ...signer, request_id: request.id });
      addEvent(tx, request.id, "created");
      planNextDay(tx, request);
      // A write that returns nothing is left out, so three emails of which the second gave no
      // message id result in two ids to wait for.
      return { id: request.id, mails: emails.flatMap((write) => write(tx) ?? []) };
    }),
  );
  // Waits outside the transaction, so the database isn't held while the emails are on their way.
  await Promise.all(messageIds.map((messageId) => waitForEmail(service, account, messageId)));
  return id;
}

/**
 * Brings templates and uploads into one shape, so the steps after `loadSource` needn't know where
 * the PDF came from. Only `printPrefilled` looks at `file`, to see whether a stored file can be
 * used again.
 */
interface Source {
  name: string;
  pages: PdfPageSize[];
  roles: SignerRole[];
  fields: SigningField[];
  pdf: Uint8Array;
  /** The stored file, if the PDF is from a template. */
  file?: string;
}

async function loadSource(service: Service, account: Account, body: Body): Promise<Source> {
  const { template_id, file, roles, fields } = body;
  if (template_id) {
    const template = templateById(account, template_id);
    return { ...template, pdf: await readFile(account, template.file) };
  }
  if (!file || !roles || !fields) throw refuse("INVALID_BODY", "Choose a template or a PDF.");
  // Only an ending is removed, in capitals or not: "Lease.PDF" becomes "Lease". This name is the
  // request's title if the body has none.
  const title = (file.name ?? "Document").replace(/\.pdf$/i, "");
  return { name: title, roles, fields, ...(await readUploadedPdf(service, account, file)) };
}

/** Prints the sender's answers onto the PDF. Without any, the request uses the template's own file. */
async function printPrefilled(
  service: Service,
  account: Account,
  { fields, pdf, file }: Source,
  prefill: Answers,
  signers: Signer[],
) {
  const prefillFields = fields.filter(({ role }) => role === BEFORE_SENDING_ROLE);
  const today = accountDay(account);
  // A required checkbox may stay unticked here, while other required fields keep their rule. The
  // change is only for reading the answers: the marks are made from the unchanged fields.
  const optionalFields = prefillFields.map((field) => ({
    ...field,
    required: field.required && field.type !== "checkbox",
  }));
  // Placeholders are filled first, so the answers are checked as the text that will be printed and
  // not as the raw placeholder.
  const answers = readAnswers(optionalFields, fillPlaceholders(account, prefill, signers[0]), {
    name: "",
    today,
  });
  const marks = marksOf(prefillFields, answers);
  // The size is 0 because the template already counts this file. When the template is deleted or
  // gets another PDF, `countFileWithRequest` moves the size to one of the requests. An upload
  // without marks doesn't end here: it is saved as it came, with its full size.
  if (marks.length === 0 && file) return { file, size_bytes: 0, original_sha256: sha256(pdf) };
  const content =
    marks.length === 0 ? pdf : await service.workers.run(account, "pdf.stamp", { pdf, marks });
  return {
    file: await saveFile(account, content),
    size_bytes: content.length,
    original_sha256: sha256(content),
  };
}

/** Fills placeholders with the details of the first signer. */
function fillPlaceholders(db: Db, answers: Answers, first: Signer | undefined): Answers {
  // The stored contact is preferred. A signer without one gives only a name, split into its parts,
  // and an email address. With no signer at all the name is empty.
  const contact = first?.contact_id
    ? templateContactOf(loadContact(db, first.contact_id))
    : { ...splitFullName(first?.name ?? ""), email: first?.email };
  const options = {
    my_name: userName(db),
    currency: accountCurrency(db),
    country: accountCountry(db),
  };
  // Only text can hold placeholders. Answers of other types pass through unchanged.
  return Object.fromEntries(
    Object.entries(answers).map(([id, answer]) => [
      id,
      typeof answer === "string" ? fillTemplateVariables(answer, contact, options) : answer,
    ]),
  );
}
