import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { eachCsvRow } from "../../../domain/import/csv-rows.ts";
import { findHeaderRow, MAX_ROWS_ABOVE } from "../../../domain/import/header-row.ts";
import { decodeTextFile } from "../../../domain/import/text-file.ts";
import { trackImportFailed, trackImportFinished } from "../../analytics/imports.ts";
import { apiClient } from "../../api/client.ts";
import { listCache } from "../../api/list-cache.ts";
import { thisSession } from "../../api/this-session.ts";
import { finish, type Work } from "../../records/list/slices.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";
import { importFailure } from "../failure.ts";
import { type Entity, encodeEntityImportRows, guessEntityColumns } from "./columns.ts";

export interface EntityFile {
  name: string;
  headers: string[];
  rows: string[][];
}

/** Shown until the user opens another file. */
export interface Outcome {
  isGood: boolean;
  text: string;
}

export function useEntityImport(entity: Entity) {
  const [file, setFile] = useState<EntityFile | null>(null);
  const [mapping, setMapping] = useState<string[]>([]);
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const [isImporting, setImporting] = useState(false);
  const preview = usePreview(entity, file, mapping);
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  /** Uses a toast if the user has left the page meanwhile. */
  function showOutcome(outcome: Outcome) {
    if (isShown.current) setOutcome(outcome);
    else toast[outcome.isGood ? "success" : "error"](outcome.text);
  }

  async function open(chosen: File) {
    setOutcome(null);
    try {
      const bytes = new Uint8Array(await chosen.arrayBuffer());
      const next = await finish(readEntityCsv(entity, chosen.name, bytes));
      setFile(next);
      setMapping(guessEntityColumns(entity, next.headers));
    } catch (failure) {
      setOutcome({ isGood: false, text: cleanErrorMessage(failure, "Could not read file.") });
    }
  }

  async function commit({ name, rows }: EntityFile) {
    const about = { kind: entity, fileName: name, rows: rows.length };
    const label = name.replace(/\.[^.]+$/, "").slice(0, 50);
    const isSameSession = thisSession();
    setImporting(true);
    setOutcome(null);
    try {
      const body = await finish(encodeEntityImportRows(rows, mapping));
      const reply = await apiClient.importEntities(entity, body, { label });
      const { created = 0, updated = 0, skipped = 0 } = reply;
      for (const kind of ["companies", "deals"] as const) listCache.invalidate(kind);
      trackImportFinished(about, { created, updated, skipped });
      showOutcome({ isGood: true, text: addedText(entity, created, updated) });
      setFile(null);
    } catch (error) {
      // The user has signed out. The import goes on, but whoever signs in next mustn't see this error.
      if (!isSameSession()) return;
      console.error("[import] failed:", error);
      const { outcome, reason } = importFailure(error);
      trackImportFailed(about, reason);
      showOutcome({ isGood: false, text: `${outcome} ${reason}` });
    } finally {
      setImporting(false);
    }
  }

  return {
    file,
    mapping,
    outcome,
    isImporting,
    preview,
    open: (chosen: File) => void open(chosen),
    close: () => setFile(null),
    setColumn: (column: number, key: string) => setMapping((old) => old.with(column, key)),
    commit: () => file && void commit(file),
  };
}

export type EntityImport = ReturnType<typeof useEntityImport>;

function* readEntityCsv(entity: Entity, name: string, bytes: Uint8Array): Work<EntityFile> {
  const rows: string[][] = [];
  for (const row of eachCsvRow(decodeTextFile(bytes))) {
    if (row.some((cell) => cell.trim())) rows.push(row);
    yield;
  }
  const first = rows.slice(0, MAX_ROWS_ABOVE);
  const isKnown = (header: string) => guessEntityColumns(entity, [header])[0] !== "";
  const [headers] = rows.splice(0, findHeaderRow(first, isKnown) + 1).slice(-1);
  if (!headers || rows.length === 0) {
    throw new Error("The file needs a header row and at least one row.");
  }
  return { name, headers, rows };
}

/** Waits for further changes, because each preview sends the whole file. */
const PREVIEW_DELAY_MS = 400;

function usePreview(entity: Entity, file: EntityFile | null, mapping: string[]) {
  const [request, setRequest] = useState<{ rows: string[][]; mapping: string[] } | null>(null);
  useEffect(() => {
    setRequest(null);
    if (!file) return;
    const pause = setTimeout(() => setRequest({ rows: file.rows, mapping }), PREVIEW_DELAY_MS);
    return () => clearTimeout(pause);
  }, [file, mapping]);

  return useLoad(async () => {
    if (!request) return null;
    const rows = await finish(encodeEntityImportRows(request.rows, request.mapping));
    return apiClient.importEntities(entity, rows, { preview: true });
  }, [entity, request]);
}

const addedText = (entity: Entity, created: number, updated: number): string =>
  entity === "companies"
    ? `${countOf(created, "company", "companies")} added, ${updated.toLocaleString()} updated.`
    : `${countOf(created, "deal")} added.`;
