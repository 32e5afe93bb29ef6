/** Schemas for requests about deals. */
import { DEAL_FIELDS } from "../../domain/fields/deals.ts";
import { requestSchemas } from "../core/records/request-schemas.ts";

export const { created: newDeal, patch: dealPatch } = requestSchemas(DEAL_FIELDS);
