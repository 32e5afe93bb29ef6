/**
 * The fields by which a patch differs from what is stored, or null when it changes nothing: a request that is repeated
 * after a lost reply must not tell the log, webhooks and workflows twice.
 */
export function changesOf<Patch extends object>(before: object, patch: Patch): Patch | null {
  const stored = before as Record<string, unknown>;
  const changes = Object.entries(patch).filter(
    ([name, value]) => value !== undefined && value !== stored[name],
  );
  return changes.length > 0 ? (Object.fromEntries(changes) as Patch) : null;
}
