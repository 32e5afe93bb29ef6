/** The fields of a deal; `table.ts` tells what follows from them. */
import type { FileTable } from "./table.ts";

/** Headers as with companies. Files tell value, stage, contact and company in columns of their own. */
export const DEAL_FIELDS = {
  title: {
    title: "Deal name",
    type: "name",
    headers: "title, deal, deal·name, name, opportunity, opportunity·name, job, project",
    printed: false,
  },
  value_cents: { title: "Value", type: "money", headers: null, printed: true },
  stage_id: { title: "Stage", type: "link", headers: null, printed: true },
  /** Its place in the stage, from 0; left out, it goes last. */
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
    longest: 200_000,
    headers: "note, notes, comment, comments, remark, remarks",
    printed: false,
  },
  lost_reason: {
    title: "Lost reason",
    type: "text",
    longest: 2_000,
    headers: null,
    printed: false,
  },
} as const satisfies FileTable;
