import { LogOut, UserRound } from "lucide-react";
import { useNavigate } from "react-router";
import { SIGN_OUT_EVENT } from "../../api/watch.ts";
import { useAppStore } from "../../stores/app.ts";
import { maySignOut } from "../../stores/drafts.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { Menu, type MenuItem } from "../../ui/menu.tsx";
import { nameInitials } from "../../ui/names.ts";
import { NAV_ROW_CLASS } from "./nav-row.tsx";

export function AccountMenu() {
  const { displayName, userEmail } = useAppStore();
  const navigate = useNavigate();
  const items: MenuItem[] = [
    {
      label: "Account settings",
      icon: UserRound,
      onClick: () => navigate("/settings/account"),
    },
    {
      label: "Sign out",
      icon: LogOut,
      onClick: async () => {
        if (await maySignOut()) window.dispatchEvent(new Event(SIGN_OUT_EVENT));
      },
    },
  ];
  const trigger = (
    <button type="button" title="Account" className={`${NAV_ROW_CLASS} mt-1 h-12 max-md:px-1.5`}>
      <Avatar size="md" initials={accountInitials(displayName)} seed={displayName} />
      <span className="min-w-0 flex-1 max-md:sr-only">
        <span className="block truncate font-semibold text-ink leading-4.5">{displayName}</span>
        {userEmail !== displayName && (
          <span className="block truncate font-normal text-muted text-small">{userEmail}</span>
        )}
      </span>
    </button>
  );
  return <Menu trigger={trigger} items={items} width={216} />;
}

export function accountInitials(name: string): string {
  const [first = "", second] = name.split(/[\s@]+/).filter(Boolean);
  return nameInitials(first, second) || "?";
}
