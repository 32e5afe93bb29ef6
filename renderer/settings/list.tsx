import { LogOut } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { SIGN_OUT_EVENT } from "../api/watch.ts";
import { maySignOut } from "../stores/drafts.ts";
import { type ListedSection, visibleSettingsGroups } from "../stores/settings-sections.ts";
import { classes } from "../ui/classes.ts";
import { SearchInput } from "../ui/input.tsx";
import { bringIntoSight, NavTile } from "../ui/nav-tile.tsx";

interface SettingsListProps {
  active?: string;
  isAdmin: boolean;
}

export function SettingsList({ active, isAdmin }: SettingsListProps) {
  const [query, setQuery] = useState("");
  const groups = visibleSettingsGroups(isAdmin, query);
  return (
    <nav
      aria-label="Settings"
      className="flex w-60 shrink-0 flex-col border-line border-r pt-5 max-lg:w-50 max-md:w-16"
    >
      <Link to="/settings/overview" className="px-6 py-1.5 text-heading max-lg:px-4 max-md:sr-only">
        Settings
      </Link>
      <SearchInput
        data-search-input
        aria-label="Find a setting"
        placeholder="Find a setting"
        value={query}
        onChange={(event) => setQuery(event.target.value)}
        className="mx-6 mt-3 mb-1 max-lg:mx-4 max-md:hidden"
      />
      <div className="hv-more-below min-h-0 flex-1 px-3 pb-1 max-lg:px-1">
        {groups.map(({ title, sections }) => (
          <section key={title} aria-label={title}>
            <h2 className="mt-2.5 mb-1 px-3 font-medium text-muted text-small max-md:sr-only">
              {title}
            </h2>
            {sections.map((section) => (
              <SectionLink key={section.id} section={section} active={section.id === active} />
            ))}
          </section>
        ))}
        {groups.length === 0 && (
          <p className="px-3 py-4 text-muted">Nothing matches “{query.trim()}”.</p>
        )}
      </div>
      <footer className="mx-3 flex h-12 shrink-0 items-center gap-4 whitespace-nowrap border-line border-t px-3 font-medium text-second text-small max-lg:mx-1 max-lg:gap-3 max-md:justify-center max-md:px-0">
        {["help", "about"].map((id) => (
          <Link key={id} to={`/settings/${id}`} className="capitalize hover:text-ink max-md:hidden">
            {id}
          </Link>
        ))}
        <button
          type="button"
          title="Sign out"
          onClick={async () => {
            if (await maySignOut()) window.dispatchEvent(new Event(SIGN_OUT_EVENT));
          }}
          className="ml-auto flex items-center gap-1.5 hover:text-ink max-md:ml-0"
        >
          <LogOut size={14} />
          <span className="max-md:sr-only">Sign out</span>
        </button>
      </footer>
    </nav>
  );
}

const SectionLink = ({ section, active }: { section: ListedSection; active: boolean }) => (
  <Link
    ref={active ? bringIntoSight : undefined}
    to={`/settings/${section.id}`}
    title={section.entry.label}
    aria-current={active ? "page" : undefined}
    className={classes(
      "relative flex h-7.5 scroll-my-6 items-center gap-2.5 rounded-md px-3 font-medium text-second hover:bg-quiet hover:text-ink max-lg:px-2",
      active &&
        "bg-accent-soft! font-semibold text-ink! before:absolute before:-left-3 before:h-5 before:w-[3px] before:rounded-r-sm before:bg-accent max-lg:before:-left-1",
    )}
  >
    <NavTile icon={section.entry.icon} tile={section.entry.tile} active={active} />
    <span className="truncate max-md:sr-only">{section.entry.label}</span>
  </Link>
);
