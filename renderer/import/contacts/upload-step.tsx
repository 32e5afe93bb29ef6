import { BookOpen, Download, Mail, Upload } from "lucide-react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { dropAreaClass, useFileDrop } from "../../ui/use-file-drop.ts";
import { dropError } from "../drop.tsx";
import { RecentImports } from "../undo.tsx";
import { fileBaseName } from "./source.ts";
import type { ContactImport } from "./use-contact-import.ts";

export interface FileChoice {
  browse: () => void;
  takeFile: (file: File) => void;
}

export function useFileChoice({ openFile }: Pick<ContactImport, "openFile">): FileChoice {
  async function browse() {
    try {
      const path = await apiClient.import.openDialog();
      if (path) await openFile({ path });
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not read file."));
    }
  }
  async function takeFile(file: File) {
    const { name, size, type, lastModified } = file;
    console.debug("[import] drop received", { name, size, type, lastModified });
    const refusal = dropError(file);
    if (refusal) {
      toast.error(refusal);
      return;
    }
    let buffer: ArrayBuffer;
    try {
      buffer = await file.arrayBuffer();
    } catch (failure) {
      console.error("[import] failed to read dropped file:", failure);
      toast.error("Could not read the dropped file.");
      return;
    }
    console.debug("[import] buffered", buffer.byteLength, "bytes from", name);
    await openFile({ buffer, filename: name });
  }
  return { browse: () => void browse(), takeFile: (file) => void takeFile(file) };
}

interface UploadStepProps {
  isLoading: boolean;
  choice: FileChoice;
  onClose: () => void;
  onShowReference: () => void;
  onUndone: () => void;
}

export function UploadStep(props: UploadStepProps) {
  const { isLoading, choice, onClose, onShowReference, onUndone } = props;
  return (
    <div className="flex flex-col gap-4">
      <DropArea isLoading={isLoading} choice={choice} />
      <MailboxLink onClose={onClose} />
      <div>
        <h3 className="mb-2 font-semibold">Need help formatting?</h3>
        <div className="flex flex-wrap gap-2">
          <SecondaryButton icon={Download} onClick={downloadTemplate}>
            Download template
          </SecondaryButton>
          <SecondaryButton icon={BookOpen} onClick={onShowReference}>
            Field reference
          </SecondaryButton>
        </div>
      </div>
      <RecentImports onUndone={onUndone} />
    </div>
  );
}

function DropArea({ isLoading, choice }: Pick<UploadStepProps, "isLoading" | "choice">) {
  const { isOver, props } = useFileDrop(([file]) => {
    if (file) choice.takeFile(file);
  });
  return (
    <button type="button" onClick={choice.browse} {...props} className={dropAreaClass(isOver)}>
      <Upload size={20} className={classes("mb-2", isOver ? "text-accent-ink" : "text-muted")} />
      <span className="font-medium">
        {isLoading
          ? "Reading file…"
          : "Drag a CSV, Excel or contact card (.vcf) file here, or click to browse"}
      </span>
      <span className="max-w-130 text-muted text-small">
        Up to 50,000 rows. CSV (UTF-8), XLSX, or a contact card file exported from your phone or
        Google Contacts. Multi-sheet workbooks let you pick which sheet to import.
      </span>
    </button>
  );
}

const MAILBOX_PAGE = "/import/email";

function MailboxLink({ onClose }: Pick<UploadStepProps, "onClose">) {
  const navigate = useNavigate();
  return (
    <button
      type="button"
      onClick={() => {
        onClose();
        navigate(MAILBOX_PAGE);
      }}
      className="flex items-center gap-3 rounded-lg border border-edge px-4 py-3 text-left transition-colors hover:border-edge-strong hover:bg-quiet"
    >
      <Mail size={16} className="text-muted" />
      <span className="min-w-0 flex-1">
        <span className="block font-medium">No file? Add the people you've emailed</span>
        <span className="block text-muted text-small">
          From your connected email: you pick who to add.
        </span>
      </span>
      <span className="font-medium text-second">Open →</span>
    </button>
  );
}

async function downloadTemplate() {
  try {
    const path = await apiClient.import.downloadTemplate();
    if (path) toast(`Template saved to ${fileBaseName(path)}.`);
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Could not save the template."));
  }
}
