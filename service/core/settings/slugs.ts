/** Converts names to slugs, the form for public addresses: "Ott Joinery" becomes "ott-joinery". */
import { foldText } from "../../../domain/text.ts";

const MAX_LENGTH = 32;

export const slugOf = (name: string): string =>
  foldText(name)
    .replace(/[^a-z0-9]+/g, "-")
    .slice(0, MAX_LENGTH)
    .replace(/^-|-$/g, "");

/** Returns the slug of a name. If that is taken, adds the first number that makes it free: "ott-joinery-2". */
export function freeSlug(name: string, isTaken: (slug: string) => boolean): string {
  for (let number = 1; ; number++) {
    const end = number > 1 ? `-${number}` : "";
    const slug =
      slugOf(name)
        .slice(0, MAX_LENGTH - end.length)
        .replace(/-$/, "") + end;
    if (!isTaken(slug)) return slug;
  }
}
