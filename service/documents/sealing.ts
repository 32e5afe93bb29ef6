/**
 * Makes the signed copy and the certificate when everybody has signed, and emails the copy. If the service ends in
 * between, the job starts again.
 */
import { paperSizeAt } from "../../domain/paper.ts";
import { englishOf } from "../../domain/typed.ts";
import { shopOf } from "../billing/shop.ts";
import { saveFile } from "../core/files/store.ts";
import { type JobHandler, schedule } from "../core/jobs/jobs.ts";
import type { Service } from "../core/service.ts";
import { accountCountry } from "../core/settings/country.ts";
import { accountZone } from "../core/settings/zone.ts";
import { type Account, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { keepFile } from "../email/kept-files.ts";
import { prepareEmail } from "./emails.ts";
import { recordDocumentEvent } from "./events.ts";
import { marksSoFar } from "./filled-in.ts";
import { historyOf } from "./history.ts";
import type { Certificate } from "./pdf/certificate.ts";
import { readUnchangedFile, sha256, signedName } from "./pdfs.ts";
import { presentEmail } from "./people.ts";
import { addEvent, findRequest, type RequestRow, type SignerRow, signersOf } from "./rows.ts";

/**
 * Planning the job and looking up its last error both go by this kind together with the request's
 * id, so the two have to use the same pair.
 */
const KIND = "documents.seal";

/**
 * Takes the caller's transaction, so the job is stored together with the status "completed" that
 * `sign` sets: neither can exist without the other.
 */
export const planSealing = (tx: Tx, id: string): void =>
  schedule(tx, { kind: KIND, key: id, dueAt: tx.now, payload: { id } });

/** Returns why there is no signed copy yet. The job tries again by itself. */
export const sealingProblem = (db: Db, id: string): string | null =>
  db.get<{ why: string | null }>(
    // Jobs store errors with their name in front.
    "SELECT replace(last_error, 'Error: ', '') AS why FROM jobs WHERE kind = ? AND key = ?",
    KIND,
    id,
  )?.why ?? null;

export const sealJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id } }) {
    const request = findRequest(account, id);
    // A repeated run ends here once the signed file is recorded, so nobody is emailed a second
    // copy. A request that is gone ends the job as well.
    if (request?.status !== "completed" || request.signed_file) return;
    const signers = signersOf(account, id);
    const pdf = await readUnchangedFile(account, request.file, request.original_sha256);
    const marks = marksSoFar(request, signers);
    // Built before stamping, so its facts can't include the hash of the signed copy: that hash
    // depends on the finished bytes, and a file can't contain its own. The stamped copy therefore
    // gets four facts, and the separate certificate PDF below gets the same four plus the hash as
    // the fifth.
    const certificate = certificateOf(service, account, request, signers);
    const signed = await service.workers.run(account, "pdf.stamp", { pdf, marks, certificate });
    const hash = sha256(signed);
    const certificatePdf = await service.workers.run(account, "pdf.certificate", {
      ...certificate,
      facts: [...certificate.facts, { label: "Signed copy (SHA-256)", value: hash }],
    });
    const about = { filename: signedName(request), content_type: "application/pdf" };
    const copy = await keepFile(account, { ...about, content: signed });
    const certificate_file = await saveFile(account, certificatePdf, { isSent: true });
    // The certificate has the former addresses, to which the invitations went. The copy goes to the present ones.
    const emails = await Promise.all(
      signers
        .map((signer) => ({ ...signer, email: presentEmail(account, signer) }))
        .filter(({ email }) => email)
        .map((signer) => prepareEmail(service, account, "copy", request, signer)),
    );
    // Everything slow is done by now, and this function only writes. The request is read again
    // because it may have been deleted or sealed while the PDFs were made.
    return (tx) => {
      const present = findRequest(tx, id);
      if (!present || present.signed_file) return;
      // The size is added to the row as it is now, not as it was at the start, because replacing
      // or deleting a template may have raised it in between. A request at 0 with a copy of
      // 120,000 bytes and a certificate of 30,000 ends at 150,000.
      update(tx, "signing_requests", id, {
        signed_file: copy.file,
        signed_sha256: hash,
        certificate_file,
        size_bytes: present.size_bytes + signed.length + certificatePdf.length,
      });
      addEvent(tx, id, "completed");
      recordDocumentEvent(tx, "document.completed", id);
      // The emails are written in the same transaction as the signed file, so no copy goes out for
      // a request that doesn't record one.
      for (const write of emails) write(tx, [copy]);
    };
  },
};

/**
 * Expects that everybody has signed, which the status check in `run` ensures. Otherwise the line
 * with the signing time would have no valid date to show.
 */
function certificateOf(
  service: Service,
  account: Account,
  request: RequestRow,
  signers: SignerRow[],
): Certificate {
  const timeZone = accountZone(account);
  const english = englishOf(accountCountry(account));
  // The long time style also prints the time zone, so a reader elsewhere can tell which moment is
  // meant.
  const time = (at: string) =>
    new Date(at).toLocaleString(english, { dateStyle: "medium", timeStyle: "long", timeZone });
  const history = historyOf(account, request.id);
  // The signer's row isn't asked for the IP address. It comes from the signer's first "signed"
  // event in the history, and without one the certificate says "this computer".
  const ipOf = (signer: SignerRow) =>
    history.find(({ event, signer_id }) => event === "signed" && signer_id === signer.id)?.ip;
  // Empty parts are dropped before joining, so no separator is left dangling: a history entry with
  // a label and a name but no IP address becomes two parts with one dot between them.
  return {
    size: paperSizeAt(timeZone),
    title: request.title,
    facts: [
      { label: "Document", value: request.title },
      { label: "Sent by", value: shopOf(service, account).name },
      { label: "Number", value: request.id },
      { label: "As sent (SHA-256)", value: request.original_sha256 },
    ],
    signers: signers.map((signer) => ({
      name: signer.name,
      about: [signer.email, signer.is_sender ? "Sender" : signer.role_label]
        .filter(Boolean)
        .join(" · "),
      did: [`Signed ${time(signer.signed_at ?? "")}`, `From ${ipOf(signer) || "this computer"}`],
    })),
    history: history.map(({ at, label, who, ip }) => ({
      at: time(at),
      text: [label, who, ip && `from ${ip}`].filter(Boolean).join(" · "),
    })),
  };
}
