/** Texts, their templates, and the numbers that want none. */
import type { Endpoint } from "../endpoint.ts";
import { registerOptOutHandlers } from "./opt-outs.ts";
import { registerSmsHandlers } from "./sms.ts";
import { registerTemplateHandlers } from "./templates.ts";

export function registerTextsHandlers(endpoint: Endpoint): void {
  registerSmsHandlers(endpoint);
  registerTemplateHandlers(endpoint);
  registerOptOutHandlers(endpoint);
}
