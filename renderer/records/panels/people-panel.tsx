import type { Contact } from "../../../domain/api/contacts.ts";
import { listedPhone } from "../../../domain/phone.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { useGrowingList } from "../../ui/use-growing-list.tsx";
import { contactFullName } from "../contact-name.ts";
import { type More, RestOfList } from "../list/more.tsx";
import { ListRow, PanelEmpty } from "../page/panel.tsx";

interface PeoplePanelProps {
  people: readonly Contact[];
  total: number;
  more: More;
}

export function PeoplePanel({ people, total, more }: PeoplePanelProps) {
  const { drawn, end } = useGrowingList(people);
  if (people.length === 0) {
    return <PanelEmpty>Nobody here yet. Add a person and link them to this company.</PanelEmpty>;
  }
  return (
    <>
      {drawn.map((person) => (
        <PersonRow key={person.id} person={person} />
      ))}
      {end || <RestOfList shown={people.length} total={total} more={more} />}
    </>
  );
}

function PersonRow({ person }: { person: Contact }) {
  const { id, first_name, last_name, email, position } = person;
  const details = [position, formatPhone(listedPhone(person)) || email].filter(Boolean).join(" · ");
  return (
    <ListRow to={`/contacts/${id}`}>
      <Avatar
        size={34}
        contactId={id}
        firstName={first_name || (last_name ? "" : email)}
        lastName={last_name}
      />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{contactFullName(person)}</span>
        {details && <span className="block truncate text-second text-small">{details}</span>}
      </span>
    </ListRow>
  );
}
