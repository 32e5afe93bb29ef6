import { useState } from "react";
import { toast } from "sonner";
import type { RestoreReply } from "../../../domain/api/data.ts";
import { apiClient } from "../../api/client.ts";
import { Button } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { DangerDialog } from "./danger-dialog.tsx";
import { restoreResultMessage } from "./restore-result.ts";

const FAILED = "Restore failed";
/** These messages are long, so they are shown longer than others. */
const TOAST_MS = 10_000;

export function RestoreFromBackup({ onDone }: { onDone: () => void }) {
  const [busy, setBusy] = useState(false);
  /** The path of the backup, while the dialog for "Replace" is open. */
  const [replacing, setReplacing] = useState<string | null>(null);

  async function chooseFile(use: (path: string) => void) {
    try {
      const path = await apiClient.import.openDialog("backup");
      if (!path) return;
      if (/\.json$/i.test(path)) use(path);
      else toast.error('Pick a .json file exported via "Export everything".');
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, FAILED));
    }
  }

  async function merge(path: string) {
    setBusy(true);
    try {
      const result = await apiClient.import.restore(path, "merge");
      if (result.ok) showResult(result);
      else toast.error(cleanErrorMessage(result, FAILED));
      onDone();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, FAILED), { duration: TOAST_MS });
    }
    setBusy(false);
  }

  return (
    <>
      <Button disabled={busy} onClick={() => chooseFile(merge)}>
        {busy ? "Restoring…" : "Merge from backup"}
      </Button>
      <Button disabled={busy} onClick={() => chooseFile(setReplacing)}>
        Replace with backup
      </Button>
      {replacing && (
        <DangerDialog
          title="Replace your data with the backup?"
          name="Replace your data with the backup"
          word="RESTORE"
          button="Replace"
          busyLabel="Replacing…"
          failed={FAILED}
          run={(proof) => apiClient.import.restore(replacing, "replace", proof)}
          onClose={() => setReplacing(null)}
          onDone={(result) => {
            setReplacing(null);
            showResult(result);
            onDone();
          }}
        >
          <p>
            Replace permanently deletes every record currently in your account (contacts, companies,
            deals, tasks, notes, addresses, tag links, custom-field values, texts, email) and puts
            the contents of the backup in their place.
          </p>
          <p>This affects every device and cannot be undone.</p>
        </DangerDialog>
      )}
    </>
  );
}

function showResult(result: RestoreReply): void {
  const { message, isError, keptNote, recordingNote } = restoreResultMessage(result);
  if (isError) toast.error(message, { duration: TOAST_MS });
  else toast(message, { duration: TOAST_MS });
  for (const note of [keptNote, recordingNote]) if (note) toast(note, { duration: TOAST_MS });
}
