import type { Reach } from "../../domain/api/calendar.ts";
import { apiClient } from "../api/client.ts";
import { useLoad } from "../ui/use-load.ts";

/** Returns who can open the links to invoices and quotes. Until that is known, no warning is shown. */
export function useReach(): Reach {
  const site = useLoad(apiClient.documents.site, []);
  return site.state === "loaded" ? site.value.reach : "everybody";
}
