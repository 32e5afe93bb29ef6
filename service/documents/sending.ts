/** Sends a document to its signers: from a template, or a PDF for this once. What is sent never changes any more. */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { PdfPageSize, SignerRole, SigningField } from "../../domain/api/documents.ts";
import { nextTime } from "../../domain/due-times.ts";
import { splitFullName } from "../../domain/names.ts";
import { fillTemplateVariables, templateContactOf } from "../../domain/placeholders.ts";
import { BEFORE_SENDING_ROLE } from "../../domain/signing.ts";
import { dateKeyInZone } from "../../domain/zones.ts";
import { ownCurrency } from "../billing/settings.ts";
import { contactById, fullName, shownContact } from "../contacts/contacts.ts";
import { assertRoom } from "../files/record-files.ts";
import { readFile, saveFile } from "../files/store.ts";
import { newKey } from "../guests/private-links.ts";
import { shopOf } from "../guests/shop.ts";
import { line, name, prose, text } from "../http/read.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { type Account, insert } from "../store/account.ts";
import { once, replyTo } from "../store/once.ts";
import type { Db } from "../store/sqlite.ts";
import { accountZone } from "../tasks/dates.ts";
import { type Answers, answerList, marksOf, readAnswers } from "./answers.ts";
import { planNextDay } from "./days.ts";
import { checkAsked, fieldList, isSignature, roleList } from "./fields.ts";
import { canInvite, letterTo } from "./letters.ts";
import { mailed } from "./mailed.ts";
import { sha256, takeInPdf, uploadedPdf } from "./pdfs.ts";
import { note, type SignerRow } from "./rows.ts";
import { templateById } from "./templates.ts";

const person = z.union([
  z.object({ role: text(60), contact_id: text(100) }),
  z.object({ role: text(60), name: name(200), email: z.email("is no e-mail address").max(200) }),
]);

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
const DAY = 24 * 3_600_000;

/** Answers its id, once it is known what became of the first invitations. */
export async function sendForSigning(
  service: Service,
  account: Account,
  body: Body,
): Promise<string> {
  const repeated = body.request_id && `signing ${body.request_id}`;
  const done = replyTo(account, repeated || undefined);
  if (done) return JSON.parse(done).id;

  const source = await sourceOf(service, account, body);
  checkAsked(source);
  const signers = signersFor(service, account, source, body);
  const sent = await filledIn(service, account, source, body.prefill ?? {}, signers);
  const now = account.now().getTime();
  const zone = accountZone(account);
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
      nextTime({ zone, time: "00:00" }, now + DAYS_TO_SIGN * DAY) as number,
    ).toISOString(),
  };
  const first = canInvite(service) ? (request.ordered ? signers.slice(0, 1) : signers) : [];
  const letters = await Promise.all(
    first.map((signer) => letterTo(service, account, "invitation", request, signer)),
  );
  const { id, mails } = account.write((tx) =>
    once(tx, repeated || undefined, () => {
      assertRoom(tx, sent.size_bytes);
      insert(tx, "signing_requests", {
        ...request,
        ...sent,
        pages: JSON.stringify(source.pages),
        fields: JSON.stringify(source.fields.filter(({ role }) => role !== BEFORE_SENDING_ROLE)),
      });
      for (const signer of signers)
        insert(tx, "signing_signers", { ...signer, request_id: request.id });
      note(tx, request.id, "created");
      planNextDay(tx, request);
      return { id: request.id, mails: letters.flatMap((write) => write(tx) ?? []) };
    }),
  );
  await Promise.all(mails.map((mail) => mailed(service, account, mail)));
  return id;
}

interface Source {
  name: string;
  pages: PdfPageSize[];
  roles: SignerRole[];
  fields: SigningField[];
  pdf: Uint8Array;
  /** Where it is stored already. */
  file?: string;
}

