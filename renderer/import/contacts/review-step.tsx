import { format } from "date-fns";
import { CircleCheck } from "lucide-react";
import type { ContactStatusRecord } from "../../../domain/api/deals.ts";
import { IMPORT_NAME_MAX_LENGTH } from "../../../domain/import/contacts.ts";
import { useHasTagWorkflows } from "../../records/use-has-tag-workflows.ts";
import { countOf } from "../../ui/counts.ts";
import { FieldGrid, FormField, FormNotice } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { CompanyAddressesChoice } from "./company-addresses.tsx";
import { ImportDryRunSummary } from "./dry-run-summary.tsx";
import { ExtraTagsInput, NeutralChip } from "./extra-tags-input.tsx";
import { ImportPlan } from "./import-plan.tsx";
import { mappingState } from "./mapping.ts";
import { StatusChoice } from "./status-choice.tsx";
import type { ContactImport } from "./use-contact-import.ts";

interface ReviewStepProps {
  run: ContactImport;
  account: AccountChoices;
}

interface AccountChoices {
  statuses: ContactStatusRecord[];
  tagNames: string[];
}

export function ReviewStep({ run, account }: ReviewStepProps) {
  const { check, count, failure, isImporting, choices, setChoices } = run;
  const total = run.file?.preview.total ?? 0;
  const checkResult = check.state === "loaded" ? check.value : null;
  const importsNothing = checkResult !== null && count === 0;
  const change = (changed: Partial<typeof choices>) => setChoices({ ...choices, ...changed });
  return (
    <div className="flex flex-col gap-3.5">
      <ImportDryRunSummary
        check={checkResult}
        error={check.state === "failed" ? check.error : null}
        isImporting={isImporting}
      />
      {importsNothing && (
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
        statuses={account.statuses}
        value={choices.status}
        onChange={(status) => change({ status })}
        disabled={isImporting}
      />
      {run.asksForCompanies && (
        <CompanyAddressesChoice
          checked={choices.hasCompanyAddresses}
          onChange={(hasCompanyAddresses) => change({ hasCompanyAddresses })}
          disabled={isImporting}
        />
      )}
      <div className="flex gap-2.5">
        <CircleCheck size={16} className="mt-0.5 text-success" />
        <div>
          <h3 className="text-lead">Ready to import {countOf(count, "contact")}</h3>
          <p className="text-second">
            Existing contacts (matched by email) will be merged, not duplicated.
          </p>
        </div>
      </div>
      <BatchFields run={run} tagNames={account.tagNames} />
      <ImportPlan
        maxNew={checkResult?.created ?? count}
        mappedColumns={mappingState(run.mapping).mappedCount}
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

const batchTag = (name: string) =>
  `imported · ${name.trim() || format(new Date(), "yyyy-MM-dd HH:mm")}`;

const optional = (label: string) => (
  <>
    {label} <span className="font-normal text-muted">(optional)</span>
  </>
);

function BatchFields({ run, tagNames }: { run: ContactImport; tagNames: string[] }) {
  const { choices, setChoices, isImporting } = run;
  const { name, extraTags } = choices;
  const length = name.trim().length;
  return (
    <FieldGrid>
      {/* Keeps room for a long tag, so that nothing below moves while the user types the name. */}
      <div className="relative flex flex-col gap-1 md:min-h-33.5">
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
            tagNames={tagNames}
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
        {extraTags.length > 0 && <NoWorkflows />}
      </div>
    </FieldGrid>
  );
}

/** Without this, people tag the visitors of a fair here, and wait for a follow-up that never comes. */
const NoWorkflows = () =>
  useHasTagWorkflows() && (
    <p className="text-second text-small">
      An import starts no workflow. To start one by a tag, leave the tag out here, and add it in the
      contacts list afterwards.
    </p>
  );
