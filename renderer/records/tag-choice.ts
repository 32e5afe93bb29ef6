/** The tags chosen in a field. New ones count as chosen while they are still being made. */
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
  /** Those that the page knows. */
  allTags: readonly Tag[];
  value: readonly Tag[];
  onChange: (tags: Tag[]) => void;
}

export function useTagChoice(props: TagChoiceProps) {
  const { known, learn } = useKnownTags(props.allTags);
  const [making, setMaking] = useState<readonly NewTag[]>([]);
  const [inTurn] = useState(createQueue);
  /** Others may be chosen while one is made. */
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
  /** Returns whether it is chosen in the end. */
  async function create(tag: NewTag): Promise<boolean> {
    setMaking((all) => [...all, tag]);
    try {
      const made = await inTurn(() => createOrFindTag(tag.name, tag.color));
      learn(made);
      choose(made);
      return true;
    } catch (failure) {
      const description = `“${tag.name}”: ${cleanErrorMessage(failure)}`;
      toast.error("Could not create that tag.", { description });
      return false;
    } finally {
      setMaking((all) => all.filter((one) => one !== tag));
    }
  }

  return {
    known,
    making,
    choose,
    remove: ({ id }: Tag) => change((tags) => tags.filter((tag) => tag.id !== id)),
    /** By its name, whether it exists or not. */
    async chooseNamed(name: string, color: string): Promise<boolean> {
      const existing = findTagByName(known, name);
      if (existing) choose(existing);
      return existing || findTagByName(making, name) ? true : create({ name, color });
    },
    /** Resolves when none is being made any more. */
    settled: () => inTurn(async () => {}),
  };
}

/** The page's tags, then those of the account that it didn't give; without an answer the page's alone. */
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
    learn: (tag: Tag) => setCreated((tags) => [...tags, tag]),
  };
}
