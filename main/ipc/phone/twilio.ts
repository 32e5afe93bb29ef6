/** Handles the Twilio account whose token is stored only on this computer. */
import { twilio } from "../../../bridge/contract/phone.ts";
import type { Credentials } from "../../../shell/shell.ts";
import {
  disconnectTwilio,
  getTwilioStatus,
  refreshTwilioStatus,
  saveTwilioCredentials,
  verifyTwilioCredentials,
} from "../../account/device-twilio.ts";
import { type Endpoint, serve } from "../endpoint.ts";

export function registerTwilioHandlers(endpoint: Endpoint, credentials: Credentials): void {
  serve(endpoint, twilio, {
    status: () => getTwilioStatus(credentials),
    refreshStatus: () => refreshTwilioStatus(credentials),
    saveCredentials: (sid, token, from) => saveTwilioCredentials(credentials, sid, token, from),
    verifyCredentials: verifyTwilioCredentials,
    disconnect: () => disconnectTwilio(credentials),
  });
}
