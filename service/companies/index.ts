/** The endpoints of companies. */
import type { CompanyDetailReply, CompanyReply } from "../../domain/api/companies.ts";
import type { Area } from "../core/area.ts";
import { readBody } from "../core/http/read.ts";
import { addressRoutes } from "../core/records/addresses.ts";
import { recycleRoutes } from "../core/records/routes.ts";
import { customFieldValuesOf } from "../tags/custom-values.ts";
import {
  companyAddresses,
  companyKind,
  createCompany,
  loadCompany,
  updateCompany,
} from "./companies.ts";
import { companyPatch, newCompany } from "./fields.ts";
import { companyMigrations, companyTables } from "./schema.ts";

export const companies: Area = {
  migrations: companyMigrations,
  tables: companyTables,
  routes(app) {
    recycleRoutes(app, companyKind, {
      name: "name",
      detail: "coalesce(industry, city)",
      order: "searchable_text",
    });
    addressRoutes(app, companyAddresses);

    app.post("/companies", async (c) => {
      const fields = await readBody(c, newCompany);
      const { account } = c.var;
      const { id } = account.write((tx) => createCompany(tx, fields));
      return c.json({ company: loadCompany(account, id) } satisfies CompanyReply, 201);
    });

    app.get("/companies/:id", (c) => {
      const { account } = c.var;
      const id = c.req.param("id");
      const company = {
        ...loadCompany(account, id),
        custom_fields: customFieldValuesOf(account, id),
      };
      return c.json({ company } satisfies CompanyDetailReply);
    });

    app.patch("/companies/:id", async (c) => {
      const { before, ...patch } = await readBody(c, companyPatch);
      const { account } = c.var;
      const { id } = account.write((tx) => updateCompany(tx, c.req.param("id"), patch, before));
      return c.json({ company: loadCompany(account, id) } satisfies CompanyReply);
    });
  },
};
