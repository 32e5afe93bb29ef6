/** Finds or makes the tag that a typed name means. */
import { TAG_COLORS } from "../../domain/tag-colors.ts";
import { apiClient } from "../api/client.ts";
import { findTagByName, type Tag } from "../ui/tags.ts";

/** When creating fails, a tag of that name that exists by then will do. */
export async function createOrFindTag(name: string, color: string): Promise<Tag> {
  try {
    return await apiClient.tags.create({ name, color });
  } catch (failure) {
    const existing = findTagByName(await apiClient.tags.list(), name);
    if (existing) return existing;
    throw failure;
  }
}

/** The chosen tags with the one that a typed name means. */
export async function addTagByName(
  text: string,
  allTags: readonly Tag[],
  selected: Tag[],
): Promise<Tag[]> {
  const name = text.trim();
  if (!name) return selected;
  const tag = findTagByName(allTags, name) ?? (await createOrFindTag(name, TAG_COLORS.neutral));
  return selected.some(({ id }) => id === tag.id) ? selected : [...selected, tag];
}

/** Commas part them, as they do while one types. */
export const tagNamesIn = (text: string): string[] =>
  text.split(",").flatMap((name) => name.trim() || []);
