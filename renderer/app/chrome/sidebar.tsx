import { ChevronDown, ChevronRight, LifeBuoy, Search, Settings } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useLocation } from "react-router";
import { useAppStore } from "../../stores/app.ts";
import { useFeedbackStore } from "../../stores/feedback.ts";
import { isNavItemActive, type NavItem, navItems } from "../../stores/nav-items.ts";
import { useNavLayout, useNavLayoutStore } from "../../stores/nav-layout.ts";
import { usePhoneStore } from "../../stores/phone.ts";
import { openPalette } from "../../stores/window.ts";
import { RunningTimerBar } from "../../time/timer-bar.tsx";
import { BrandMark } from "../../ui/brand-mark.tsx";
import { ColourDot, CountBadge } from "../../ui/pill.tsx";
import { shortcut } from "../../ui/shortcut.ts";
import { AccountMenu } from "./account-menu.tsx";
import { NAV_ROW_CLASS, NavLabel, NavLink } from "./nav-row.tsx";
import "./sidebar.css";
import { SyncStatus } from "./sync-status.tsx";

export function Sidebar() {
  const path = useLocation().pathname;
  const openFeedback = useFeedbackStore((state) => state.openFeedback);
  return (
    <aside aria-label="Sidebar" className="flex min-h-0 flex-col overflow-y-auto px-2 pb-2">
      <div className="flex h-12 shrink-0 items-center gap-[7px] px-1.5 max-md:px-2">
        <BrandMark height={24} motion="auto" />
        <div className="min-w-0 max-md:sr-only">
          <div className="font-semibold text-[17px] leading-5">Halvery</div>
          <SyncStatus />
        </div>
      </div>
      <button
        type="button"
        title="Search"
        onClick={openPalette}
        className="mb-2 flex h-8 shrink-0 items-center gap-2 rounded-md bg-pressed px-2 text-second transition-colors hover:text-ink max-md:justify-center"
      >
        <Search size={14} />
        <NavLabel className="text-left">Search</NavLabel>
        <kbd className="font-sans text-muted text-small max-md:hidden">{shortcut("K")}</kbd>
      </button>
      <RunningTimerBar />
      <PageLinks path={path} />
      <button type="button" onClick={() => openFeedback()} className={NAV_ROW_CLASS}>
        <span className="flex w-6 shrink-0 justify-center">
          <LifeBuoy size={16} />
        </span>
        <NavLabel>Help & feedback</NavLabel>
      </button>
      <NavLink
        to="/settings"
        label="Settings"
        icon={Settings}
        active={path.startsWith("/settings")}
      />
      <AccountMenu />
    </aside>
  );
}

const MORE_OPEN_KEY = "hv.nav.moreOpen";

function PageLinks({ path }: { path: string }) {
  const layout = useNavLayout();
  const load = useNavLayoutStore((state) => state.load);
  const [savedOpen, setKeptOpen] = useState(() => localStorage.getItem(MORE_OPEN_KEY) === "1");
  const hasMailbox = useAppStore((state) => state.emailConfigured);
  const badges = useBadges();
  useEffect(() => void load(), [load]);

  const items = navItems().filter(({ key }) => key !== "email" || hasMailbox);
  const itemsOf = (keys: string[]) =>
    keys.flatMap((key) => items.find((item) => item.key === key) ?? []);
  const toLinks = (items: NavItem[]) =>
    items.map((item) => (
      <NavLink
        {...item}
        key={item.key}
        active={isNavItemActive(item, path)}
        trailing={badges[item.key]}
      />
    ));

  const more = itemsOf(layout.more);
  const open = savedOpen || more.some((item) => isNavItemActive(item, path));
  const toggle = () => {
    localStorage.setItem(MORE_OPEN_KEY, open ? "0" : "1");
    setKeptOpen(!open);
  };
  const Chevron = open ? ChevronDown : ChevronRight;

  return (
    <nav
      aria-label="Places"
      className="hv-nav hv-more-below -mx-2 flex min-h-28 flex-1 flex-col px-2 pt-1"
    >
      {toLinks(itemsOf(layout.main))}
      {toLinks(items.filter(({ place }) => place === "fixed"))}
      {more.length > 0 && (
        <button
          type="button"
          aria-expanded={open}
          title={open ? undefined : "More"}
          onClick={toggle}
          className={`${NAV_ROW_CLASS} font-normal! text-muted!`}
        >
          <span className="flex w-4 shrink-0 justify-center max-md:w-6">
            <Chevron size={12} />
          </span>
          <NavLabel>{open ? "Less" : more.map(({ label }) => label).join(", ")}</NavLabel>
        </button>
      )}
      {open && toLinks(more)}
    </nav>
  );
}

/** The count or the dot beside each link, by the key of the link. */
function useBadges(): Partial<Record<string, ReactNode>> {
  const { emailUnreadCount, taskOverdue } = useAppStore();
  const phone = usePhoneStore((state) => state.status);
  const phoneDots: Partial<Record<typeof phone, ReactNode>> = {
    ready: <ColourDot color="#16a34a" title="Phone ready" />,
    error: <ColourDot color="var(--danger)" title="Phone unavailable" />,
  };
  return {
    email: emailUnreadCount > 0 && (
      // In a narrow window, a number would cover the icon, so a dot is shown.
      <>
        <span className="contents max-md:hidden">
          <CountBadge count={emailUnreadCount} />
        </span>
        <span className="hidden max-md:contents">
          <ColourDot color="var(--muted)" title={`${emailUnreadCount.toLocaleString()} unread`} />
        </span>
      </>
    ),
    calendar: taskOverdue && <ColourDot color="var(--accent)" title="Overdue tasks" />,
    phone: phoneDots[phone],
  };
}
