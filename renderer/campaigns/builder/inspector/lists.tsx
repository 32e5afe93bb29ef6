/** The blocks that hold a list: logos, links to social sites, and figures. */
import { Plus, X } from "lucide-react";
import type { ReactNode } from "react";
import type { Logo, SocialLink, Stat } from "../../../../domain/letter/letter.ts";
import { IconButton } from "../../../ui/button.tsx";
import { CardAction } from "../../../ui/card.tsx";
import { SelectInput, TextInput } from "../../../ui/input.tsx";
import { asText, type PropName, typedInto, useBlockForm } from "./form.ts";

const PLATFORMS = [
  "twitter",
  "instagram",
  "facebook",
  "linkedin",
  "youtube",
  "tiktok",
  "website",
] as const;

interface EntriesProps<Entry> {
  name: PropName;
  /** What one of them is called. */
  word: string;
  /** On the button. */
  add: string;
  added: Entry;
  most?: number;
  children: (entry: Entry, set: (change: Partial<Entry>) => void) => ReactNode;
}

function Entries<Entry extends object>(props: EntriesProps<Entry>) {
  const { name, word, add, added, most = Number.POSITIVE_INFINITY, children } = props;
  const form = useBlockForm();
  const stored = form.props[name];
  const entries: Entry[] = Array.isArray(stored) ? stored : [];
  const set = (list: Entry[]) => form.patch({ [name]: list });
  return (
    <div className="flex flex-col gap-4">
      {entries.map((entry, at) => (
        <fieldset key={at} className="flex flex-col gap-1.5">
          <legend className="float-left flex h-7 w-full items-center justify-between font-medium text-second text-small">
            {word} {at + 1}
            {form.editable && (
              <IconButton
                icon={X}
                size={28}
                className="-mr-1.5"
                label={`Remove ${word.toLowerCase()} ${at + 1}`}
                onClick={() => set(entries.toSpliced(at, 1))}
              />
            )}
          </legend>
          {children(entry, (change) => set(entries.with(at, { ...entry, ...change })))}
        </fieldset>
      ))}
      {form.editable && entries.length < most && (
        <span className="-ml-1.5">
          <CardAction icon={Plus} onClick={() => set([...entries, added])}>
            {add}
          </CardAction>
        </span>
      )}
    </div>
  );
}

interface EntryFieldProps<Entry> {
  entry: Entry;
  set: (change: Partial<Entry>) => void;
  name: keyof Entry & string;
  placeholder: string;
}

const EntryField = <Entry,>({ entry, set, name, placeholder }: EntryFieldProps<Entry>) => (
  <TextInput
    aria-label={placeholder}
    placeholder={placeholder}
    value={asText(entry[name])}
    {...typedInto(name, (change) => set(change as Partial<Entry>))}
  />
);

export const Logos = () => (
  <Entries<Logo> name="logos" word="Logo" add="Add logo" added={{ src: "", alt: "", url: "" }}>
    {(entry, set) => (
      <>
        <EntryField {...{ entry, set }} name="src" placeholder="Logo image URL" />
        <EntryField {...{ entry, set }} name="alt" placeholder="Alt text" />
        <EntryField {...{ entry, set }} name="url" placeholder="Click-through URL (optional)" />
      </>
    )}
  </Entries>
);

export const SocialLinks = () => (
  <Entries<SocialLink>
    name="links"
    word="Link"
    add="Add link"
    added={{ platform: "twitter", url: "https://" }}
  >
    {(entry, set) => (
      <>
        <SelectInput
          aria-label="Site"
          value={entry.platform}
          onChange={({ target }) => set({ platform: target.value })}
        >
          {[...new Set([...PLATFORMS, entry.platform])].map((name) => (
            <option key={name}>{name}</option>
          ))}
        </SelectInput>
        <EntryField {...{ entry, set }} name="url" placeholder="Address" />
      </>
    )}
  </Entries>
);

export const Stats = () => (
  <Entries<Stat>
    name="stats"
    word="Number"
    add="Add a number"
    added={{ label: "", value: "", change: "" }}
    most={4}
  >
    {(entry, set) => (
      <>
        <EntryField {...{ entry, set }} name="value" placeholder="$1.1M" />
        <EntryField {...{ entry, set }} name="label" placeholder="Average price" />
        <EntryField {...{ entry, set }} name="change" placeholder="+2.4% (optional)" />
      </>
    )}
  </Entries>
);
