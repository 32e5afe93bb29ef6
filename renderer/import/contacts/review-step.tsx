/** The last look before anything is written: what would happen, and what everyone in the file gets. */
import { format } from "date-fns";
import { CircleCheck, Plus, RefreshCw, Tag } from "lucide-react";
import type { ReactNode } from "react";
import { IMPORT_NAME_MAX_LENGTH } from "../../../domain/import/contacts.ts";
import { apiClient } from "../../api/client.ts";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";
import { FieldGrid, FormField, FormNotice } from "../../ui/form.tsx";
import type { IconType } from "../../ui/icon.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { ImportDryRunSummary } from "./dry-run-summary.tsx";
import { ExtraTagsInput, NeutralChip } from "./extra-tags-input.tsx";
import { mappingState } from "./mapping.ts";
import type { ContactImport } from "./use-contact-import.ts";

export function ReviewStep({ run }: { run: ContactImport }) {
  const { check, failure, isImporting, choices, setChoices } = run;
  const total = run.file?.preview.total ?? 0;
  const answer = check.state === "there" ? check.value : null;
  const isNothing = answer !== null && answer.created + answer.updated === 0;
  const change = (changed: Partial<typeof choices>) => setChoices({ ...choices, ...changed });
  return (
    <div className="flex flex-col gap-4">
      <ImportDryRunSummary check={answer} error={check.state === "failed" ? check.error : null} />
      {isNothing && (
        <FormNotice tone="danger">
          <strong>None of the {countOf(total, "row")} would be imported.</strong> Every row is
          missing a name, an email and a phone number in the columns you matched. Press Back and
          check which column is matched to Name (or First name), Email and Phone.
        </FormNotice>
      )}
      {failure && (
        <FormNotice tone="danger">
          <strong>{failure.outcome}</strong> {failure.reason}
        </FormNotice>
      )}
      <StatusChoice
        value={choices.status}
        onChange={(status) => change({ status })}
        disabled={isImporting}
      />
      <div className="flex gap-2.5">
        <CircleCheck size={16} className="mt-0.5 text-success" />
        <div>
          <h3 className="text-lead">Ready to import {countOf(total, "contact")}</h3>
          <p className="text-second">
            Existing contacts (matched by email) will be merged, not duplicated.
          </p>
        </div>
      </div>
      <BatchFields run={run} />
      <Plan
        total={total}
        mapped={mappingState(run.mapping).mappedCount}
        tag={batchTag(choices.name)}
      />
      <p className="-mt-1 text-center text-second text-small">
        {isImporting
          ? "Importing… please don't close this window"
          : "A database snapshot is taken automatically before commit."}
      </p>
    </div>
  );
}

interface StatusChoiceProps {
  value: string;
  onChange: (status: string) => void;
  disabled: boolean;
}

function StatusChoice({ value, onChange, disabled }: StatusChoiceProps) {
  const loaded = useLoad(() => apiClient.contactStatuses.list(), []);
  const statuses = loaded.state === "there" ? loaded.value.statuses : [];
  if (statuses.length === 0) return null;
  const usual = statuses.find((status) => status.is_default);
  return (
    <div className="grid items-end gap-x-4 gap-y-1 md:grid-cols-[5fr_3fr]">
      <FormField label="Status for these contacts">
        <SelectInput
          value={value}
          disabled={disabled}
          onChange={(event) => onChange(event.target.value)}
        >
          <option value="">
            {usual
              ? `New contacts get the default (${usual.name}); existing keep theirs`
              : "New contacts get no status; existing keep theirs"}
          </option>
          {statuses.map(({ id, name }) => (
            <option key={id} value={id}>
              Everyone in this file: {name}
            </option>
          ))}
        </SelectInput>
      </FormField>
      <p className="text-second text-small md:pb-px">
        A Status column in the file, if you map one, wins for its rows.
      </p>
    </div>
  );
}

/** As the account will show it, to the minute. */
const batchTag = (name: string) =>
  `imported · ${name.trim() || format(new Date(), "yyyy-MM-dd HH:mm")}`;

const optional = (label: string) => (
  <>
    {label} <span className="font-normal text-muted">(optional)</span>
  </>
);

