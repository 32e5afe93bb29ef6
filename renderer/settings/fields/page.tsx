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
  const active = TABS.find((tab) => pathname === routeOf(tab)) ?? FIRST;
  return (
    <>
      <PageHeader
        title="Fields & pipeline"
        sub="The shape of your own data — what a record can hold, how deals move, and what the lists and dashboard show."
      />
      <LinkTabs
        label="Fields & pipeline"
        active={routeOf(active)}
        tabs={TABS.map((tab) => ({ to: routeOf(tab), label: tab.label }))}
        className="mt-3 mb-6"
      />
      <active.Content key={active.id} />
    </>
  );
}
