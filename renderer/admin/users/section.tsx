/** Every account of the service, and what can be done about each. */
import { useMemo, useState } from "react";
import type { AdminUserRow } from "../../../domain/api/admin.ts";
import { Card } from "../../ui/card.tsx";
import { useContextMenu } from "../../ui/context-menu.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { SearchInput, SelectInput } from "../../ui/input.tsx";
import { ListLoading } from "../../ui/loading.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import type { Load } from "../../ui/use-load.ts";
import { useUserActions } from "./actions.ts";
import { EmailUserDialog } from "./email.tsx";
import {
  isOfKind,
  KINDS,
  SORTS,
  type UserFilter,
  type useUserFilter,
  visibleUsers,
} from "./filter.ts";
import { UserHeads, UserRow } from "./row.tsx";

interface UsersProps {
  load: Load<AdminUserRow[]>;
  filter: ReturnType<typeof useUserFilter>;
  onChanged: () => void;
}

/** Thousands of rows would take the page a second. */
const AT_ONCE = 25;

export function Users({ load, filter, onChanged }: UsersProps) {
  const { text, kind, sort, change } = filter;
  const users = load.state === "there" ? load.value : [];
  const found = useMemo(() => visibleUsers(users, { text, kind, sort }), [users, text, kind, sort]);
  return (
    <section aria-label="Users" data-admin-users className="scroll-mt-5">
      <header className="mb-3 flex flex-wrap items-center gap-2">
        <h2 className="mr-auto text-lead max-md:basis-full">Users</h2>
        <SearchInput
          aria-label="Search email or name"
          placeholder="Search email or name"
          value={text}
          onChange={(event) => change({ text: event.target.value })}
          className="w-60 max-md:flex-1"
        />
        <SelectInput
          aria-label="Sort"
          title="Sort"
          value={sort}
          onChange={(event) => change({ sort: event.target.value as UserFilter["sort"] })}
          className="w-36!"
        >
          {SORTS.map(([key, label]) => (
            <option key={key} value={key}>
              {label}
            </option>
          ))}
        </SelectInput>
      </header>
      <div className="mb-3 flex flex-wrap gap-1.5">
        {KINDS.map(([key, label]) => (
          <FilterChip
            key={key}
            label={label}
            count={users.filter((user) => isOfKind(user, key)).length}
            active={kind === key}
            onClick={() => change({ kind: key })}
          />
        ))}
      </div>
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload}>The users didn’t load ({load.error}).</FailureLine>
      )}
      {load.state === "loading" && <ListLoading rows={5} />}
      {load.state === "there" && (
        <UserList key={`${text} ${kind} ${sort}`} users={found} onChanged={onChanged} />
      )}
    </section>
  );
}

function UserList({ users, onChanged }: { users: AdminUserRow[]; onChanged: () => void }) {
  const [count, setCount] = useState(AT_ONCE);
  const [open, setOpen] = useState<string | null>(null);
  const [writingTo, setWritingTo] = useState<AdminUserRow | null>(null);
  const { openMenu, menu } = useContextMenu();
  const { actionsFor, isBusy } = useUserActions(onChanged);
  if (users.length === 0) {
    return (
      <p className="rounded-lg border border-edge border-dashed py-8 text-center text-muted">
        Nobody matches.
      </p>
    );
  }
  return (
    <Card>
      <UserHeads />
      <ul className="divide-y divide-line border-line border-t">
        {users.slice(0, count).map((user) => (
          <UserRow
            key={user.id}
            user={user}
            isOpen={open === user.id}
            isBusy={isBusy(user.id)}
            onToggle={() => setOpen(open === user.id ? null : user.id)}
            onMenu={(event) =>
              openMenu(
                event,
                actionsFor(user, () => setWritingTo(user)),
              )
            }
          />
        ))}
      </ul>
      {users.length > count && (
        <footer className="flex h-10 items-center border-line border-t px-4 text-muted">
          Showing {count} of {users.length.toLocaleString()}
          <button
            type="button"
            onClick={() => setCount(count + 4 * AT_ONCE)}
            className="ml-3 font-medium text-ink underline underline-offset-4"
          >
            Show more
          </button>
        </footer>
      )}
      {menu}
      {writingTo && (
        <EmailUserDialog user={writingTo} onClose={() => setWritingTo(null)} onSent={onChanged} />
      )}
    </Card>
  );
}
