import { type ReactNode, useEffect } from "react";
import { smsPhoneOf } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { callerName, callIcon, otherNumber } from "../../records/calls/call-words.ts";
import { contactFullName } from "../../records/contact-name.ts";
import type { DialerPrefill } from "../../stores/phone.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { countOf } from "../../ui/counts.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { formatPhone } from "../../ui/phone.ts";
import { useDebounced } from "../../ui/use-debounced.ts";
import { useLoad } from "../../ui/use-load.ts";

const MAX_ROWS = 8;

interface PickingProps {
  onPick: (person: DialerPrefill) => void;
}

interface MatchesProps extends PickingProps {
  text: string;
  /** Picks the first match as soon as the matches for `text` have loaded. */
  takesFirst: boolean;
}

export function ContactMatches({ text, takesFirst, onPick }: MatchesProps) {
  const query = useDebounced(text);
  const load = useLoad(
    async () => ({ query, contacts: await apiClient.contacts.pick(query).catch(() => []) }),
    [query],
    { keep: true },
  );
  const found = load.state === "loaded" ? load.value : { query: null, contacts: [] };
  const reachable = found.contacts.flatMap((contact) => {
    const number = smsPhoneOf(contact);
    return number ? { contact, number, name: contactFullName(contact) } : [];
  });
  const matches = reachable.slice(0, MAX_ROWS);
  const isCurrent = found.query === text;
  const pick = ({ contact, number, name }: (typeof matches)[number]) =>
    onPick({ number, contactId: contact.id, contactName: name });
  useEffect(() => {
    if (takesFirst && isCurrent && matches[0]) pick(matches[0]);
  }, [takesFirst, isCurrent]);
  return (
    <Rows title={isCurrent ? countOf(matches.length, "match", "matches") : "Searching…"}>
      {matches.map((match) => {
        const { contact, number, name } = match;
        return (
          <Row
            key={contact.id}
            mark={
              <Avatar
                size={28}
                contactId={contact.id}
                firstName={contact.first_name}
                lastName={contact.last_name}
              />
            }
            name={name}
            about={formatPhone(number)}
            onClick={() => pick(match)}
          />
        );
      })}
    </Rows>
  );
}

export function RecentCalls({ onPick }: PickingProps) {
  const recent = useLoad(() => apiClient.voice.recentCalls(MAX_ROWS), []);
  const calls = recent.state === "loaded" ? recent.value : [];
  const title = { loading: "Loading…", failed: "No calls yet.", loaded: "Recent" }[recent.state];
  return (
    <Rows title={recent.state === "loaded" && calls.length === 0 ? "No calls yet." : title}>
      {calls.map((call) => {
        const number = otherNumber(call);
        const { icon: Icon, colour } = callIcon(call);
        return (
          <Row
            key={call.id}
            mark={<Icon size={14} className={`mx-1 ${colour}`} />}
            name={callerName(call)}
            about={formatRelativeTime(call.started_at)}
            disabled={!number}
            onClick={() =>
              number &&
              onPick({
                number,
                contactId: call.contact_id,
                contactName: call.contact_name.trim() || null,
              })
            }
          />
        );
      })}
    </Rows>
  );
}

const Rows = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="min-h-0">
    <h3 role="status" className="mb-1 font-medium text-muted text-small">
      {title}
    </h3>
    <ul className="-mx-2">{children}</ul>
  </section>
);

interface RowProps {
  mark: ReactNode;
  name: string;
  about: string;
  disabled?: boolean;
  onClick: () => void;
}

const Row = ({ mark, name, about, disabled, onClick }: RowProps) => (
  <li>
    <button
      type="button"
      disabled={disabled}
      onClick={onClick}
      className="flex h-9 w-full items-center gap-2 rounded-md px-2 text-left not-disabled:hover:bg-fill"
    >
      {mark}
      <span className="min-w-0 flex-1 truncate">{name}</span>
      <span className="shrink-0 text-muted text-small">{about}</span>
    </button>
  </li>
);
