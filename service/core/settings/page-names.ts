/**
 * Manages the name ("slug") that an account has in the addresses of its public pages. An account keeps its former names too,
 * because they are printed on cards and linked from websites.
 */
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";

const MAX_FORMER_SLUGS = 5;

export function accountBySlug({ directory }: Service, slug: string): string | undefined {
  return directory.get<{ id: string }>(
    `SELECT id FROM identities WHERE slug = ?1
     UNION ALL SELECT user_id FROM former_slugs WHERE slug = ?1`,
    slug.toLowerCase(),
  )?.id;
}

/** "manage" counts as taken, because guests manage their bookings at that address. */
export const isSlugTaken = (service: Service, id: string, slug: string): boolean =>
  slug === "manage" || (accountBySlug(service, slug) ?? id) !== id;

export function setSlug(service: Service, id: string, slug: string): void {
  if (isSlugTaken(service, id, slug)) {
    throw refuse("CONFLICT", "Someone else has this name already. Try another.");
  }
  const { directory, now } = service;
  directory.transaction(() => {
    directory.run("DELETE FROM former_slugs WHERE slug = ?", slug);
    directory.run(
      `INSERT INTO former_slugs SELECT slug, id, ? FROM identities
       WHERE id = ? AND slug IS NOT NULL AND slug <> ?`,
      now().toISOString(),
      id,
      slug,
    );
    directory.run(
      `DELETE FROM former_slugs WHERE user_id = ?1 AND slug NOT IN (
         SELECT slug FROM former_slugs WHERE user_id = ?1 ORDER BY left_at DESC LIMIT ${MAX_FORMER_SLUGS})`,
      id,
    );
    directory.run("UPDATE identities SET slug = ? WHERE id = ?", slug, id);
  });
}
