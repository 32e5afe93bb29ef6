/** Reads, creates and changes lead forms. */
import {
  type FormSubmission,
  type LeadForm,
  type LeadFormFields,
  type LeadFormRow,
  MAX_SUBMISSIONS,
} from "../../../domain/api/campaigns/forms.ts";
import { withUniqueKeys } from "../../../domain/lead-forms.ts";
import { contactName } from "../../../domain/rows/sql.ts";
import { idIn, privateToken } from "../../core/guests/private-links.ts";
import { siteAddress } from "../../core/guests/shop.ts";
import { reachOf } from "../../core/http/public-address.ts";
import { mergeWithStored } from "../../core/records/changes.ts";
import { renameUses } from "../../core/records/uses.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { insert, softDelete, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";

export interface StoredForm extends LeadFormFields {
  id: string;
  updated_at: string;
}

type Row = Record<"fields" | "tags" | "style", string> &
  Omit<StoredForm, "fields" | "tags" | "style" | "status_id"> & {
    status_id: string | null;
    submissions: number;
  };

const SELECT_FORMS = `SELECT id, name, title, intro, fields, submit_label, success_message, tags, create_task, style,
  redirect_url, status_id, status_existing, updated_at, (SELECT count(*) FROM form_submissions s
    WHERE s.form_id = f.id AND s.deleted_at IS NULL) AS submissions
  FROM lead_forms f WHERE deleted_at IS NULL`;

const toForm = ({ fields, tags, style, ...row }: Row): StoredForm & { submissions: number } => ({
  ...row,
  fields: JSON.parse(fields),
  tags: JSON.parse(tags),
  style: JSON.parse(style),
  create_task: Boolean(row.create_task),
  status_id: row.status_id ?? "",
  status_existing: Boolean(row.status_existing),
});

export function findForm(db: Db, id: string): StoredForm | undefined {
  const row = db.get<Row>(`${SELECT_FORMS} AND id = ?`, id);
  if (!row) return undefined;
  const { submissions: _, ...form } = toForm(row);
  return form;
}

export function formById(db: Db, id: string): StoredForm {
  const form = findForm(db, id);
  if (!form) throw refuse("NOT_FOUND", "This form is no longer there.");
  return form;
}

const formAddress = (service: Service, accountId: string, id: string): string =>
  `${siteAddress(service)}/f/${privateToken(service, "form", accountId, id)}`;

/** `token` may be an older one, for example from before the account moved to this service. */
export function presentAddress(service: Service, db: Db, token: string): string | undefined {
  const form = db.get<{ id: string; user_id: string }>(
    "SELECT id, user_id FROM lead_forms WHERE id = ? AND deleted_at IS NULL",
    idIn(token),
  );
  return form && formAddress(service, form.user_id, form.id);
}

export function withAddress<F extends StoredForm>(
  service: Service,
  accountId: string,
  form: F,
): F & LeadForm {
  return { ...form, url: formAddress(service, accountId, form.id), reach: reachOf(service) };
}

export const listForms = (service: Service, db: Db, accountId: string): LeadFormRow[] =>
  db
    .all<Row>(`${SELECT_FORMS} ORDER BY updated_at DESC, id`)
    .map((row) => withAddress(service, accountId, toForm(row)));

export function createForm(tx: Tx, form: LeadFormFields): string {
  return insert(tx, "lead_forms", columnsOf(form));
}

export function updateForm(
  tx: Tx,
  id: string,
  body: Partial<LeadFormFields> & { before?: Partial<LeadFormFields> },
): void {
  const changes = mergeWithStored(formById(tx, id), body);
  if (changes.name) renameUses(tx, "lead_forms", id, changes.name);
  update(tx, "lead_forms", id, columnsOf(changes));
}

export function deleteForm(tx: Tx, id: string): void {
  if (!softDelete(tx, "lead_forms", id)) formById(tx, id);
}

function columnsOf({ fields, tags, style, status_id, ...form }: Partial<LeadFormFields>) {
  const columns = {
    ...form,
    fields: fields && JSON.stringify(withUniqueKeys(fields)),
    tags: tags && JSON.stringify(tags),
    style: style && JSON.stringify(style),
    status_id: status_id === "" ? null : status_id,
  };
  return Object.fromEntries(Object.entries(columns).filter(([, value]) => value !== undefined));
}

/** Newest first. */
export function submissionsOf(db: Db, formId: string): FormSubmission[] {
  return db
    .all<Omit<FormSubmission, "data"> & { data: string }>(
      `SELECT s.id, c.id AS contact_id, s.created_at, s.data, m.name AS source_campaign_name,
         coalesce(nullif(${contactName("c")}, ''), s.contact_name) AS contact_name
       FROM form_submissions s LEFT JOIN contacts c ON c.id = s.contact_id AND c.deleted_at IS NULL
       LEFT JOIN campaigns m ON m.id = s.campaign_id
       WHERE s.form_id = ? AND s.deleted_at IS NULL ORDER BY s.created_at DESC, s.id DESC LIMIT ${MAX_SUBMISSIONS}`,
      formId,
    )
    .map((row) => ({ ...row, data: JSON.parse(row.data) }));
}
