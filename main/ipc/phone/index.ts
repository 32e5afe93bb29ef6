import type { Shell } from "../../../shell/shell.ts";
import type { Endpoint } from "../endpoint.ts";
import { registerCallsHandlers } from "./calls.ts";
import { registerDropsHandlers } from "./drops.ts";
import { registerNumbersHandlers } from "./numbers.ts";
import { registerTwilioHandlers } from "./twilio.ts";

export function registerPhoneHandlers(endpoint: Endpoint, shell: Pick<Shell, "credentials">): void {
  registerTwilioHandlers(endpoint, shell.credentials);
  registerNumbersHandlers(endpoint);
  registerCallsHandlers(endpoint);
  registerDropsHandlers(endpoint);
}
