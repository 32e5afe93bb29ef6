import { Ellipsis } from "lucide-react";
import type { MouseEvent } from "react";
import type { AdminUserRow } from "../../../domain/api/admin.ts";
import { useAppStore } from "../../stores/app.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { buttonClass, IconButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { dateInWords, formatRelativeTime } from "../../ui/dates.ts";
import { nameInitials } from "../../ui/names.ts";
import { StatusPill } from "../../ui/pill.tsx";
import { AccountHealthPanel } from "./health.tsx";

interface UserRowProps {
  user: AdminUserRow;
  isOpen: boolean;
  isBusy: boolean;
  onToggle: () => void;
  onMenu: (event: MouseEvent) => void;
}

export function UserRow({ user, isOpen, isBusy, onToggle, onMenu }: UserRowProps) {
  const { id, email, phone_count } = user;
  const isOwn = useAppStore((state) => state.userId) === id;
  const name = [user.first_name, user.last_name].filter(Boolean).join(" ") || user.display_name;
  return (
    <li>
      <div className="flex min-h-14 items-center gap-3 px-4 py-2">
        <Avatar initials={nameInitials(name || email)} seed={name || email} size={28} />
        <div className="min-w-0 flex-1">
          <p className="truncate font-semibold">
            {email} {isOwn && <span className="font-normal text-muted">(you)</span>}
          </p>
          <p className="flex items-center gap-1.5 text-[12.5px] text-second">
            {name && <span className="mr-0.5 truncate">{name}</span>}
            <StatusPills user={user} />
          </p>
        </div>
        <TimeCell at={user.last_login_at} />
        <TimeCell at={user.created_at} wideOnly />
        <span className={classes(PHONE_COUNT_CLASS, "text-second")}>{phone_count || "—"}</span>
        <button
          type="button"
          title="Every signal on this account"
          aria-expanded={isOpen}
          onClick={onToggle}
          className={classes(buttonClass(isOpen ? "active" : "default", "sm"), HEALTH_CLASS)}
        >
          {isOpen ? "Close" : "Health"}
        </button>
        <IconButton
          icon={Ellipsis}
          size={28}
          label={`More for ${email}`}
          disabled={isBusy}
          onClick={onMenu}
        />
      </div>
      {isOpen && (
        <div className="border-line border-t bg-quiet p-4">
          <AccountHealthPanel userId={id} />
        </div>
      )}
    </li>
  );
}

const StatusPills = ({ user }: { user: AdminUserRow }) => (
  <>
    {user.is_admin === 1 && <StatusPill>Admin</StatusPill>}
    {!user.email_verified && <StatusPill tone="warning">Unverified</StatusPill>}
    {user.sms_suspended === 1 && <StatusPill tone="danger">SMS suspended</StatusPill>}
    {user.voice_suspended === 1 && <StatusPill tone="danger">Voice suspended</StatusPill>}
  </>
);

const TIME_CLASS = "w-26 shrink-0 max-lg:hidden";
/** Hides the less important columns first. */
const WIDE_ONLY_CLASS = "max-xl:hidden";
const PHONE_COUNT_CLASS = `w-25 shrink-0 text-right ${WIDE_ONLY_CLASS}`;
const HEALTH_CLASS = "w-16 shrink-0";

const TimeCell = ({ at, wideOnly }: { at: string | null; wideOnly?: boolean }) => (
  <span
    title={at ? dateInWords(at, { dateStyle: "full", timeStyle: "short" }) : undefined}
    className={classes(TIME_CLASS, wideOnly && WIDE_ONLY_CLASS, "truncate text-second")}
  >
    {at ? formatRelativeTime(at) : "—"}
  </span>
);

export const UserListHeader = () => (
  <div className="flex h-8 items-center gap-3 px-4 font-medium text-second text-small">
    <span className="flex-1">User</span>
    <span className={TIME_CLASS}>Last seen</span>
    <span className={classes(TIME_CLASS, WIDE_ONLY_CLASS)}>Signed up</span>
    <span className={PHONE_COUNT_CLASS}>Phone numbers</span>
    <span className={HEALTH_CLASS} />
    <span className="w-7" />
  </div>
);
