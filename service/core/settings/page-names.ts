/**
 * Manages the name ("slug") that an account has in the addresses of its public pages. An account keeps its former names too,
 * because they are printed on cards and linked from websites.
 */
import { z } from "zod";
import { text } from "../http/read.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { time } from "../store/values.ts";

export const slugText = text(100)
  .trim()
  .toLowerCase()
  .regex(/^[a-z0-9][a-z0-9-]{2,31}$/, "takes 3-32 lowercase letters, numbers, or dashes");

/** The names of an account as backups contain them. `left_at` is null for the present one. */
export const pageNames = z
  .array(z.object({ slug: slugText, left_at: time.nullable() }))
  .max(100, "holds more than 100 names");
type PageName = z.output<typeof pageNames>[number];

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

export const readPageNames = ({ directory }: Service, id: string): PageName[] =>
  directory.all<PageName>(
    `SELECT slug, NULL AS left_at FROM identities WHERE id = ?1 AND slug IS NOT NULL
     UNION ALL SELECT slug, left_at FROM former_slugs WHERE user_id = ?1`,
    id,
  );

/**
 * Gives the account the names of its backup that nobody else has, so that links to its pages go on working. If it has a
 * present name already, that one stays, and the others count as former ones.
 */
export function restorePageNames(service: Service, id: string, names: PageName[]): void {
  const { directory, now } = service;
  directory.transaction(() => {
    for (const { slug, left_at } of names) {
      if (slug === "manage" || accountBySlug(service, slug)) continue;
      const isPresent =
        left_at === null &&
        directory.run("UPDATE identities SET slug = ? WHERE id = ? AND slug IS NULL", slug, id) > 0;
      if (isPresent) continue;
      const leftAt = left_at ?? now().toISOString();
      directory.run("INSERT INTO former_slugs VALUES (?, ?, ?)", slug, id, leftAt);
    }
    dropOldestSlugs(service, id);
  });
}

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
    dropOldestSlugs(service, id);
    directory.run("UPDATE identities SET slug = ? WHERE id = ?", slug, id);
  });
}

const dropOldestSlugs = ({ directory }: Service, id: string): unknown =>
  directory.run(
    `DELETE FROM former_slugs WHERE user_id = ?1 AND slug NOT IN (
       SELECT slug FROM former_slugs WHERE user_id = ?1 ORDER BY left_at DESC LIMIT ${MAX_FORMER_SLUGS})`,
    id,
  );
