/** The three kinds of custom audience: by tag, by the current filter, or selected by hand. */
import { useVirtualizer } from "@tanstack/react-virtual";
import { type ReactNode, useMemo, useRef, useState } from "react";
import type { PickedContact } from "../../../../bridge/contract/contacts.ts";
import type { Channel } from "../../../../domain/audience.ts";
import { smsPhoneOf } from "../../../../domain/phone.ts";
import { apiClient } from "../../../api/client.ts";
import { Checkbox } from "../../../ui/choice.tsx";
import { countOf } from "../../../ui/counts.ts";
import { SearchInput } from "../../../ui/input.tsx";
import { formatPhone } from "../../../ui/phone.ts";
import { matchesSearch, searchFor } from "../../../ui/search.ts";
import { useLoad } from "../../../ui/use-load.ts";
import { contactFullName } from "../../contact-name.ts";
import { filterRows, useSliced } from "../../list/slices.ts";

const toggled = (ids: readonly string[], id: string) =>
  ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];

interface AudienceTagPickerProps {
  channel: Channel;
  tagIds: readonly string[];
  onChange: (tagIds: string[]) => void;
  /** The number of contacts with any of the selected tags. */
  count: number;
}

export function AudienceTagPicker(props: AudienceTagPickerProps) {
  const { channel, tagIds, onChange, count } = props;
  const reach = useLoad(() => apiClient.contacts.tagReach(channel), [channel]);
  const [query, setQuery] = useState("");
  const tags = useLoad(() => apiClient.tags.list(), []);
  const matching = (tags.state === "loaded" ? tags.value : []).filter(({ name }) =>
    matchesSearch([name], query),
  );
  return (
    <>
      <SearchInput
        placeholder="Search tags…"
        aria-label="Search tags"
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      <ChoiceList
        rows={matching}
        isChosen={({ id }) => tagIds.includes(id)}
        onToggle={({ id }) => onChange(toggled(tagIds, id))}
        nameOf={({ name }) => name}
        noteOf={({ id }) => (reach.state === "loaded" ? (reach.value[id] ?? 0) : null)}
        empty="No tags match."
      />
      <p className="mt-2 text-muted text-small">
        {tagIds.length === 0
          ? "No tags selected."
          : `${countOf(count, "contact")} match the selected ${tagIds.length > 1 ? "tags" : "tag"}.`}
      </p>
    </>
  );
}

interface CurrentFilterSummaryProps {
  tagName: string | null;
  channel: Channel;
  isLoading: boolean;
  count: number;
}

export function CurrentFilterSummary(props: CurrentFilterSummaryProps) {
  const { tagName, channel, isLoading, count } = props;
  if (!tagName) {
    return (
      <p className="text-second">
        No filter active on the Contacts page. Open Contacts, apply a filter, then come back.
      </p>
    );
  }
  const missing = channel === "phone" ? "no phone number" : "no email address";
  return (
    <>
      <p className="flex gap-3">
        <span className="min-w-0 flex-1 truncate">
          Currently filtered: <strong className="font-medium">tag = {tagName}</strong>
        </span>
        <span className="text-muted">{countOf(count, "contact")}</span>
      </p>
      <p className="text-muted text-small">
        Skips contacts with {missing}
        {isLoading && " · loading contacts…"}.
      </p>
    </>
  );
}

const NOBODY: readonly PickedContact[] = [];

interface ManualContactPickerProps {
  channel: Channel;
  contactIds: readonly string[];
  onChange: (contactIds: string[]) => void;
}

export function ManualContactPicker(props: ManualContactPickerProps) {
  const { channel, contactIds, onChange } = props;
  const contacts = useLoad(() => apiClient.contacts.pickerList(), []);
  const all = contacts.state === "loaded" ? contacts.value : NOBODY;
  const reachable = useMemo(
    () =>
      all.filter((contact) => Boolean(channel === "phone" ? smsPhoneOf(contact) : contact.email)),
    [all, channel],
  );
  const [query, setQuery] = useState("");
  const chosen = useMemo(() => new Set(contactIds), [contactIds]);
  const shown = useSliced(
    () => {
      const matches = searchFor(query);
      // Remove separators, because stored numbers have none.
      const number = query.replace(/[\s().-]/g, "");
      return filterRows(
        reachable,
        ({ first_name, last_name, email, phone }) =>
          matches([first_name, last_name, email]) || Boolean(number && phone?.includes(number)),
      );
    },
    [reachable, query],
    NOBODY,
  );
  return (
    <>
      <div className="flex items-center gap-3">
        <SearchInput
          className="min-w-0 flex-1"
          placeholder="Search contacts…"
          aria-label="Search contacts"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <PlainButton
          disabled={shown.length === 0}
          onClick={() => onChange([...new Set([...contactIds, ...shown.map(({ id }) => id)])])}
        >
          Select all visible
        </PlainButton>
        {contactIds.length > 0 && (
          <PlainButton onClick={() => onChange([])}>Clear ({contactIds.length})</PlainButton>
        )}
      </div>
      <ChoiceList
        rows={shown}
        isChosen={({ id }) => chosen.has(id)}
        onToggle={({ id }) => onChange(toggled(contactIds, id))}
        nameOf={contactFullName}
        noteOf={(contact) =>
          channel === "phone" ? formatPhone(smsPhoneOf(contact)) : contact.email
        }
        empty={contacts.state === "loading" ? "Loading…" : "No contacts match."}
      />
      <p className="mt-2 text-muted text-small">
        {contactIds.length === 0
          ? "No contacts selected."
          : `${countOf(contactIds.length, "contact")} selected.`}
      </p>
    </>
  );
}

const PlainButton = (props: { disabled?: boolean; onClick: () => void; children: ReactNode }) => (
  <button
    type="button"
    {...props}
    className="shrink-0 font-medium text-small not-disabled:hover:underline disabled:opacity-40"
  />
);

interface ChoiceListProps<Row extends { id: string }> {
  rows: readonly Row[];
  isChosen: (row: Row) => boolean;
  onToggle: (row: Row) => void;
  nameOf: (row: Row) => string;
  noteOf: (row: Row) => ReactNode;
  empty: string;
}

const ROW_HEIGHT = 36;

/** A list with checkboxes that renders only the visible rows. */
function ChoiceList<Row extends { id: string }>(props: ChoiceListProps<Row>) {
  const { rows, isChosen, onToggle, nameOf, noteOf, empty } = props;
  const frame = useRef<HTMLDivElement>(null);
  const lines = useVirtualizer({
    count: rows.length,
    getScrollElement: () => frame.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
  });
  return (
    <div ref={frame} className="mt-2 h-45 overflow-y-auto rounded-md border border-line">
      {rows.length === 0 && <p className="p-3 text-muted">{empty}</p>}
      <div className="relative" style={{ height: lines.getTotalSize() }}>
        {lines.getVirtualItems().map(({ index, start }) => {
          const row = rows[index] as Row;
          return (
            // biome-ignore lint/a11y/noLabelWithoutControl: the box inside is the control
            <label
              key={row.id}
              style={{ height: ROW_HEIGHT, transform: `translateY(${start}px)` }}
              className="absolute inset-x-0 flex cursor-pointer items-center gap-3 px-3 hover:bg-quiet"
            >
              <Checkbox checked={isChosen(row)} onChange={() => onToggle(row)} />
              <span className="min-w-0 flex-1 truncate">{nameOf(row)}</span>
              <span className="text-muted text-small">{noteOf(row)}</span>
            </label>
          );
        })}
      </div>
    </div>
  );
}
