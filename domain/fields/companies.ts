/** See `table.ts`. */
import type { FileTable } from "./table.ts";

/** A middle dot in a header matches a space, an underscore, a hyphen or nothing. */
export const COMPANY_FIELDS = {
  name: {
    title: "Company name",
    type: "name",
    headers: "company, company·name, name, organization, business",
    printed: false,
  },
  industry: { title: "Industry", type: "line", headers: "industry", printed: true },
  website: {
    title: "Website",
    type: "line",
    headers: "website, web, url, domain, company·domain·name",
    printed: true,
  },
  city: { title: "City", type: "line", headers: "city", printed: true },
  state: {
    title: "State / Province",
    type: "line",
    headers: "state, province, region",
    printed: false,
  },
  country: { title: "Country", type: "line", headers: "country, country/region", printed: false },
  notes: {
    title: "Notes",
    type: "text",
    maxLength: 200_000,
    headers: "note, notes, comment, comments, remark, remarks",
    printed: false,
  },
} as const satisfies FileTable;
