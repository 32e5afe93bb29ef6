import type { Endpoint } from "../endpoint.ts";
import { registerAddressesHandlers } from "./addresses.ts";
import { registerRecentlyDeletedHandlers } from "./recently-deleted.ts";

export function registerRecordsHandlers(endpoint: Endpoint): void {
  registerAddressesHandlers(endpoint);
  registerRecentlyDeletedHandlers(endpoint);
}