async function sourceOf(service: Service, account: Account, body: Body): Promise<Source> {
  const { template_id, file, roles, fields } = body;
  if (template_id) {
    const template = templateById(account, template_id);
    return { ...template, pdf: await readFile(account, template.file) };
  }
  if (!file || !roles || !fields) throw refuse("INVALID_BODY", "Choose a template or a PDF.");
  const title = (file.name ?? "Document").replace(/\.pdf$/i, "");
  return { name: title, roles, fields, ...(await takeInPdf(service, account, file)) };
}

type Signer = Pick<
  SignerRow,
  | "id"
  | "contact_id"
  | "position"
  | "role"
  | "role_label"
  | "is_sender"
  | "name"
  | "email"
  | "link_key"
>;

/** In their order, the sender last. */
function signersFor(service: Service, account: Account, source: Source, body: Body): Signer[] {
  const fail = (why: string) => refuse("INVALID_BODY", why);
  const { roles, fields } = source;
  if (roles.every(({ is_sender }) => is_sender)) {
    throw fail("Add somebody other than yourself who signs.");
  }
  const order = roles.toSorted(
    (a, b) => Number(a.is_sender ?? false) - Number(b.is_sender ?? false) || a.order - b.order,
  );
  return order.map(({ key, label, is_sender = false }, at) => {
    if (!fields.some((field) => field.role === key && isSignature(field))) {
      throw fail(`Add a signature field for ${is_sender ? "yourself" : label}.`);
    }
    const given = body.signers.find(({ role }) => role === key);
    if (!given && !is_sender) throw fail(`Choose who signs as ${label}.`);
    const who = is_sender || !given ? sender(service, account) : personOf(account, given);
    return {
      id: randomUUID(),
      position: at + 1,
      role: key,
      role_label: label,
      is_sender: is_sender ? 1 : 0,
      link_key: newKey(),
      ...who,
    };
  });
}

function sender(service: Service, account: Account) {
  const { name, email } = shopOf(service, account);
  return { name: ownName(account) || name, email, contact_id: null };
}

const ownName = (db: Db) =>
  db.get<{ display_name: string | null }>("SELECT display_name FROM users")?.display_name;

function personOf(db: Db, given: z.output<typeof person>) {
  if (!("contact_id" in given)) return { name: given.name, email: given.email, contact_id: null };
  const contact = contactById(db, given.contact_id);
  const called = fullName(contact) || contact.email || "";
  if (!contact.email)
    throw refuse("INVALID_BODY", `${called || "This contact"} has no e-mail address.`);
  return { name: called, email: contact.email, contact_id: contact.id };
}

/** Prints what the sender has filled in. Without anything, the template's own file is the one that is sent. */
async function filledIn(
  service: Service,
  account: Account,
  { fields, pdf, file }: Source,
  prefill: Answers,
  signers: Signer[],
) {
  const before = fields.filter(({ role }) => role === BEFORE_SENDING_ROLE);
  const today = dateKeyInZone(account.now().getTime(), accountZone(account));
  const asked = before.map((field) => ({
    ...field,
    required: field.required && field.type !== "checkbox",
  }));
  const answers = readAnswers(asked, filledFor(account, prefill, signers[0]), { name: "", today });
  const marks = marksOf(before, answers);
  if (marks.length === 0 && file) return { file, size_bytes: 0, original_sha256: sha256(pdf) };
  const content =
    marks.length === 0 ? pdf : await service.workshop.run(account, "pdf.stamp", { pdf, marks });
  assertRoom(account, content.length);
  return {
    file: await saveFile(account, content),
    size_bytes: content.length,
    original_sha256: sha256(content),
  };
}

/** Placeholders stand for the first signer. */
function filledFor(db: Db, answers: Answers, first: Signer | undefined): Answers {
  const contact = first?.contact_id
    ? templateContactOf(shownContact(db, first.contact_id))
    : { ...splitFullName(first?.name ?? ""), email: first?.email };
  const options = { my_name: ownName(db), currency: ownCurrency(db) };
  return Object.fromEntries(
    Object.entries(answers).map(([id, answer]) => [
      id,
      typeof answer === "string" ? fillTemplateVariables(answer, contact, options) : answer,
    ]),
  );
}
