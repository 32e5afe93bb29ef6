/** Campaigns by e-mail and text, the Resend account that their mail goes out through, and lead forms. */
import type { Area } from "../area.ts";
import { campaignSteps, campaignTables } from "./schema.ts";

export const campaigns: Area = {
  steps: campaignSteps,
  tables: campaignTables,
};
