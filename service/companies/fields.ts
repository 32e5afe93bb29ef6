/** Schemas for requests about companies. */
import { COMPANY_FIELDS } from "../../domain/fields/companies.ts";
import { requestSchemas } from "../core/records/request-schemas.ts";

export const { created: newCompany, patch: companyPatch } = requestSchemas(COMPANY_FIELDS);
