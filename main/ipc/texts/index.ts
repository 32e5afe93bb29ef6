import type { Endpoint } from "../endpoint.ts";
import { registerSmsHandlers } from "./sms.ts";
import { registerTemplateHandlers } from "./templates.ts";

export function registerTextsHandlers(endpoint: Endpoint): void {
  registerSmsHandlers(endpoint);
  registerTemplateHandlers(endpoint);
}
