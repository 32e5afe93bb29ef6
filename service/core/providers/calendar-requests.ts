/** Sends requests to calendar providers, and turns their errors into ours. */
import type { RefusalCode } from "../../../domain/errors.ts";
import { refuse } from "../refusal.ts";

interface CalendarProvider {
  /** The provider's name at the start of a sentence: "Google Calendar". */
  calendar: string;
  failed: RefusalCode;
  signedOut: RefusalCode;
  signIn: string;
}

const TIMEOUT_MS = 20_000;

export function calendarRequests(
  { calendar, failed, signedOut, signIn }: CalendarProvider,
  accessToken: () => Promise<string>,
) {
  return {
    async ask(
      method: string,
      address: string,
      body?: object,
      headers: Record<string, string> = {},
    ): Promise<Response> {
      return fetch(address, {
        method,
        signal: AbortSignal.timeout(TIMEOUT_MS),
        headers: {
          authorization: `Bearer ${await accessToken()}`,
          ...headers,
          ...(body && { "content-type": "application/json" }),
        },
        body: body && JSON.stringify(body),
      }).catch((error: Error) => {
        console.error(`[calendar] ${calendar}:`, error.message);
        throw refuse(failed, `${calendar} can't be reached. It will be tried again.`);
      });
    },

    async read(response: Response): Promise<unknown> {
      const { ok, status } = response;
      if (ok) return status === 204 ? null : response.json();
      console.error(`[calendar] ${calendar}:`, status, (await response.text()).slice(0, 500));
      if (status === 401) throw refuse(signedOut, signIn);
      throw refuse(failed, `${calendar} didn't take this. It will be tried again.`, {
        // The error concerns only this event, so others can still be sent.
        final: [400, 409, 412, 413, 422].includes(status),
      });
    },
  };
}
