import { RefreshCw } from "lucide-react";
import { useLocation } from "react-router";
import { apiClient } from "../api/client.ts";
import { SecondaryButton } from "../ui/button.tsx";
import { PageHeader } from "../ui/page.tsx";
import { LinkTabs } from "../ui/tabs.tsx";
import { useLoad } from "../ui/use-load.ts";
import { ActivityFeed } from "./activity.tsx";
import { OverviewTiles } from "./overview.tsx";
import { SystemTab } from "./system.tsx";
import { Users } from "./users/section.tsx";
import { useUsers } from "./users/use-users.ts";

const BUSINESS = "/settings/admin";
const SYSTEM = `${BUSINESS}?tab=system`;
const TABS = [
  { to: BUSINESS, label: "Business" },
  { to: SYSTEM, label: "System" },
];

export function AdminConsole() {
  const isSystem = new URLSearchParams(useLocation().search).get("tab") === "system";
  const overview = useLoad(() => apiClient.admin.overview(), []);
  const activity = useLoad(() => apiClient.admin.activity(), []);
  const users = useUsers();
  const reload = () => {
    for (const load of [users.load, overview, activity]) load.reload();
  };
  return (
    <>
      <PageHeader
        title="Admin"
        sub={
          isSystem
            ? "The plumbing: what is failing and what is stuck."
            : "Who signed up and what needs a hand. Refreshes when you act."
        }
        actions={
          !isSystem && (
            <SecondaryButton icon={RefreshCw} onClick={reload}>
              Refresh
            </SecondaryButton>
          )
        }
      />
      <LinkTabs
        label="Admin"
        tabs={TABS}
        active={isSystem ? SYSTEM : BUSINESS}
        className="mt-3 mb-6"
      />
      {isSystem ? (
        <SystemTab />
      ) : (
        <div className="flex flex-col gap-8">
          <OverviewTiles load={overview} />
          <Users
            users={users}
            counts={overview.state === "loaded" ? overview.value : undefined}
            onChanged={reload}
          />
          <ActivityFeed
            load={activity}
            onPickEmail={(text) => {
              users.change({ text, kind: "all" });
              document.querySelector("[data-admin-users]")?.scrollIntoView({ block: "start" });
            }}
          />
        </div>
      )}
    </>
  );
}
