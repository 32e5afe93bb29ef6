import { apiClient } from "../../api/client.ts";
import { usePhoneStore } from "../../stores/phone.ts";
import { lookUpCaller } from "./caller.ts";

/** Loads the calls on hold. After a reload or a lost reply, only the service knows them. */
export async function loadHeldCalls(): Promise<void> {
  const waiting = await apiClient.voice.held().catch(() => []);
  for (const { hold_id: holdId, phone_number: remoteNumber, since, max_hold_seconds } of waiting) {
    const known = await lookUpCaller(remoteNumber);
    const held = {
      ...{ holdId, remoteNumber, ...known },
      since: Date.parse(since),
      maxSeconds: max_hold_seconds,
    };
    usePhoneStore.setState((now) =>
      now.held.some((call) => call.holdId === holdId) ? {} : { held: [...now.held, held] },
    );
  }
}
