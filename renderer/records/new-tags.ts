/** Finds or creates tags by name. */
import { TAG_COLORS } from "../../domain/tag-colors.ts";
import { apiClient } from "../api/client.ts";
import { findTagByName, type Tag } from "../ui/tags.ts";

/** If creating fails, looks for a tag of that name: somebody else may have just created it. */
export async function createOrFindTag(name: string, color: string): Promise<Tag> {
  try {
    return await apiClient.tags.create({ name, color });
  } catch (failure) {
    const existing = findTagByName(await apiClient.tags.list(), name);
    if (existing) return existing;
    throw failure;
  }
}

/** Adds the tag with the typed name to the selected ones. */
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

export const tagNamesIn = (text: string): string[] =>
  text.split(",").flatMap((name) => name.trim() || []);
