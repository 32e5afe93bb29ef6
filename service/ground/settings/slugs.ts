/** Names as public addresses have them. */
import { foldText } from "../../../domain/text.ts";

const LONGEST = 32;

export const slugOf = (name: string): string =>
  foldText(name)
    .replace(/[^a-z0-9]+/g, "-")
    .slice(0, LONGEST)
    .replace(/^-|-$/g, "");

/** The name's own one, or with the first number that makes it free. */
export function freeSlug(name: string, isTaken: (slug: string) => boolean): string {
  for (let number = 1; ; number++) {
    const end = number > 1 ? `-${number}` : "";
    const slug =
      slugOf(name)
        .slice(0, LONGEST - end.length)
        .replace(/-$/, "") + end;
    if (!isTaken(slug)) return slug;
  }
}
