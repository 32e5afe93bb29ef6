import { ClipboardList, Code, Copy, Plus } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { Link, useNavigate } from "react-router";
import type { LeadFormRow } from "../../../domain/api/campaigns/forms.ts";
import { apiClient } from "../../api/client.ts";
import { ListPrimaryAction } from "../../records/list/buttons.tsx";
import { TextCell } from "../../records/list/cells.tsx";
import { ListBody } from "../../records/list/list-body.tsx";
import { ListFooter, ListPage } from "../../records/list/page-frame.tsx";
import { RecordTable, tableColumns } from "../../records/list/record-table.tsx";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { ReachNote } from "../../ui/reach-note.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";
import { CampaignsHeader } from "../header.tsx";
import { UPDATED_COLUMN } from "../pages/columns.tsx";
import { copyFormCode } from "./embed.ts";
import { copyFormLink } from "./link.ts";
import { Starters } from "./starters.tsx";

/** For buttons inside a row, so that the click doesn't open the row as well. */
const withoutOpening = (act: () => void) => (event: MouseEvent) => {
  event.preventDefault();
  act();
};

const COLUMNS = tableColumns<LeadFormRow>({
  tags: {
    label: "Tags",
    width: 176,
    grows: true,
    render: ({ tags }) => <TextCell muted>{tags.join(", ") || "No tags"}</TextCell>,
  },
  submissions: {
    label: "Submissions",
    width: 112,
    align: "right",
    render: ({ submissions }) => submissions.toLocaleString(),
  },
  updated: UPDATED_COLUMN,
  share: {
    label: "",
    width: 216,
    align: "right",
    render: (form) => (
      <span className="inline-flex gap-1.5">
        <SecondaryButton
          icon={Copy}
          size="sm"
          onClick={withoutOpening(() => copyFormLink(form.url))}
        >
          Copy link
        </SecondaryButton>
        <SecondaryButton
          icon={Code}
          size="sm"
          title="Copy code to put this form on your own website"
          onClick={withoutOpening(() => copyFormCode(form))}
        >
          Embed
        </SecondaryButton>
      </span>
    ),
  },
});

export function FormsListPage() {
  const navigate = useNavigate();
  const load = useLoad(async () => (await apiClient.forms.list()).forms, []);
  useReturn(load.reload);
  const rows = load.state === "loaded" ? load.value : [];
  const [chosen, choose] = useState<boolean | null>(null);
  const isStarting = chosen ?? (load.state === "loaded" && rows.length === 0);
  return (
    <ListPage>
      <CampaignsHeader
        active="/campaigns/forms"
        about="A form with its own link. Each submission lands as a tagged contact with a note and a follow-up task, and links in your campaigns and newsletters record where the lead came from."
        actions={
          <ListPrimaryAction
            data-new-action
            icon={Plus}
            aria-expanded={isStarting}
            // Without forms, the page says "Pick one above", so the templates stay.
            onClick={() => choose(rows.length === 0 || !isStarting)}
          >
            New form
          </ListPrimaryAction>
        }
      />
      {isStarting && <Starters />}
      <div className="shrink-0 px-(--content-inset) pt-3 not-empty:pb-4">
        {rows[0] && <ReachNote reach={rows[0].reach} what="Forms open" others="visitors" />}
      </div>
      <ListBody
        noun="forms"
        list={{
          rows,
          loading: load.state === "loading",
          error: load.state === "loading" ? null : (load.error ?? null),
          reload: load.reload,
        }}
        shown={rows.length}
        onClearFilters={load.reload}
        empty={
          <EmptyState
            variant="plain"
            className="flex-1"
            icon={ClipboardList}
            title="No forms yet."
            hint="Pick one above to start."
          />
        }
      >
        <RecordTable
          label="Forms"
          rows={rows}
          columns={COLUMNS}
          nameLabel="Form"
          nameWidth={280}
          renderName={({ id, name }) => (
            <Link to={`/campaigns/forms/${id}`} {...FROM_LIST}>
              {name}
            </Link>
          )}
          nameOf={({ name }) => name}
          onRowClick={({ id }) => navigate(`/campaigns/forms/${id}`, FROM_LIST)}
        />
      </ListBody>
      {rows.length > 0 && <ListFooter label={countOf(rows.length, "form")} />}
    </ListPage>
  );
}
