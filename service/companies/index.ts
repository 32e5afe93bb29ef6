/** The endpoints of companies. */
import { z } from "zod";
import type { CompanyDetailReply, CompanyReply } from "../../domain/api/companies.ts";
import type { Area } from "../area.ts";
import { line, prose, readBody, text } from "../http/read.ts";
import { addressRoutes } from "../records/addresses.ts";
import { recycleRoutes } from "../records/routes.ts";
import { customFieldValuesOf, fieldValues } from "../tags/custom-fields.ts";
import { tagsOf } from "../tags/tags.ts";
import {
  companyAddresses,
  companyById,
  companyKind,
  createCompany,
  updateCompany,
} from "./companies.ts";
import { companySteps, companyTables } from "./schema.ts";

const newCompany = z.object({
  name: text(500).trim().min(1, "is missing"),
  industry: line(),
  website: line(),
  city: line(),
  state: line(),
  country: line(),
  notes: prose(200_000),
  custom_fields: fieldValues.optional(),
});
const companyPatch = newCompany.partial();

export const companies: Area = {
  steps: companySteps,
  tables: companyTables,
  routes(app) {
    recycleRoutes(app, companyKind, { name: "name", detail: "coalesce(industry, city)" });
    addressRoutes(app, companyAddresses);

    app.post("/companies", async (c) => {
      const fields = await readBody(c, newCompany);
      const company = c.var.account.write((tx) => createCompany(tx, fields));
      return c.json({ company } satisfies CompanyReply, 201);
    });

    app.get("/companies/:id", (c) => {
      const { account } = c.var;
      const id = c.req.param("id");
      const company = {
        ...companyById(account, id),
        tags: tagsOf(account, "companies", id),
        custom_fields: customFieldValuesOf(account, id),
      };
      return c.json({ company } satisfies CompanyDetailReply);
    });

    app.patch("/companies/:id", async (c) => {
      const patch = await readBody(c, companyPatch);
      const company = c.var.account.write((tx) => updateCompany(tx, c.req.param("id"), patch));
      return c.json({ company } satisfies CompanyReply);
    });
  },
};
