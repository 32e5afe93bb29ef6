/** The ids of those whom a message to many reaches. */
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
  const load = useLoad(
    () => apiClient.contacts.audience(channel, audience),
    [channel, JSON.stringify(audience)],
  );
  return { load, ids: load.state === "there" ? load.value : NOBODY };
}
