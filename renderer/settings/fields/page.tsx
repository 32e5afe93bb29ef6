/** What shapes the user's own data, in tabs. Each has a route of its own. */
import { Link, useLocation } from "react-router";
import { pageExists } from "../../stores/pages.ts";
import { classes } from "../../ui/classes.ts";
import { PageHeader } from "../../ui/page.tsx";
import { TagsSettings } from "./tags.tsx";

const TABS = [{ id: "tags", label: "Tags", Content: TagsSettings }];

export function FieldsPipelineSettings() {
  const { pathname } = useLocation();
  const tab = TABS.find(({ id }) => pathname === `/settings/${id}`) ?? TABS[0];
  return (
    <>
      <PageHeader
        title="Fields & pipeline"
        sub="The shape of your own data — what a record can hold, how deals move, and what the lists and dashboard show."
      />
      <nav
        aria-label="Fields & pipeline"
        className="mt-4 mb-6 flex flex-wrap gap-6 border-line border-b"
      >
        {TABS.filter(({ id }) => pageExists(`/settings/${id}`)).map(({ id, label }) => (
          <Link
            key={id}
            to={`/settings/${id}`}
            aria-current={id === tab?.id ? "page" : undefined}
            className={classes(
              "-mb-px flex h-9 items-center border-b-2 font-medium",
              id === tab?.id
                ? "border-accent text-accent-ink"
                : "border-transparent text-second hover:text-ink",
            )}
          >
            {label}
          </Link>
        ))}
      </nav>
      {tab && <tab.Content key={tab.id} />}
    </>
  );
}
