/** Schemas for requests about companies. */
import { COMPANY_FIELDS } from "../../domain/fields/companies.ts";
import { bodiesOf } from "../ground/records/request-schemas.ts";

export const { created: newCompany, patch: companyPatch } = bodiesOf(COMPANY_FIELDS);
