/** Loads a backup into the account, beside what is there or in its place. */
import { useState } from "react";
import { toast } from "sonner";
import type { RestoreReply } from "../../../domain/api/data.ts";
import { apiClient } from "../../api/client.ts";
import { Button } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { DangerDialog } from "./danger-dialog.tsx";
import { restoreResultMessage } from "./restore-result.ts";

const FAILED = "Restore failed";
/** Long enough to be read. */
const SHOWS = 10_000;

export function RestoreFromBackup({ onDone }: { onDone: () => void }) {
  const [busy, setBusy] = useState(false);
  /** The file whose replace is being asked about. */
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
      toast.error(cleanErrorMessage(failure, FAILED), { duration: SHOWS });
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
          act={(proof) => apiClient.import.restore(replacing, "replace", proof)}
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
  const { message, isError, kept, off } = restoreResultMessage(result);
  if (isError) toast.error(message, { duration: SHOWS });
  else toast(message, { duration: SHOWS });
  for (const more of [kept, off]) if (more) toast(more, { duration: SHOWS });
}
