/** Imports the bookings of a Calendly export, after a preview. */
import { FileUp, Upload } from "lucide-react";
import { useRef, useState } from "react";
import { toast } from "sonner";
import type { BookingsImportReply, BookingsPreview } from "../../../domain/api/calendar.ts";
import { apiClient } from "../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { classes } from "../../ui/classes.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { Modal } from "../../ui/modal.tsx";
import { useFileDrop } from "../../ui/use-file-drop.ts";
import { useLoad } from "../../ui/use-load.ts";
import { csvRowsToRecords, readCsvRows } from "./csv.ts";
import { ImportDone, ImportPlan, ReadingDetails } from "./outcome.tsx";

interface CalendlyImportDialogProps {
  onClose: () => void;
  onImported: () => void;
}

interface ChosenFile {
  name: string;
  records: Record<string, string>[];
}

export function CalendlyImportDialog({ onClose, onImported }: CalendlyImportDialogProps) {
  const [file, setFile] = useState<ChosenFile>();
  const [includePast, setIncludePast] = useState(true);
  const [done, setDone] = useState<BookingsImportReply["done"]>();
  const [stepError, setStepError] = useState("");
  const [busy, setBusy] = useState<"reading" | "importing" | null>(null);
  // Keep the old preview while the new one is loading. Otherwise the checkbox that was just clicked would disappear.
  const load = useLoad(
    async () =>
      file && { file, ...(await apiClient.calendlyImport.preview(file.records, includePast)) },
    [file, includePast],
    { keep: true },
  );
  const isPreviewing =
    file !== undefined &&
    (load.state === "loading" || (load.state === "loaded" && load.refreshing));
  const previewError = isPreviewing || load.state === "loading" ? undefined : load.error;
  const preview =
    load.state === "loaded" && !previewError && load.value?.file === file ? load.value : undefined;
  const error = stepError || previewError;
  const isBusy = busy !== null || isPreviewing;

  async function runStep(step: typeof busy, fallbackError: string, run: () => Promise<void>) {
    setBusy(step);
    setStepError("");
    try {
      await run();
    } catch (failure) {
      setStepError(cleanErrorMessage(failure, fallbackError));
    }
    setBusy(null);
  }

  const choose = (chosen: File) =>
    runStep("reading", "Could not read the file.", async () => {
      setFile(undefined);
      const records = csvRowsToRecords(await readCsvRows(chosen));
      if (records.length === 0) throw new Error("The file has no rows under its header.");
      setFile({ name: chosen.name, records });
    });

  const run = () =>
    runStep("importing", "Import failed.", async () => {
      const reply = await apiClient.calendlyImport.run(file?.records ?? [], includePast);
      setDone(reply.done);
      toast.success("Calendly import finished.");
      onImported();
    });

  return (
    <Modal
      open
      onClose={onClose}
      dismissOnClickOutside
      icon={FileUp}
      title="Import from Calendly"
      footer={
        done ? (
          <PrimaryButton type="button" onClick={onClose}>
            Close
          </PrimaryButton>
        ) : (
          preview && (
            <>
              <SecondaryButton disabled={isBusy} onClick={onClose}>
                Cancel
              </SecondaryButton>
              <PrimaryButton
                type="button"
                loading={busy === "importing"}
                loadingLabel="Importing…"
                disabled={isBusy || !hasWork(preview)}
                onClick={run}
              >
                Import
              </PrimaryButton>
            </>
          )
        )
      }
    >
      {done ? (
        <ImportDone done={done} />
      ) : (
        <div className="flex flex-col gap-4">
          <p className="text-second">
            In Calendly, open <b className="font-semibold">Scheduled Events</b> (or the Calendar
            page), set the date range to everything, and choose{" "}
            <b className="font-semibold">Export</b>. Drop that CSV here. Halvery makes a meeting
            type per event type, a contact per invitee and a meeting per booking. Nothing is sent to
            anyone, and nothing goes to your calendar: Calendly already put the meetings there.
          </p>
          <DropZone name={file?.name} isReading={busy === "reading"} onFile={choose} />
          {error && (
            <p role="alert" className="text-danger">
              {error}
            </p>
          )}
          {isPreviewing && <p className="text-muted">Reading the file…</p>}
          {preview && <ImportPlan preview={preview} />}
          {preview && (
            <Checkbox
              label="Include past bookings (they go on each contact's record as history)"
              checked={includePast}
              disabled={busy === "importing"}
              onChange={setIncludePast}
            />
          )}
          {preview && <ReadingDetails preview={preview} />}
        </div>
      )}
    </Modal>
  );
}

function hasWork({ meeting_types, contacts, meetings }: BookingsPreview): boolean {
  const changes = meetings.create + meetings.link + (meetings.gone ?? 0);
  return changes + meeting_types.create + contacts.create > 0;
}

interface DropZoneProps {
  name: string | undefined;
  isReading: boolean;
  onFile: (file: File) => void;
}

function DropZone({ name, isReading, onFile }: DropZoneProps) {
  const input = useRef<HTMLInputElement>(null);
  const { isOver, props } = useFileDrop(([dropped]) => dropped && onFile(dropped));
  return (
    <>
      <button
        type="button"
        onClick={() => input.current?.click()}
        {...props}
        className={classes(
          "flex flex-col items-center gap-1 rounded-lg border border-dashed px-4 py-6 transition-colors",
          isOver ? "border-accent bg-accent-soft" : "border-edge hover:border-edge-strong",
          isReading && "opacity-40",
        )}
      >
        <Upload size={16} className="mb-1 text-second" />
        <span className="font-semibold [overflow-wrap:anywhere]">
          {name ?? "Drop the Calendly export here, or click to choose it"}
        </span>
        <span className="text-muted text-small">A .csv file from Calendly's Export button</span>
      </button>
      <input
        ref={input}
        hidden
        type="file"
        accept=".csv,text/csv"
        onChange={(event) => {
          const [chosen] = event.target.files ?? [];
          if (chosen) onFile(chosen);
          event.target.value = "";
        }}
      />
    </>
  );
}
