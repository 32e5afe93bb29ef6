/** What the first-run wizard and the home screen make of the account's setup list. */
import type { SetupChecklist, SetupChecklistItem } from "../../../domain/api/onboarding.ts";
import { apiClient } from "../../api/client.ts";
import { pageExists } from "../../stores/pages.ts";

/** Fails when the service could not be asked. */
export async function loadSetupSteps(): Promise<SetupChecklistItem[]> {
  const { items, capabilities }: SetupChecklist = await apiClient.dashboard.setupChecklist();
  if (items.length === 0 && !capabilities) throw new Error("The account service can't be reached.");
  // A newer service may know steps for which this program has no page.
  return items.filter((item) => pageExists(item.href));
}

/** Found done, or ticked by the user. */
export const isSettled = ({ done, checked }: SetupChecklistItem): boolean => done || checked;
