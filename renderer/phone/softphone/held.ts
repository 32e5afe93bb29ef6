import { apiClient } from "../../api/client.ts";
import { usePhoneStore } from "../../stores/phone.ts";
import { lookUpCaller } from "./caller.ts";

/** After a reload, or an answer that got lost, only the service knows who waits. */
export async function findHeld(): Promise<void> {
  const waiting = await apiClient.voice.held().catch(() => []);
  for (const { hold_id: holdId, phone_number: remoteNumber, since, max_hold_seconds } of waiting) {
    const known = await lookUpCaller(remoteNumber);
    const held = {
      ...{ holdId, remoteNumber, ...known },
      since: Date.parse(since),
      maxSeconds: max_hold_seconds,
    };
    usePhoneStore.setState((now) =>
      now.held.some((one) => one.holdId === holdId) ? {} : { held: [...now.held, held] },
    );
  }
}
