import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { ImportPreview, ImportResult, ImportSource } from "../../../bridge/contract/import.ts";
import type { CustomImportTarget } from "../../../domain/import/targets.ts";
import { trackImportFailed, trackImportFinished } from "../../analytics/imports.ts";
import { apiClient } from "../../api/client.ts";
import { listCache } from "../../api/list-cache.ts";
import { thisSession } from "../../api/this-session.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";
import { type ImportFailure, importFailure } from "../failure.ts";
import { hasCompaniesAndAddress } from "./company-addresses.tsx";
import { guessMapping } from "./guess-mapping.ts";
import { guessSkipped, toImportMapping } from "./mapping.ts";
import { fileNameOf, type ImportChoices, importFile, previewFile } from "./source.ts";

export type Step = "upload" | "sheet" | "mapping" | "review";

interface OpenFile {
  source: ImportSource;
  preview: ImportPreview;
  sheet: number;
}

const LONG_TOAST = { duration: 8000 };

export function useContactImport(customTargets: CustomImportTarget[], onCompleted: () => void) {
  const [step, setStep] = useState<Step>("upload");
  const [file, setFile] = useState<OpenFile | null>(null);
  const [mapping, setMapping] = useState<string[]>([]);
  const [isLoading, setLoading] = useState(false);
  const [choices, setChoices] = useState<ImportChoices>({
    name: "",
    extraTags: [],
    status: "",
    hasCompanyAddresses: false,
  });
  const [isImporting, setImporting] = useState(false);
  const [failure, setFailure] = useState<ImportFailure | null>(null);
  const [result, setResult] = useState<ImportResult | null>(null);

  const headers = file?.preview.headers;
  useEffect(() => {
    if (headers) setMapping((chosen) => guessSkipped(chosen, headers, customTargets));
  }, [customTargets, headers]);

  /** Returns null if reading fails, or if the user chooses another file or closes the wizard meanwhile. */
  const latestLoad = useRef(0);
  useEffect(() => () => void latestLoad.current++, []);
  async function load(source: ImportSource, sheet: number, showError: (reason: string) => void) {
    const thisLoad = ++latestLoad.current;
    setLoading(true);
    try {
      const preview = await previewFile(source, sheet);
      return thisLoad === latestLoad.current ? preview : null;
    } catch (failure) {
      console.error("[import] preview failed:", failure);
      if (thisLoad === latestLoad.current)
        showError(cleanErrorMessage(failure, "Could not read file."));
      return null;
    } finally {
      if (thisLoad === latestLoad.current) setLoading(false);
    }
  }

  function mapColumns(preview: ImportPreview) {
    setMapping(guessMapping(preview.headers, customTargets, preview.rows));
    // Another list may have home addresses, which mustn't get onto the invoices of companies.
    setChoices((chosen) => ({ ...chosen, hasCompanyAddresses: false }));
    setStep("mapping");
  }

  async function openFile(source: ImportSource) {
    const preview = await load(source, 0, (reason) => toast.error(reason, LONG_TOAST));
    if (!preview) return;
    const hasSheets = sheetsOf(preview).length > 1;
    if (preview.headers.length === 0 && !hasSheets) {
      toast.error("File has no header row.");
      return;
    }
    setFile({ source, preview, sheet: 0 });
    setFailure(null);
    if (hasSheets) setStep("sheet");
    else mapColumns(preview);
  }

  async function openSheet({ source, sheet, preview: { sheets } }: OpenFile) {
    const preview = await load(source, sheet, (reason) =>
      toast.error("Could not read that sheet.", { ...LONG_TOAST, description: reason }),
    );
    if (!preview) return;
    if (preview.headers.length === 0) {
      toast.error(`Sheet "${sheets?.[sheet]?.name ?? sheet}" has no header row.`);
      return;
    }
    setFile({ source, preview, sheet });
    mapColumns(preview);
  }

  const isChecking = step === "review" && result === null;
  const check = useLoad<ImportResult | null>(async () => {
    if (!isChecking || !file) return null;
    return apiClient.import.dryRun(file.source, toImportMapping(mapping), file.sheet);
  }, [isChecking, file, mapping]);

  const checked = check.state === "loaded" ? check.value : null;

  async function commit({ source, preview, sheet }: OpenFile) {
    const about = { kind: "contacts", fileName: fileNameOf(source), rows: preview.total } as const;
    const isSameSession = thisSession();
    setImporting(true);
    setFailure(null);
    try {
      const imported = await importFile(source, toImportMapping(mapping), sheet, {
        ...choices,
        hasCompanyAddresses: asksForCompanies && choices.hasCompanyAddresses,
      });
      for (const kind of ["contacts", "companies"] as const) listCache.invalidate(kind);
      setResult(imported);
      trackImportFinished(about, { ...imported, warnings: imported.errors.length });
      toast(importedText(imported));
      onCompleted();
    } catch (error) {
      // The user has signed out. The import goes on, but whoever signs in next mustn't see this error.
      if (!isSameSession()) return;
      console.error("[import] failed:", error);
      const failure = importFailure(error);
      setFailure(failure);
      if (!checked) check.reload();
      trackImportFailed(about, failure.reason);
      toast.error(`${failure.outcome} The reason is shown in the window.`);
    } finally {
      setImporting(false);
    }
  }

  const sheets = sheetsOf(file?.preview);
  const asksForCompanies = file !== null && hasCompaniesAndAddress(file.preview, mapping);
  return {
    step,
    steps: STEPS.filter((name) => name !== "sheet" || sheets.length > 1),
    file,
    sheets,
    mapping,
    isLoading,
    choices,
    /** Whether to ask if the addresses are those of the companies, too. */
    asksForCompanies,
    check,
    /** The number of contacts to import. Until the check is done, this is the number of rows. */
    count: checked ? checked.created + checked.updated : (file?.preview.total ?? 0),
    isImporting,
    failure,
    result,
    openFile,
    chooseSheet: (sheet: number) => setFile((opened) => opened && { ...opened, sheet }),
    setTarget: (column: number, target: string) => setMapping((old) => old.with(column, target)),
    setChoices,
    goTo: setStep,
    openSheet: () => file && openSheet(file),
    commit: () => file && commit(file),
  };
}

export type ContactImport = ReturnType<typeof useContactImport>;

const STEPS: Step[] = ["upload", "sheet", "mapping", "review"];

const sheetsOf = (preview: ImportPreview | undefined) => preview?.sheets ?? [];

function importedText({ created, updated, skipped }: ImportResult): string {
  const parts = [`Imported ${countOf(created, "contact")}`];
  if (updated > 0) parts.push(`updated ${updated.toLocaleString()}`);
  if (skipped > 0) parts.push(`skipped ${skipped.toLocaleString()}`);
  return parts.join(" · ");
}
