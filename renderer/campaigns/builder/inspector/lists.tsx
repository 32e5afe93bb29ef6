/** The settings of blocks that contain a list: logos, social links and market figures. */
import { Plus, X } from "lucide-react";
import type { ReactNode } from "react";
import type { Logo, SocialLink, Stat } from "../../../../domain/email-design/design.ts";
import { IconButton } from "../../../ui/button.tsx";
import { CardAction } from "../../../ui/card.tsx";
import { SelectInput, TextInput } from "../../../ui/input.tsx";
import { asText, inputHandlers, type PropName, useBlockForm } from "./form.ts";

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
  noun: string;
  addLabel: string;
  newEntry: Entry;
  maxEntries?: number;
  children: (entry: Entry, set: (change: Partial<Entry>) => void) => ReactNode;
}

function Entries<Entry extends object>(props: EntriesProps<Entry>) {
  const { name, noun, addLabel, newEntry, maxEntries = Number.POSITIVE_INFINITY, children } = props;
  const form = useBlockForm();
  const stored = form.props[name];
  const entries: Entry[] = Array.isArray(stored) ? stored : [];
  const set = (list: Entry[]) => form.patch({ [name]: list });
  return (
    <div className="flex flex-col gap-4">
      {entries.map((entry, at) => (
        <fieldset key={at} className="flex flex-col gap-1.5">
          <legend className="float-left flex h-7 w-full items-center justify-between font-medium text-second text-small">
            {noun} {at + 1}
            {form.editable && (
              <IconButton
                icon={X}
                size={28}
                className="-mr-1.5"
                label={`Remove ${noun.toLowerCase()} ${at + 1}`}
                onClick={() => set(entries.toSpliced(at, 1))}
              />
            )}
          </legend>
          {children(entry, (change) => set(entries.with(at, { ...entry, ...change })))}
        </fieldset>
      ))}
      {form.editable && entries.length < maxEntries && (
        <span className="-ml-1.5">
          <CardAction icon={Plus} onClick={() => set([...entries, newEntry])}>
            {addLabel}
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
    {...inputHandlers(name, (change) => set(change as Partial<Entry>))}
  />
);

export const Logos = () => (
  <Entries<Logo>
    name="logos"
    noun="Logo"
    addLabel="Add logo"
    newEntry={{ src: "", alt: "", url: "" }}
  >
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
    noun="Link"
    addLabel="Add link"
    newEntry={{ platform: "twitter", url: "https://" }}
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
    noun="Number"
    addLabel="Add a number"
    newEntry={{ label: "", value: "", change: "" }}
    maxEntries={4}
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
