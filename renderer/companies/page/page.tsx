import { History, Plus, UsersRound } from "lucide-react";
import { useState } from "react";
import { useParams } from "react-router";
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import { ContactFormDialog } from "../../records/contact-form/dialog.tsx";
import { useKeptState } from "../../records/list/kept-state.ts";
import { appendPage, useNextPage } from "../../records/list/more.tsx";
import { RecordAbsent } from "../../records/page/absent.tsx";
import { RecordBody, type RecordTab } from "../../records/page/body.tsx";
import { useRecordParts } from "../../records/page/record-parts.tsx";
import { useRelatedTabs } from "../../records/page/related-tabs.tsx";
import { LoadFailureBanner } from "../../records/page-states.tsx";
import { PeoplePanel } from "../../records/panels/people-panel.tsx";
import { useEarlierHistory } from "../../records/timeline/history.ts";
import { newestFirst, noteItem, timelineItems } from "../../records/timeline/items.ts";
import {
  TimelineFilter,
  type TimelineFilterId,
  TimelineList,
  TimelinePanel,
} from "../../records/timeline/timeline.tsx";
import type { PageRecord } from "../../stores/record-parts.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { CompanyEditorDialog } from "../form/dialog.tsx";
import { CompanyDetails } from "./details.tsx";
import { CompanyHeader } from "./header.tsx";
import { keepFurtherPages, loadCompanyPage, loadPeople } from "./load.ts";

export function CompanyDetailPage() {
  const { id = "" } = useParams();
  // The key creates a new page for each company, so that nothing of the company before is shown.
  return <CompanyPage key={id} id={id} />;
}

function CompanyPage({ id }: { id: string }) {
  const load = useLoad(() => loadCompanyPage(id), [id], { join: keepFurtherPages });
  const earlier = useEarlierHistory({ company_id: id }, load);
  const morePeople = useNextPage(load, async ({ people }) => {
    const next = await loadPeople(id, people.length);
    return (now) => ({ ...now, people: appendPage(now.people, next) });
  });
  const data = load.state === "loaded" ? load.value : null;
  const company = data?.company ?? null;
  const record: PageRecord | null = company && { kind: "company", company };
  const parts = useRecordParts(record, data, load.reload);
  const change = load.state === "loaded" ? load.change : () => {};
  const [tab, setTab] = useKeptState("tab", () => "people");
  const [filter, setFilter] = useState<TimelineFilterId>("all");
  const [dialog, setDialog] = useState<"edit" | "person" | null>(null);
  const { tabs } = useRelatedTabs({
    related: data,
    change: (edit) => change((all) => ({ ...all, ...edit(all) })),
    reload: load.reload,
    link: { company_id: id },
    create: { initialCompanyId: id },
  });
  if (!data || !company) {
    return (
      <RecordAbsent load={load} noun="company" list={{ to: "/companies", name: "companies" }} />
    );
  }

  const changeCompany = (edit: (now: CompanyDetail) => CompanyDetail) =>
    change((all) => ({ ...all, company: all.company && edit(all.company) }));
  const addPerson = () => setDialog("person");
  const people: RecordTab = {
    id: "people",
    label: "People",
    icon: UsersRound,
    tile: "blue",
    order: 10,
    count: company.contact_count,
    action: (
      <SecondaryButton size="sm" icon={Plus} onClick={addPerson}>
        Add person
      </SecondaryButton>
    ),
    panel: <PeoplePanel people={data.people} total={company.contact_count} more={morePeople} />,
  };
  const items = newestFirst([...timelineItems(data.activity), ...data.notes.map(noteItem)]);
  const timeline: RecordTab = {
    id: "timeline",
    label: "Timeline",
    icon: History,
    order: 90,
    forSide: true,
    panel: (
      <>
        <TimelineFilter filter={filter} onFilter={setFilter} />
        <TimelineList items={items} filter={filter} earlier={earlier} />
      </>
    ),
  };

  return (
    <div className="flex min-h-full flex-col">
      <LoadFailureBanner
        failed={data.failed}
        onRetry={load.reload}
        className="mx-(--content-inset) mt-4"
      />
      <CompanyHeader
        data={{ ...data, company }}
        change={changeCompany}
        onEdit={() => setDialog("edit")}
        onAddPerson={addPerson}
        reload={load.reload}
        actions={parts.actions}
        figures={parts.figures}
      />
      <RecordBody
        tabs={[people, ...tabs, ...parts.tabs, timeline]}
        active={tab}
        onTab={setTab}
        side={<TimelinePanel {...{ items, filter, earlier }} onFilter={setFilter} />}
        rail={
          <CompanyDetails
            company={company}
            onEdit={() => setDialog("edit")}
            change={changeCompany}
          />
        }
      />
      <CompanyEditorDialog
        open={dialog === "edit"}
        company={company}
        onClose={() => setDialog(null)}
        onSaved={load.reload}
      />
      <ContactFormDialog
        open={dialog === "person"}
        initialCompanyId={id}
        onClose={() => setDialog(null)}
        onSaved={load.reload}
      />
    </div>
  );
}
