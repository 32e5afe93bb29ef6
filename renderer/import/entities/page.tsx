import { Upload } from "lucide-react";
import { useRef } from "react";
import { Link } from "react-router";
import { apiClient } from "../../api/client.ts";
import { BackLink } from "../../records/page/back-link.tsx";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { classes } from "../../ui/classes.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FormNotice } from "../../ui/form.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { PageHeader } from "../../ui/page.tsx";
import { dropAreaClass, useFileDrop } from "../../ui/use-file-drop.ts";
import { useLoad } from "../../ui/use-load.ts";
import { RecentImports } from "../undo.tsx";
import { customColumn, ENTITY_IMPORT_COLUMNS, type Entity } from "./columns.ts";
import { EntityPreview } from "./preview.tsx";
import { type EntityFile, type EntityImport, useEntityImport } from "./use-entity-import.ts";

const ABOUT = {
  companies:
    'One company per row. A company whose name you already have is updated: filled cells replace, empty ones don\'t. Every company in the file gets an "imported" tag so you can find the batch.',
  deals:
    "One deal per row. The stage is matched by name (an unknown or blank stage goes in your first open stage), the contact by email, and the company by name; a new company is created for you.",
};

function ImportRecordsPage({ entity }: { entity: Entity }) {
  const run = useEntityImport(entity);
  const { file, outcome } = run;
  const drop = useFileDrop(([dropped]) => {
    if (dropped && !run.isImporting) run.open(dropped);
  });
  return (
    <div
      {...drop.props}
      // The whole page accepts the file. Without this, a drop next to the drop area would start an import of contacts.
      className="flex min-h-full flex-col items-start gap-5 px-(--content-inset) pt-4 pb-5 *:max-w-220"
    >
      <div className="flex flex-col gap-2">
        <BackLink to="/contacts?import=1" label="Import contacts instead" />
        <PageHeader title={`Import ${entity}`} sub={ABOUT[entity]} />
      </div>
      {outcome && (
        <FormNotice tone={outcome.isGood ? "success" : "danger"}>
          {outcome.text}{" "}
          {outcome.isGood && (
            <Link to={`/${entity}`} className="font-medium underline">
              See them
            </Link>
          )}
        </FormNotice>
      )}
      {file ? (
        <OpenFile entity={entity} file={file} run={run} />
      ) : (
        <>
          <DropArea isOver={drop.isOver} onChoose={run.open} />
          <RecentImports />
        </>
      )}
    </div>
  );
}

function DropArea(props: { isOver: boolean; onChoose: (file: File) => void }) {
  const { isOver, onChoose } = props;
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={input}
        type="file"
        accept=".csv,.tsv,.txt,text/csv"
        aria-label="CSV file"
        hidden
        onChange={({ target }) => {
          const [file] = target.files ?? [];
          if (file) onChoose(file);
          target.value = "";
        }}
      />
      <button
        type="button"
        onClick={() => input.current?.click()}
        className={dropAreaClass(isOver)}
      >
        <Upload size={20} className={classes("mb-2", isOver ? "text-accent-ink" : "text-muted")} />
        <span className="font-medium">Choose a CSV file</span>
        <span className="text-muted text-small">or drop it here</span>
      </button>
    </>
  );
}

interface OpenFileProps {
  entity: Entity;
  file: EntityFile;
  run: EntityImport;
}

function OpenFile({ entity, file, run }: OpenFileProps) {
  const { preview, isImporting } = run;
  const plan = preview.state === "loaded" ? preview.value : null;
  // Existing deals aren't changed.
  const changes = (plan?.create ?? 0) + (entity === "companies" ? (plan?.update ?? 0) : 0);
  return (
    <>
      <ColumnTable entity={entity} file={file} run={run} />
      <Card title="What this import will do" className="w-full">
        <div role="status" className="min-h-14 px-4 pb-4">
          {preview.state === "failed" ? (
            <FailureLine onRetry={preview.reload}>
              Couldn't check the file: {preview.error}
            </FailureLine>
          ) : plan ? (
            <EntityPreview entity={entity} {...plan} />
          ) : (
            <p className="text-muted">Checking your file…</p>
          )}
        </div>
      </Card>
      <div className="flex flex-wrap gap-2">
        <SecondaryButton disabled={isImporting} onClick={run.close}>
          Choose another file
        </SecondaryButton>
        <PrimaryButton
          type="button"
          loading={isImporting}
          loadingLabel="Importing…"
          disabled={changes === 0}
          onClick={run.commit}
        >
          Import {file.rows.length.toLocaleString()} rows
        </PrimaryButton>
      </div>
    </>
  );
}

const RECORD_KINDS = { companies: "company", deals: "deal" } as const;

function ColumnTable({ entity, file, run }: OpenFileProps) {
  const fields = useLoad(() => apiClient.customFields.list(RECORD_KINDS[entity]), [entity]);
  const custom = fields.state === "loaded" ? fields.value.map(customColumn) : [];
  const columns = [...ENTITY_IMPORT_COLUMNS[entity], ...custom];
  return (
    <div className="hv-more-aside w-full rounded-lg border border-line">
      <table className="w-full shrink-0 border-collapse">
        <thead>
          <tr className="bg-quiet text-left text-second text-small">
            {["Column in your file", "Example", "Goes into"].map((title) => (
              <th key={title} scope="col" className="h-8 px-3 font-medium">
                {title}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {file.headers.map((header, i) => (
            <tr key={i} className="border-line border-t">
              <th scope="row" className="max-w-60 truncate px-3 text-left font-semibold">
                {header}
              </th>
              <td className="max-w-60 truncate px-3 text-second">{file.rows[0]?.[i]}</td>
              <td className="w-64 px-3 py-1.5">
                <SelectInput
                  aria-label={`Field for ${header}`}
                  value={run.mapping[i] ?? ""}
                  disabled={run.isImporting}
                  onChange={({ target }) => run.setColumn(i, target.value)}
                >
                  <option value="">— Skip —</option>
                  {columns.map(({ key, label }) => (
                    <option key={key} value={key}>
                      {label}
                    </option>
                  ))}
                </SelectInput>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

export const ImportCompaniesPage = () => <ImportRecordsPage entity="companies" />;
export const ImportDealsPage = () => <ImportRecordsPage entity="deals" />;
