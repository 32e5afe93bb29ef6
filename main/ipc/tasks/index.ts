import type { Endpoint } from "../endpoint.ts";
import { registerNotesHandlers } from "./notes.ts";
import { registerTaskHandlers } from "./tasks.ts";

export function registerTasksHandlers(endpoint: Endpoint): void {
  registerTaskHandlers(endpoint);
  registerNotesHandlers(endpoint);
}
