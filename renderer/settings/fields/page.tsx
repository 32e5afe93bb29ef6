/** What shapes the user's own data, in tabs. Each has a route of its own. */
import { useLocation } from "react-router";
import { PageHeader } from "../../ui/page.tsx";
import { LinkTabs } from "../../ui/tabs.tsx";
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

const routeOf = ({ id }: { id: string }) => `/settings/${id}`;

export function FieldsPipelineSettings() {
  const { pathname } = useLocation();
  const tab = TABS.find((one) => pathname === routeOf(one)) ?? FIRST;
  return (
    <>
      <PageHeader
        title="Fields & pipeline"
        sub="The shape of your own data — what a record can hold, how deals move, and what the lists and dashboard show."
      />
      <LinkTabs
        label="Fields & pipeline"
        active={routeOf(tab)}
        tabs={TABS.map((one) => ({ to: routeOf(one), label: one.label }))}
        className="mt-3 mb-6"
      />
      <tab.Content key={tab.id} />
    </>
  );
}
