import type { SetupChecklist, SetupChecklistItem } from "../../../domain/api/onboarding.ts";
import { apiClient } from "../../api/client.ts";
import { pageExists } from "../../stores/pages.ts";

/** Throws if the service can't be reached. */
export async function loadSetupSteps(): Promise<SetupChecklistItem[]> {
  const { items, capabilities }: SetupChecklist = await apiClient.dashboard.setupChecklist();
  if (items.length === 0 && !capabilities) throw new Error("The account service can't be reached.");
  // A newer service may return steps for which this program has no page.
  return items.filter((item) => pageExists(item.href));
}

/** True if the service has detected the step as done, or the user has ticked it. */
export const isCompleted = ({ done, checked }: SetupChecklistItem): boolean => done || checked;
