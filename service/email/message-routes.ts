/** The requests for writing emails: drafts, and emails to one person or to many. */
import type { z } from "zod";
import type { SentNowReply, SentReply } from "../../domain/api/email.ts";
import type { App } from "../core/area.ts";
import { readBody } from "../core/http/read.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { replyTo, runOnce } from "../core/store/once.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { admitEmail } from "../sending/gate.ts";
import { sendBulk } from "./bulk.ts";
import {
  addUnsent,
  draftRecipients,
  type NewEmail,
  readRecipients,
  updateDraft,
} from "./compose.ts";
import { eraseMessages } from "./conversation.ts";
import { assertDraftUnchanged, draftById, removeSentDraft, restoreDraft } from "./drafts.ts";
import { attachFiles, keepFile } from "./kept-files.ts";
import { type Mailbox, mailboxById } from "./mailboxes.ts";
import { outgoingById } from "./outgoing.ts";
import { queue } from "./queue.ts";
import { bulk, draftPatch, message } from "./request-schemas.ts";
import { waitUntilSent, whyNotSent } from "./sending.ts";
import { canTrack } from "./tracking.ts";
import { cancelEmail, keepWaiting, sendEmailNow } from "./write.ts";

const MEGABYTE = 1024 * 1024;

export function messageRoutes(app: App, service: Service): void {
  app.post("/email-messages", async (c) => {
    const body = await readBody(c, message, { limit: 40 * MEGABYTE });
    const { account } = c.var;
    const mailbox = mailboxById(account, body.account_id);
    const reply = body.as_draft
      ? { id: saveDraft(account, mailbox, body), message_id: null }
      : await send(service, account, mailbox, body);
    return c.json(reply satisfies SentReply, 201);
  });

  app.get("/email-messages/taken/:id", (c) => {
    const { account } = c.var;
    const { id } = JSON.parse(replyTo(account, c.req.param("id")) ?? "{}") as { id?: string };
    // A refused email is deleted.
    return c.json({ taken: id !== undefined && outgoingById(account, id) !== undefined });
  });

  app.post("/email-messages/bulk", async (c) => {
    const body = await readBody(c, bulk, { limit: 8 * MEGABYTE });
    const result = await sendBulk(c.var.account, body);
    await service.startJobs(c.var.account);
    return c.json(result, 201);
  });

  app.patch("/email-messages/:id", async (c) => {
    const { before, ...patch } = await readBody(c, draftPatch, {
      limit: 8 * MEGABYTE,
    });
    const id = c.req.param("id");
    c.var.account.write((tx) => {
      const draft = draftById(tx, id);
      assertDraftUnchanged(draft, patch, before);
      const mailbox = mailboxById(tx, patch.account_id ?? draft.account_id);
      const isMoved = mailbox.id !== draft.account_id;
      updateDraft(tx, id, mailbox, {
        ...patch,
        from_email: patch.from_email ?? (isMoved ? mailbox.email_address : undefined),
        ...draftLists(patch),
      });
    });
    return c.json({ id });
  });

  app.post("/email-messages/:id/send", async (c) => {
    const { account } = c.var;
    const id = c.req.param("id");
    const { others, waited } = account.write((tx) => sendEmailNow(tx, id));
    const refusal = await whyNotSent(service, account, id);
    if (refusal && waited) account.write((tx) => keepWaiting(tx, id));
    if (refusal) throw refusal;
    return c.json({ others } satisfies SentNowReply);
  });

  app.delete("/email-messages/:id", (c) => {
    c.var.account.write((tx) => cancelEmail(tx, c.req.param("id")));
    return c.json({ ok: true });
  });
}

type Body = z.output<typeof message>;

const draftLists = ({ to, cc, bcc }: Partial<Pick<Body, "to" | "cc" | "bcc">>) => ({
  to: to === undefined ? undefined : draftRecipients(to),
  cc: cc === undefined ? undefined : draftRecipients(cc),
  bcc: bcc === undefined ? undefined : draftRecipients(bcc),
});

function saveDraft(account: Account, mailbox: Mailbox, body: Body): string {
  const { request_id, account_id: _, as_draft, attachments, draft: __, ...written } = body;
  const lists = draftLists(body);
  const draft = { ...written, ...lists, to: lists.to ?? [] };
  const { id } = account.write((tx) =>
    runOnce(tx, request_id, () => ({ id: addUnsent(tx, mailbox, "drafts", draft) })),
  );
  return id;
}

async function send(
  service: Service,
  account: Account,
  mailbox: Mailbox,
  body: Body,
): Promise<SentReply> {
  const {
    request_id,
    account_id: _,
    as_draft,
    attachments,
    draft,
    scheduled_send_at,
    ...rest
  } = body;
  const written: NewEmail = {
    ...rest,
    to: await readRecipients("to", body.to),
    cc: await readRecipients("cc", body.cc),
    bcc: await readRecipients("bcc", body.bcc),
    track_opens: Boolean(body.track_opens) && canTrack(service),
    scheduled_send_at,
  };
  if (written.to.length === 0) throw refuse("INVALID_BODY", "To is missing.");
  const files = await Promise.all(
    attachments.map(({ content_b64, ...about }) =>
      keepFile(account, { ...about, content: Buffer.from(content_b64, "base64") }),
    ),
  );
  const { id } = await writeWhenFree(account, (tx) =>
    runOnce(tx, request_id, () => {
      admitEmail(tx, written, scheduled_send_at ?? tx.now);
      if (draft) removeSentDraft(tx, draft);
      const added = addUnsent(tx, mailbox, "scheduled", written, files.length > 0);
      attachFiles(tx, added, files);
      const isPlanned = Boolean(scheduled_send_at);
      queue(tx, {
        id: added,
        dueAt: scheduled_send_at ?? tx.now,
        isAwaited: !isPlanned,
        isPlanned,
      });
      return { id: added };
    }),
  );
  if (!scheduled_send_at) {
    await waitUntilSent(service, account, id).catch((failure) => {
      if (draft) account.write((tx) => restoreDraft(tx, draft.id));
      throw failure;
    });
  }
  if (draft) account.write((tx) => eraseMessages(tx, [draft.id]));
  const message_id = outgoingById(account, id)?.header_id ?? null;
  return { id, message_id, ...(scheduled_send_at && { scheduled: true }) };
}
