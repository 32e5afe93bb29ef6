/**
 * A sender may rename its fields one day. A new contact would then have a name, but no way to reach the person, though
 * the post contains the email address or number under another name.
 */
import type { MappingAction } from "../../../domain/api/connections.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { listPayloadPaths, readPayloadPath } from "../../../domain/workflows/mapping.ts";
import { typedPhone } from "../../core/settings/country.ts";
import { addLeftover, type PostContext } from "./lenient-actions.ts";

/** Adds the addresses and numbers that the mapping doesn't find to the contact's note. */
export function keepRenamedFields(
  context: PostContext,
  { fields }: MappingAction,
  body: unknown,
): void {
  const isMissing = (field: string) => {
    const path = fields[field];
    return path !== undefined && readPayloadPath(body, path, { filters: true }) === undefined;
  };
  const lacksEmail = isMissing("email");
  const lacksPhone = isMissing("phone");
  if (!lacksEmail && !lacksPhone) return;
  const mapped = new Set(Object.values(fields));
  for (const path of listPayloadPaths(body)) {
    const value = readPayloadPath(body, path);
    if (typeof value !== "string" || mapped.has(path)) continue;
    const isAddress = lacksEmail && isEmailAddress(value);
    if (isAddress || (lacksPhone && typedPhone(context.tx, value))) {
      addLeftover(context, path, value);
    }
  }
}
