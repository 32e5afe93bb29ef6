/** The blocks that hold a list: logos, links to social sites, and figures. */
import { Plus, X } from "lucide-react";
import type { ReactNode } from "react";
import type { Logo, SocialLink, Stat } from "../../../../domain/letter/letter.ts";
import { IconButton } from "../../../ui/button.tsx";
import { CardAction } from "../../../ui/card.tsx";
import { SelectInput, TextInput } from "../../../ui/input.tsx";
import { asText, type PropName, useBlockForm, wholeLink } from "./form.ts";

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

interface EntryFieldProps {
  name: string;
  value: unknown;
  onChange: (text: string) => void;
  placeholder: string;
}

const EntryField = ({ name, value, onChange, placeholder }: EntryFieldProps) => (
  <TextInput
    aria-label={placeholder}
    placeholder={placeholder}
    value={asText(value)}
    onChange={({ target }) => onChange(target.value)}
    onBlur={({ target }) => {
      const whole = wholeLink(name, target.value);
      if (whole !== target.value) onChange(whole);
    }}
  />
);

export const Logos = () => (
  <Entries<Logo> name="logos" word="Logo" add="Add logo" added={{ src: "", alt: "", url: "" }}>
    {({ src, alt, url }, set) => (
      <>
        <EntryField
          name="src"
          value={src}
          onChange={(src) => set({ src })}
          placeholder="Logo image URL"
        />
        <EntryField
          name="alt"
          value={alt}
          onChange={(alt) => set({ alt })}
          placeholder="Alt text"
        />
        <EntryField
          name="url"
          value={url}
          onChange={(url) => set({ url })}
          placeholder="Click-through URL (optional)"
        />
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
    {({ platform, url }, set) => (
      <>
        <SelectInput
          aria-label="Site"
          value={platform}
          onChange={({ target }) => set({ platform: target.value })}
        >
          {[...new Set([...PLATFORMS, platform])].map((name) => (
            <option key={name}>{name}</option>
          ))}
        </SelectInput>
        <EntryField name="url" value={url} onChange={(url) => set({ url })} placeholder="Address" />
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
    {({ value, label, change }, set) => (
      <>
        <EntryField
          name="value"
          value={value}
          onChange={(value) => set({ value })}
          placeholder="$1.1M"
        />
        <EntryField
          name="label"
          value={label}
          onChange={(label) => set({ label })}
          placeholder="Average price"
        />
        <EntryField
          name="change"
          value={change}
          onChange={(change) => set({ change })}
          placeholder="+2.4% (optional)"
        />
      </>
    )}
  </Entries>
);
