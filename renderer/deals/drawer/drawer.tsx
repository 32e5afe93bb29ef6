import { useReducer } from "react";
import type { Deal, DealStageRecord, PipelineRecord } from "../../../domain/api/deals.ts";
import type { Note } from "../../../domain/api/tasks.ts";
import { apiClient } from "../../api/client.ts";
import { withCustomFieldValues } from "../../records/custom-field-values.ts";
import { CustomFieldsPanel } from "../../records/details/custom-fields.tsx";
import { SectionLabel } from "../../records/page/panel.tsx";
import { useRecordParts } from "../../records/page/record-parts.tsx";
import { shortDate } from "../../records/panels/dates.ts";
import { NotesPanel } from "../../records/panels/notes-panel.tsx";
import { useNotes } from "../../records/panels/use-notes.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { formatDateText } from "../../ui/dates.ts";
import { formatCents } from "../../ui/money.ts";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";
import type { DealChange } from "../use-pipeline-deals.ts";
import { DealActivity } from "./activity.tsx";
import { DrawerHead } from "./head.tsx";
import { LinkedContact } from "./linked-contact.tsx";
import { LostReason } from "./lost.tsx";
import { SideDrawer } from "./side-drawer.tsx";
import { StageBar } from "./stage-bar.tsx";
import { DealTags } from "./tags.tsx";

interface DealDrawerProps {
  deal: Deal;
  stages: readonly DealStageRecord[];
  pipelines: readonly PipelineRecord[];
  onClose: () => void;
  onMove: (deal: Deal, stage: DealStageRecord) => void;
  /** Shows a change in the list at once. */
  onUpdate: (change: DealChange) => void;
}

export function DealDrawer(props: DealDrawerProps) {
  const { deal, stages, pipelines, onClose, onMove, onUpdate } = props;
  const pipelineId = stages.find(({ id }) => id === deal.stage_id)?.pipeline_id;
  const pipelineStages =
    pipelines.length > 1 ? stages.filter((stage) => stage.pipeline_id === pipelineId) : stages;
  const wonStage = pipelineStages.find(({ is_won }) => is_won);
  const [version, reloadLog] = useReducer((changes: number) => changes + 1, 0);
  const parts = useRecordParts({ kind: "deal", deal }, deal.id, reloadLog);

  return (
    <SideDrawer label={deal.title} onClose={onClose}>
      <DrawerHead deal={deal} onClose={onClose} onUpdate={onUpdate} />
      <div className="flex min-h-0 flex-1 flex-col gap-5 overflow-y-auto px-6 pb-6 [--panel-air:--spacing(2)]">
        <div>
          <h1 className="wrap-anywhere mb-2 text-title">{deal.title}</h1>
          <DealTags deal={deal} onUpdate={onUpdate} onStored={reloadLog} />
        </div>
        <dl className="grid grid-cols-2">
          <Figure label="Value" value={deal.value_cents ? formatCents(deal.value_cents) : "—"} />
          <Figure label="Close date" value={shortDate(deal.close_date) || "—"} />
        </dl>
        <StageBar
          deal={deal}
          pipelineStages={pipelineStages}
          stages={stages}
          pipeline={pipelines.find(({ id }) => id === pipelineId) ?? null}
          pipelines={pipelines}
          onMove={onMove}
        />
        {deal.is_lost === 1 && <LostReason deal={deal} onUpdate={onUpdate} />}
        {deal.contact_id && <LinkedContact key={deal.contact_id} id={deal.contact_id} />}
        {deal.notes && (
          <section>
            <SectionLabel>About</SectionLabel>
            <p className="wrap-anywhere whitespace-pre-line">{deal.notes}</p>
          </section>
        )}
        <CustomFieldsPanel
          plain
          entity="deal"
          record={deal}
          onSaved={(values) => {
            const { id, custom_field_values } = withCustomFieldValues(deal, values);
            onUpdate({ id, custom_field_values });
            reloadLog();
          }}
        />
        {parts.tabs.map(({ id, label, panel }) => (
          <section key={id}>
            <SectionLabel>{label}</SectionLabel>
            {panel}
          </section>
        ))}
        <DealHistory
          key={deal.id}
          id={deal.id}
          logVersion={`${deal.updated_at} ${version}`}
          onChange={reloadLog}
        />
      </div>
      <footer className="flex shrink-0 items-center gap-2 border-line border-t px-6 py-3">
        {parts.actions}
        {deal.is_won === 0 && wonStage && (
          <PrimaryButton type="button" className="ml-auto" onClick={() => onMove(deal, wonStage)}>
            Mark won
          </PrimaryButton>
        )}
      </footer>
    </SideDrawer>
  );
}

const Figure = ({ label, value }: { label: string; value: string }) => (
  <div className="border-line not-first:border-l not-first:pl-5">
    <dt className="text-second text-small">{label}</dt>
    <dd className="font-semibold text-[21px] leading-7">{value}</dd>
  </div>
);

/** "Mar 4, 3:07pm (edited)". Users often look up here when something was agreed. */
const noteTime = ({ created_at, updated_at }: Note) =>
  formatDateText(created_at, "MMM d, h:mmaaa") + (updated_at === created_at ? "" : " (edited)");

interface DealHistoryProps {
  id: string;
  /** The activity log is loaded again when this value changes. */
  logVersion: string;
  onChange: () => void;
}

/** Needs `key={id}`, so that nothing of the deal before is shown. */
function DealHistory({ id, logVersion, onChange }: DealHistoryProps) {
  const load = useLoad(() => apiClient.notes.list({ dealId: id }), [id]);
  useReturn(load.reload);
  const notes = useNotes(load.state === "loaded" ? load.value : [], { deal_id: id }, (change) => {
    if (load.state === "loaded") load.change(change);
    onChange();
  });
  return (
    <>
      <section>
        <SectionLabel>Notes</SectionLabel>
        {load.state === "failed" ? (
          <p className="text-danger">{load.error}</p>
        ) : load.state === "loading" ? (
          <p className="text-muted">Loading…</p>
        ) : (
          <NotesPanel notes={notes} when={noteTime} />
        )}
      </section>
      <DealActivity id={id} version={logVersion} />
    </>
  );
}
