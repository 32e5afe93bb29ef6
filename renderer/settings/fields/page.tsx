/** What shapes the user's own data, in tabs. Each has a route of its own. */
import { useEffect, useRef } from "react";
import { Link, useLocation } from "react-router";
import { classes } from "../../ui/classes.ts";
import { PageHeader } from "../../ui/page.tsx";
import { CustomFieldsSettings } from "./custom-fields.tsx";
import { DashboardCardsInfo } from "./dashboard.tsx";
import { SavedViewsSettings } from "./saved-views.tsx";
import { DealStagesSettings } from "./stages.tsx";
import { ContactStatusesSettings } from "./statuses.tsx";
import { TagsSettings } from "./tags.tsx";

const FIRST = { id: "customize", label: "Dashboard", Content: DashboardCardsInfo };
const TABS = [
  FIRST,
  { id: "tags", label: "Tags", Content: TagsSettings },
  { id: "contactStatuses", label: "Contact statuses", Content: ContactStatusesSettings },
  { id: "dealStages", label: "Deal stages", Content: DealStagesSettings },
  { id: "customFields", label: "Custom fields", Content: CustomFieldsSettings },
  { id: "savedViews", label: "Saved views", Content: SavedViewsSettings },
];

export function FieldsPipelineSettings() {
  const { pathname } = useLocation();
  const tab = TABS.find(({ id }) => pathname === `/settings/${id}`) ?? FIRST;
  const tabs = useRef<HTMLElement>(null);
  // In a narrow window the row of tabs scrolls.
  useEffect(() => {
    const active = tabs.current?.querySelector(`[href$="/${tab.id}"]`);
    active?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [tab.id]);
  return (
    <>
      <PageHeader
        title="Fields & pipeline"
        sub="The shape of your own data — what a record can hold, how deals move, and what the lists and dashboard show."
      />
      <div className="mt-3 mb-6 shadow-[inset_0_-1px_var(--line)]">
        {/* Room for the ring of the focus, which would be cut off. */}
        <nav
          ref={tabs}
          aria-label="Fields & pipeline"
          className="-mx-1 flex gap-6 overflow-x-auto whitespace-nowrap px-1 pt-1 [scrollbar-width:none]"
        >
          {TABS.map(({ id, label }) => (
            <Link
              key={id}
              to={`/settings/${id}`}
              aria-current={id === tab.id ? "page" : undefined}
              className={classes(
                "flex h-9 shrink-0 items-center border-b-2 font-medium",
                id === tab.id
                  ? "border-accent text-accent-ink"
                  : "border-transparent text-second hover:text-ink",
              )}
            >
              {label}
            </Link>
          ))}
        </nav>
      </div>
      <tab.Content key={tab.id} />
    </>
  );
}
