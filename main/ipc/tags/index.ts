import type { Endpoint } from "../endpoint.ts";
import { registerActivityHandlers } from "./activity.ts";
import { registerCustomFieldsHandlers } from "./custom-fields.ts";
import { registerSavedViewsHandlers } from "./saved-views.ts";
import { registerTagHandlers } from "./tags.ts";

export function registerTagsHandlers(endpoint: Endpoint): void {
  registerTagHandlers(endpoint);
  registerActivityHandlers(endpoint);
  registerCustomFieldsHandlers(endpoint);
  registerSavedViewsHandlers(endpoint);
}
