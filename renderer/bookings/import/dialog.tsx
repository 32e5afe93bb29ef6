/** The bookings of a Calendly export: what they would become, and then the import. */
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
import { csvRowsToRecords, readCsvRows } from "./csv.ts";
import { HowItWasRead, ImportDone, ImportPlan } from "./outcome.tsx";

interface CalendlyImportDialogProps {
  onClose: () => void;
  onImported: () => void;
}

type Busy = "reading" | "previewing" | "importing" | null;

interface Chosen {
  name: string;
  records: Record<string, string>[];
}

export function CalendlyImportDialog({ onClose, onImported }: CalendlyImportDialogProps) {
  const [file, setFile] = useState<Chosen>();
  const [includePast, setIncludePast] = useState(true);
  const [preview, setPreview] = useState<BookingsPreview>();
  const [done, setDone] = useState<BookingsImportReply["done"]>();
  const [error, setError] = useState("");
  const [busy, setBusy] = useState<Busy>(null);
  const latest = useRef<object>(null);

  async function attempt(what: Busy, otherwise: string, run: () => Promise<void>) {
    setBusy(what);
    setError("");
    try {
      await run();
    } catch (failure) {
      setError(cleanErrorMessage(failure, otherwise));
    }
    setBusy(null);
  }

  const showPreview = (records: Chosen["records"], past: boolean) =>
    attempt("previewing", "Could not read the file.", async () => {
      const asked = { records, past };
      latest.current = asked;
      // The one before stays until then, and with it the box that was just ticked.
      const answer = await apiClient.calendlyImport.preview(records, past).catch((failure) => {
        setPreview(undefined);
        throw failure;
      });
      if (latest.current === asked) setPreview(answer);
    });

  async function choose(chosen: File | undefined) {
    if (!chosen) return;
    setPreview(undefined);
    let records: Chosen["records"] = [];
    await attempt("reading", "Could not read the file.", async () => {
      records = csvRowsToRecords(await readCsvRows(chosen));
      if (records.length === 0) throw new Error("The file has no rows under its header.");
      setFile({ name: chosen.name, records });
    });
    if (records.length > 0) await showPreview(records, includePast);
  }

  const run = () =>
    attempt("importing", "Import failed.", async () => {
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
              <SecondaryButton disabled={busy !== null} onClick={onClose}>
                Cancel
              </SecondaryButton>
              <PrimaryButton
                type="button"
                loading={busy === "importing"}
                loadingLabel="Importing…"
                disabled={busy !== null || !hasWork(preview)}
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
          {busy === "previewing" && <p className="text-muted">Reading the file…</p>}
          {preview && <ImportPlan preview={preview} />}
          {preview && (
            <Checkbox
              label="Include past bookings (they go on each contact's record as history)"
              checked={includePast}
              disabled={busy === "importing"}
              onChange={(past) => {
                setIncludePast(past);
                if (file) showPreview(file.records, past);
              }}
            />
          )}
          {preview && <HowItWasRead preview={preview} />}
        </div>
      )}
    </Modal>
  );
}

function hasWork({ meeting_types, contacts, meetings }: BookingsPreview): boolean {
  return meetings.create + meetings.link + meeting_types.create + contacts.create > 0;
}

interface DropZoneProps {
  name: string | undefined;
  isReading: boolean;
  onFile: (file: File | undefined) => void;
}

function DropZone({ name, isReading, onFile }: DropZoneProps) {
  const input = useRef<HTMLInputElement>(null);
  const { isOver, props } = useFileDrop(([dropped]) => onFile(dropped));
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
          onFile(event.target.files?.[0]);
          event.target.value = "";
        }}
      />
    </>
  );
}
