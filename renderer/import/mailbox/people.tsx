import { useState } from "react";
import { useNavigate } from "react-router";
import type { EmailPeopleAddResult } from "../../../bridge/contract/import.ts";
import type { EmailPeopleList, EmailPerson } from "../../../domain/api/email.ts";
import { apiClient } from "../../api/client.ts";
import { listCache } from "../../api/list-cache.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { countOf } from "../../ui/counts.ts";
import { formatDateText } from "../../ui/dates.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormNotice } from "../../ui/form.tsx";
import { SearchInput } from "../../ui/input.tsx";
import { searchFor } from "../../ui/search.ts";
import { useGrowingList } from "../../ui/use-growing-list.tsx";

interface PeopleListProps {
  list: EmailPeopleList;
  onAdded: (result: EmailPeopleAddResult) => void;
}

export function PeopleList({ list, onAdded }: PeopleListProps) {
  const { people } = list;
  const navigate = useNavigate();
  const [ticked, setTicked] = useState(
    () => new Set(addressesOf(people.filter(({ sent }) => sent > 0))),
  );
  const [query, setQuery] = useState("");
  const [isAdding, setAdding] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const matches = searchFor(query);
  const shown = people.filter(({ email, name }) => matches([email, name]));
  const { drawn, end } = useGrowingList(shown);

  const tick = (persons: readonly EmailPerson[]) =>
    setTicked((now) => now.union(new Set(addressesOf(persons))));
  const untick = (persons: readonly EmailPerson[]) =>
    setTicked((now) => now.difference(new Set(addressesOf(persons))));

  async function add() {
    setAdding(true);
    setError(null);
    try {
      const chosen = people.filter(({ email }) => ticked.has(email));
      const result = await apiClient.emailPeople.add(
        chosen.map(({ email, name }) => ({ email, name })),
      );
      listCache.invalidate("contacts");
      onAdded(result);
    } catch (failure) {
      setError(cleanErrorMessage(failure, "The contacts could not be added."));
      setAdding(false);
    }
  }

  return (
    <>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
        <SearchInput
          aria-label="Search names or addresses"
          placeholder="Search names or addresses"
          value={query}
          onChange={({ target }) => setQuery(target.value)}
          className="w-70 max-md:w-full"
        />
        <TickButton onClick={() => tick(shown)}>Tick all</TickButton>
        <TickButton onClick={() => untick(shown)}>Untick all</TickButton>
        <span className="ml-auto text-muted">{countLine(list)}</span>
      </div>
      {shown.length === 0 && <p className="text-muted">Nobody matches that search.</p>}
      {shown.length > 0 && (
        <ul className="rounded-lg border border-line">
          {drawn.map((person) => (
            <li key={person.email} className="border-line border-t first:border-t-0">
              <Person
                person={person}
                isTicked={ticked.has(person.email)}
                onTick={(on) => (on ? tick([person]) : untick([person]))}
              />
            </li>
          ))}
        </ul>
      )}
      {end}
      {error && <FormNotice tone="danger">Nothing was added. {error}</FormNotice>}
      <footer
        data-footer
        className="sticky bottom-0 mt-auto flex justify-end gap-2 border-line border-t bg-sheet py-3"
      >
        <SecondaryButton onClick={() => navigate("/contacts")}>Cancel</SecondaryButton>
        <PrimaryButton
          type="button"
          loading={isAdding}
          loadingLabel="Adding…"
          disabled={ticked.size === 0}
          onClick={add}
        >
          Add {countOf(ticked.size, "contact")}
        </PrimaryButton>
      </footer>
    </>
  );
}

const addressesOf = (people: readonly EmailPerson[]) => people.map(({ email }) => email);

const TickButton = (props: { onClick: () => void; children: string }) => (
  <button type="button" {...props} className="font-medium text-second hover:text-ink" />
);

interface PersonProps {
  person: EmailPerson;
  isTicked: boolean;
  onTick: (on: boolean) => void;
}

const Person = ({ person, isTicked, onTick }: PersonProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the box inside is the control
  <label className="flex min-h-12 cursor-pointer items-center gap-3 px-4 py-1.5 hover:bg-quiet">
    <Checkbox checked={isTicked} onChange={onTick} />
    <span className="min-w-0 flex-1">
      <span className="block truncate font-medium">{person.name || person.email}</span>
      {person.name && <span className="block truncate text-muted text-small">{person.email}</span>}
    </span>
    <span className="text-right text-muted text-small">{emailCountText(person)}</span>
  </label>
);

export function emailCountText({ sent, received }: Pick<EmailPerson, "sent" | "received">): string {
  if (sent === 0) return received > 1 ? `wrote to you ${received}×` : "wrote to you";
  return `you wrote ${sent}×${received > 0 ? ` · they wrote ${received}×` : ""}`;
}

function countLine({ people, total, since }: EmailPeopleList): string {
  const day = formatDateText(since, "MMMM d");
  return [
    countOf(total, "person", "people"),
    day && ` since ${day}`,
    total > people.length && ` (showing the first ${people.length.toLocaleString()})`,
  ]
    .filter(Boolean)
    .join("");
}
