import { useState } from "react";
import type { AdminOverview, AdminUserRow } from "../../../domain/api/admin.ts";
import { Card } from "../../ui/card.tsx";
import { useContextMenu } from "../../ui/context-menu.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { SearchInput, SelectInput } from "../../ui/input.tsx";
import { ListLoading } from "../../ui/loading.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { useUserActions } from "./actions.ts";
import { EmailUserDialog } from "./email.tsx";
import { UserListHeader, UserRow } from "./row.tsx";
import type { UserSearch } from "./use-users.ts";

const KINDS = [
  ["all", "All", "users"],
  ["unverified", "Unverified", "unverified"],
  ["admin", "Admins", "staff"],
] as const;

const SORTS: Record<UserSearch["sort"], string> = {
  newest: "Newest first",
  oldest: "Oldest first",
  last_seen: "Last seen",
  email: "Email A–Z",
};

interface UsersProps {
  users: UserSearch;
  counts?: AdminOverview;
  onChanged: () => void;
}

export function Users({ users, counts, onChanged }: UsersProps) {
  const { text, kind, sort, load, change } = users;
  const error = load.state === "loading" ? undefined : load.error;
  return (
    <section aria-label="Users" data-admin-users className="scroll-mt-5">
      <header className="mb-3 flex flex-wrap items-center gap-2">
        <h2 className="mr-auto text-lead max-md:basis-full">Users</h2>
        <SearchInput
          aria-label="Search email or name"
          placeholder="Search email or name"
          value={text}
          onChange={({ target }) => change({ text: target.value })}
          className="w-60 max-md:flex-1"
        />
        <SelectInput
          aria-label="Sort"
          title="Sort"
          value={sort}
          onChange={({ target }) => change({ sort: target.value as UserSearch["sort"] })}
          className="w-36!"
        >
          {Object.entries(SORTS).map(([key, label]) => (
            <option key={key} value={key}>
              {label}
            </option>
          ))}
        </SelectInput>
      </header>
      <div className="mb-3 flex flex-wrap gap-1.5">
        {KINDS.map(([key, label, count]) => (
          <FilterChip
            key={key}
            label={label}
            count={counts?.[count]}
            active={kind === key}
            onClick={() => change({ kind: key })}
          />
        ))}
      </div>
      {error && (
        <FailureLine onRetry={load.reload} className="mb-3 text-danger">
          The users didn’t load ({error}).
        </FailureLine>
      )}
      {load.state === "loading" && <ListLoading rows={5} />}
      {load.state === "loaded" && (
        <UserList rows={load.value} users={users} onChanged={onChanged} />
      )}
    </section>
  );
}

interface UserListProps {
  rows: AdminUserRow[];
  users: UserSearch;
  onChanged: () => void;
}

function UserList({ rows, users: { load, limit, showMore }, onChanged }: UserListProps) {
  const [open, setOpen] = useState<string | null>(null);
  const [writingTo, setWritingTo] = useState<AdminUserRow | null>(null);
  const { openMenu, menu } = useContextMenu();
  const { actionsFor, isBusy } = useUserActions(load, onChanged);
  if (rows.length === 0) {
    return (
      <p className="rounded-lg border border-edge border-dashed py-8 text-center text-muted">
        Nobody matches.
      </p>
    );
  }
  return (
    <Card>
      <UserListHeader />
      <ul className="divide-y divide-line border-line border-t">
        {rows.slice(0, limit).map((user) => (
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
      {rows.length > limit && (
        <footer className="flex h-10 items-center border-line border-t px-4 text-muted">
          Showing {limit.toLocaleString()}
          <button
            type="button"
            onClick={showMore}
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
