/** The tags chosen in a field. New ones count as chosen while they are being created. */
import { useRef, useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../api/client.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { createQueue } from "../ui/queue.ts";
import { findTagByName, type Tag } from "../ui/tags.ts";
import { useLoad } from "../ui/use-load.ts";
import { createOrFindTag } from "./new-tags.ts";

export type NewTag = Pick<Tag, "name" | "color">;

interface TagChoiceProps {
  /** The tags that the page has loaded already. */
  allTags: readonly Tag[];
  value: readonly Tag[];
  onChange: (tags: Tag[]) => void;
}

export function useTagChoice(props: TagChoiceProps) {
  const { known, addKnown } = useKnownTags(props.allTags);
  const [pendingTags, setPendingTags] = useState<readonly NewTag[]>([]);
  const [inTurn] = useState(createQueue);
  /** The user may choose other tags while one is being created. */
  const latest = useRef(props);
  latest.current = props;

  function change(edit: (tags: readonly Tag[]) => Tag[]) {
    const value = edit(latest.current.value);
    latest.current = { ...latest.current, value };
    latest.current.onChange(value);
  }
  function choose(tag: Tag) {
    const isChosen = latest.current.value.some(({ id }) => id === tag.id);
    if (!isChosen) change((tags) => [...tags, tag]);
  }
  /** Returns whether the tag was created and chosen. */
  async function create(tag: NewTag): Promise<boolean> {
    setPendingTags((all) => [...all, tag]);
    try {
      const created = await inTurn(() => createOrFindTag(tag.name, tag.color));
      addKnown(created);
      choose(created);
      return true;
    } catch (failure) {
      const description = `“${tag.name}”: ${cleanErrorMessage(failure)}`;
      toast.error("Could not create that tag.", { description });
      return false;
    } finally {
      setPendingTags((all) => all.filter((pending) => pending !== tag));
    }
  }

  return {
    known,
    pendingTags,
    choose,
    remove: ({ id }: Tag) => change((tags) => tags.filter((tag) => tag.id !== id)),
    /** Chooses a tag by name, and creates it if needed. */
    async chooseNamed(name: string, color: string): Promise<boolean> {
      const existing = findTagByName(known, name);
      if (existing) choose(existing);
      return existing || findTagByName(pendingTags, name) ? true : create({ name, color });
    },
    /** Resolves once all tags are created. */
    whenCreated: () => inTurn(async () => {}),
  };
}

/** The page's tags, and then the account's others. Only the page's if loading fails. */
function useKnownTags(allTags: readonly Tag[]) {
  const account = useLoad(() => apiClient.tags.list(), []);
  const [created, setCreated] = useState<Tag[]>([]);
  const byId = new Map<string, Tag>();
  for (const tag of [
    ...allTags,
    ...(account.state === "loaded" ? account.value : []),
    ...created,
  ]) {
    if (!byId.has(tag.id)) byId.set(tag.id, tag);
  }
  return {
    known: [...byId.values()],
    addKnown: (tag: Tag) => setCreated((tags) => [...tags, tag]),
  };
}
