import { useState } from "react";
import { toast } from "sonner";
import type { AccountFigures } from "../../../bridge/contract/data.ts";
import { apiClient } from "../../api/client.ts";
import { ImportContactsWizard } from "../../import/index.ts";
import { Button } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { PageHeader, SettingRow } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { DangerZone } from "./danger-zone.tsx";
import { refreshAccount } from "./refresh.ts";
import { RestoreFromBackup } from "./restore.tsx";

const KINDS = [
  ["contacts", "Contacts"],
  ["companies", "Companies"],
  ["deals", "Deals"],
  ["tasks", "Tasks"],
] as const;

export function BackupExportSettings() {
  const figures = useLoad(() => apiClient.db.stats(), []);
  const [isImporting, setImporting] = useState(false);
  function refresh() {
    figures.reload();
    refreshAccount();
  }
  return (
    <>
      <PageHeader
        title="Backup & Export"
        sub={storageText(figures.state === "loaded" ? figures.value : null)}
      />
      <div className="mt-4">
        <SettingRow label="In your account" hint="What your Halvery account holds right now.">
          <span>{figuresText(figures.state === "loaded" ? figures.value : null)}</span>
        </SettingRow>
        <SettingRow label="Import contacts" hint="From CSV or Excel.">
          <Button onClick={() => setImporting(true)}>Import file</Button>
        </SettingRow>
        <SettingRow label="Export by entity" hint="Pick a table to export as CSV.">
          <ExportButtons />
        </SettingRow>
        <SettingRow label="Export everything" hint="A single JSON file with all your data.">
          <BackupButton />
        </SettingRow>
        <SettingRow
          label="Restore from backup"
          hint="Load a previously-exported JSON backup. Merge keeps existing rows; Replace wipes first."
        >
          <RestoreFromBackup onDone={refresh} />
        </SettingRow>
      </div>
      <DangerZone onReset={refresh} />
      <ImportContactsWizard
        open={isImporting}
        onClose={() => setImporting(false)}
        onCompleted={refresh}
      />
    </>
  );
}

/** Says where the data is stored. If it is only on this computer, reminds the user to make backups. */
function storageText(figures: AccountFigures | null): string {
  if (!figures) return "\u00a0";
  return figures.folder
    ? `Your data lies on this computer only, in ${figures.folder}. Export everything now and then, and keep the file somewhere else.`
    : "Your data lives in your Halvery account, not on this computer. Export it any time; restore when something gets lost.";
}

/** Shows a dash if the records couldn't be counted, because a zero would look as if they were lost. */
function figuresText(figures: AccountFigures | null): string {
  const count = (key: "contacts" | "companies" | "deals" | "messages", singular: string) =>
    figures && !figures.failed ? countOf(figures[key], singular, key) : `— ${key}`;
  return [
    count("contacts", "contact"),
    count("companies", "company"),
    count("deals", "deal"),
    count("messages", "message"),
  ].join(" · ");
}

function ExportButtons() {
  const [busy, setBusy] = useState(false);
  const [empty, setEmpty] = useState<string | null>(null);
  async function exportAll(kind: (typeof KINDS)[number][0]) {
    setBusy(true);
    setEmpty(null);
    try {
      const path = await apiClient.export.csv(kind);
      if (path) toast(`Exported ${kind} to ${path.split(/[\\/]/).at(-1)}.`);
      if (path === "") setEmpty(kind);
    } catch (failure) {
      toast.error("CSV export failed.", { description: cleanErrorMessage(failure) });
    }
    setBusy(false);
  }
  return (
    <>
      {KINDS.map(([kind, label]) => (
        <Button key={kind} disabled={busy} onClick={() => exportAll(kind)}>
          {label}
        </Button>
      ))}
      {empty && (
        <span role="status" className="text-muted">
          You have no {empty} yet.
        </span>
      )}
    </>
  );
}

function BackupButton() {
  const [busy, setBusy] = useState(false);
  async function exportJson() {
    setBusy(true);
    try {
      if (!(await apiClient.export.json())) return;
      const missing = await apiClient.export.backupLacks();
      if (missing)
        toast.error("Backup saved, but not whole.", { description: missing, duration: 30_000 });
      else toast("Backup saved.");
    } catch (failure) {
      toast.error("JSON export failed.", { description: cleanErrorMessage(failure) });
    } finally {
      setBusy(false);
    }
  }
  return (
    <Button disabled={busy} onClick={exportJson}>
      {busy ? "Exporting…" : "Export JSON"}
    </Button>
  );
}
