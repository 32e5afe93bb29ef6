/** Links a record to at most one contact, one company and one deal, which the user finds by typing. */
import { Building2, Handshake, UserRound } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { HeldNote, SearchFailure, useHeldForm } from "./held-form.tsx";
import { SearchInput } from "./input.tsx";
import { MENU_ROW_CLASS } from "./menu.tsx";
import { ChipRemoveButton } from "./pill.tsx";
import { Suggestions } from "./suggestions.tsx";
import { useFirstChoice } from "./use-first-choice.ts";
import { useSearch } from "./use-search.ts";

export interface LinkedEntity {
  kind: "contact" | "company" | "deal";
  id: string;
  label: string;
  sublabel?: string;
  /** Linked along with it, such as the contact of a deal. */
  brings?: readonly LinkedEntity[];
}

export const LINK_ENTITY_KINDS = {
  contact: { icon: UserRound, noun: "Contact" },
  company: { icon: Building2, noun: "Company" },
  deal: { icon: Handshake, noun: "Deal" },
};

interface EntityLinkPickerProps {
  find: (text: string) => Promise<readonly LinkedEntity[]>;
  value: readonly LinkedEntity[];
  onChange: (value: LinkedEntity[]) => void;
  id?: string;
  "aria-describedby"?: string;
}

export function EntityLinkPicker(props: EntityLinkPickerProps) {
  const { find, value, onChange, ...field } = props;
  const [text, setText] = useState("");
  const [open, setOpen] = useState(false);
  const typed = text.trim();
  const search = useSearch(typed, async (text) => (text ? find(text) : []));
  const { isWaiting, error } = search;
  const isLinked = (entity: LinkedEntity) =>
    value.some(({ kind, id }) => kind === entity.kind && id === entity.id);
  const results = search.results.filter((entity) => !isLinked(entity)).slice(0, 10);
  const { input, isHeld } = useHeldForm(typed, () => setOpen(true));

  function pick(entity: LinkedEntity) {
    const picked = [...(entity.brings ?? []), entity];
    const kinds = picked.map(({ kind }) => kind);
    onChange([...value.filter(({ kind }) => !kinds.includes(kind)), ...picked]);
    setText("");
    setOpen(false);
  }
  const chooseFirst = useFirstChoice(isWaiting, () => results[0] && pick(results[0]));
  function onKeyDown(event: KeyboardEvent) {
    // Without a result, Enter submits the form, which then shows what is wrong.
    if (event.key !== "Enter" || !typed) return;
    if (error) search.retry();
    else if (!isWaiting && results.length === 0) return;
    event.preventDefault();
    chooseFirst(true);
  }

  return (
    <div className="flex flex-col gap-2">
      <Suggestions
        open={open && typed !== "" && (results.length > 0 || !isWaiting)}
        onClose={() => setOpen(false)}
        label="Results"
        field={
          <SearchInput
            placeholder="Search contacts, companies, deals"
            {...field}
            ref={input}
            value={text}
            autoComplete="off"
            onFocus={() => setOpen(true)}
            onKeyDown={onKeyDown}
            onChange={(event) => {
              setText(event.target.value);
              chooseFirst(false);
              setOpen(true);
            }}
          />
        }
      >
        {isHeld && !error && <HeldNote found={results.length > 0} />}
        {error && <SearchFailure error={error} />}
        {!isHeld && !error && results.length === 0 && (
          <p className="px-2 py-1.5 text-muted">Nothing matches “{typed}”.</p>
        )}
        {results.map((entity) => (
          <Result
            key={`${entity.kind}:${entity.id}`}
            entity={entity}
            replaces={value.some(({ kind }) => kind === entity.kind)}
            onPick={() => pick(entity)}
          />
        ))}
      </Suggestions>
      {value.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {value.map((entity) => (
            <Linked
              key={`${entity.kind}:${entity.id}`}
              entity={entity}
              onUnlink={() => onChange(value.filter((other) => other !== entity))}
            />
          ))}
        </div>
      )}
    </div>
  );
}

interface ResultProps {
  entity: LinkedEntity;
  replaces: boolean;
  onPick: () => void;
}

function Result({ entity, replaces, onPick }: ResultProps) {
  const { icon: Icon, noun } = LINK_ENTITY_KINDS[entity.kind];
  return (
    <button type="button" onClick={onPick} className={MENU_ROW_CLASS}>
      <Icon size={13} className="text-muted" />
      <span className="min-w-0 flex-1 truncate">
        {entity.label}
        {entity.sublabel && <span className="text-muted"> {entity.sublabel}</span>}
      </span>
      <span className="shrink-0 text-muted text-small">
        {replaces ? `replaces ${noun.toLowerCase()}` : noun}
      </span>
    </button>
  );
}

function Linked({ entity, onUnlink }: { entity: LinkedEntity; onUnlink: () => void }) {
  const { icon: Icon } = LINK_ENTITY_KINDS[entity.kind];
  return (
    <span className="inline-flex h-6.5 max-w-full items-center gap-1.5 rounded-full bg-fill pr-1 pl-2.5 font-medium text-second text-small">
      <Icon size={12} />
      <span className="truncate">{entity.label}</span>
      <ChipRemoveButton
        label={`Unlink ${entity.label}`}
        onClick={onUnlink}
        className="size-4.5! hover:bg-pressed"
      />
    </span>
  );
}
