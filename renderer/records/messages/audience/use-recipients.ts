/** Loads the ids of the contacts that a bulk message reaches. */
import { useMemo } from "react";
import type { Audience, Channel } from "../../../../domain/audience.ts";
import { apiClient } from "../../../api/client.ts";
import { type Load, useLoad } from "../../../ui/use-load.ts";

export interface Recipients {
  load: Load<string[]>;
  /** Empty while loading. */
  ids: readonly string[];
}

const NOBODY: readonly string[] = [];

export function useRecipients(channel: Channel, audience: Audience): Recipients {
  // Memoised, because there may be 50,000 ids: too many to serialise on each render.
  const key = useMemo(() => JSON.stringify(audience), Object.values(audience));
  const load = useLoad(() => apiClient.contacts.audience(channel, audience), [channel, key]);
  return { load, ids: load.state === "loaded" ? load.value : NOBODY };
}