function BatchFields({ run }: { run: ContactImport }) {
  const { choices, setChoices, isImporting } = run;
  const { name, extraTags } = choices;
  const tags = useLoad(() => apiClient.tags.list(), []);
  const length = name.trim().length;
  return (
    <FieldGrid>
      <div className="relative flex flex-col gap-1">
        <FormField label={optional("Name this import")}>
          <TextInput
            value={name}
            maxLength={IMPORT_NAME_MAX_LENGTH}
            disabled={isImporting}
            placeholder="Spring trade show, old newsletter list…"
            onChange={({ target }) =>
              setChoices({ ...choices, name: target.value.slice(0, IMPORT_NAME_MAX_LENGTH) })
            }
          />
        </FormField>
        {length > 0 && (
          <span className="absolute top-0 right-0 text-muted text-small">
            {length}/{IMPORT_NAME_MAX_LENGTH}
          </span>
        )}
        <p className="mt-1 flex flex-wrap items-center gap-x-2 text-second text-small">
          Imported contacts will be tagged <NeutralChip name={batchTag(name)} />
        </p>
        <p className="text-muted text-small">
          Every row gets this one tag, so you can find or undo the batch later. Name it if a date is
          not enough to tell imports apart.
        </p>
      </div>
      <div className="flex flex-col gap-2">
        <FormField label={optional("Also tag everyone with")}>
          <ExtraTagsInput
            tags={extraTags}
            onChange={(tags) => setChoices({ ...choices, extraTags: tags })}
            known={tags.state === "there" ? tags.value.map((tag) => tag.name) : []}
            disabled={isImporting}
          />
        </FormField>
        {extraTags.length > 0 && (
          <p className="flex flex-wrap items-center gap-1.5 text-second text-small">
            plus
            {extraTags.map((tag) => (
              <NeutralChip key={tag} name={tag} />
            ))}
          </p>
        )}
      </div>
    </FieldGrid>
  );
}

function Plan({ total, mapped, tag }: { total: number; mapped: number; tag: string }) {
  return (
    <FieldGrid className="border-line border-t pt-3 text-second text-small">
      <section>
        <h4 className="mb-2 font-semibold text-body text-ink">What we'll do</h4>
        <ul className="flex flex-col gap-2">
          <ImportPlanLine icon={Plus} accent>
            Up to <strong className="text-ink">{total.toLocaleString()}</strong> new{" "}
            {total === 1 ? "contact" : "contacts"} will be created.
          </ImportPlanLine>
          <ImportPlanLine icon={RefreshCw}>
            Existing contacts (matched by email) will be{" "}
            <strong className="text-ink">updated</strong>, not duplicated.
          </ImportPlanLine>
          <ImportPlanLine icon={Tag}>
            All imported rows get tagged with <NeutralChip name={tag} />.
          </ImportPlanLine>
        </ul>
      </section>
      <section>
        <h4 className="mb-2 font-semibold text-body text-ink">Heads up</h4>
        <ul className="flex flex-col gap-2">
          <ImportHeadsUpLine>
            Rows with no first name and no email are named by their phone number; rows with no name,
            email or phone are skipped.
          </ImportHeadsUpLine>
          <ImportHeadsUpLine>Phone numbers will be normalized to E.164 format.</ImportHeadsUpLine>
          <ImportHeadsUpLine>
            {countOf(mapped, "column")} mapped — others will be ignored.
          </ImportHeadsUpLine>
        </ul>
      </section>
    </FieldGrid>
  );
}

function ImportPlanLine(props: { icon: IconType; accent?: boolean; children: ReactNode }) {
  const { icon: Icon, accent, children } = props;
  return (
    <li className="flex gap-2.5">
      <Icon size={13} className={classes("mt-0.5", accent ? "text-accent-ink" : "text-second")} />
      <span className="min-w-0">{children}</span>
    </li>
  );
}

function ImportHeadsUpLine({ children }: { children: ReactNode }) {
  return (
    <li className="flex gap-3">
      <span aria-hidden="true" className="mt-1.25 ml-1 size-1.5 shrink-0 rounded-full bg-warning" />
      <span className="min-w-0">{children}</span>
    </li>
  );
}
