/** See `table.ts`. */
import type { FileTable } from "./table.ts";

/** Headers work as in `companies.ts`. Files have value, stage, contact and company in special columns. */
export const DEAL_FIELDS = {
  title: {
    title: "Deal name",
    type: "name",
    headers: "title, deal, deal·name, name, opportunity, opportunity·name, job, project",
    printed: false,
  },
  value_cents: { title: "Value", type: "money", headers: null, printed: true },
  stage_id: { title: "Stage", type: "link", headers: null, printed: true },
  /** The position in the stage, from 0. The default is the end. */
  position: { title: "Place", type: "count", headers: null, printed: false },
  contact_id: { title: "Contact", type: "link", headers: null, printed: true },
  company_id: { title: "Company", type: "link", headers: null, printed: true },
  close_date: {
    title: "Close date",
    type: "day or time",
    headers: "close·date, expected·close, expected·close·date, closing·date, due",
    printed: true,
  },
  notes: {
    title: "Notes",
    type: "text",
    maxLength: 200_000,
    headers: "note, notes, comment, comments, remark, remarks",
    printed: false,
  },
  lost_reason: {
    title: "Lost reason",
    type: "text",
    maxLength: 2_000,
    headers: null,
    printed: false,
  },
} as const satisfies FileTable;
