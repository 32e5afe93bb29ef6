/** Schemas for requests about deals. */
import { DEAL_FIELDS } from "../../domain/fields/deals.ts";
import { bodiesOf } from "../ground/records/request-schemas.ts";

export const { created: newDeal, patch: dealPatch } = bodiesOf(DEAL_FIELDS);
