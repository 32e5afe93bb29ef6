/** The ids of those whom a message to many reaches. */
import { useMemo } from "react";
import type { Audience, Channel } from "../../../../domain/audience.ts";
import { apiClient } from "../../../api/client.ts";
import { type Load, useLoad } from "../../../ui/use-load.ts";

export interface Recipients {
  load: Load<string[]>;
  /** None while they load. */
  ids: readonly string[];
}

const NOBODY: readonly string[] = [];

export function useRecipients(channel: Channel, audience: Audience): Recipients {
  // It may name 50,000 people: too many to be compared whenever something is drawn.
  const key = useMemo(() => JSON.stringify(audience), Object.values(audience));
  const load = useLoad(() => apiClient.contacts.audience(channel, audience), [channel, key]);
  return { load, ids: load.state === "loaded" ? load.value : NOBODY };
}
