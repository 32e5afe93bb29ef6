import { Upload } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { toast } from "sonner";
import type { UploadedPdf } from "../../../domain/api/documents.ts";
import { MAX_PDF_BYTES } from "../../../domain/signing.ts";
import { classes } from "../../ui/classes.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { dropAreaClass, useFileDrop } from "../../ui/use-file-drop.ts";

export interface ChosenPdf {
  name: string;
  data: Uint8Array<ArrayBuffer>;
}

/**
 * Accepts a PDF by its type or its name, because some computers don't know the type. The service checks the content.
 */
async function readPdf(file: File | undefined, onChoose: (pdf: ChosenPdf) => void): Promise<void> {
  if (!file) return;
  const isPdf = file.type === "application/pdf" || /\.pdf$/i.test(file.name);
  if (!isPdf) return void toast.error(`${file.name} isn't a PDF. Save it as a PDF first.`);
  if (file.size > MAX_PDF_BYTES) return void toast.error("That PDF is over 10 MB.");
  try {
    onChoose({ name: file.name, data: new Uint8Array(await file.arrayBuffer()) });
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Could not read the file."));
  }
}

interface PdfPickerProps extends Omit<ComponentProps<"label">, "onChange"> {
  onChoose: (pdf: ChosenPdf) => void;
  disabled?: boolean;
}

/** A click on its children opens the file dialog. */
export const PdfPicker = (props: PdfPickerProps) => {
  const { onChoose, disabled, className, children, ...label } = props;
  return (
    <label
      {...label}
      className={classes(
        "cursor-pointer has-focus-visible:outline-2 has-focus-visible:outline-ink has-focus-visible:outline-offset-2",
        disabled && "pointer-events-none opacity-40",
        className,
      )}
    >
      <input
        type="file"
        accept="application/pdf,.pdf"
        disabled={disabled}
        onChange={({ target }) => {
          void readPdf(target.files?.[0], onChoose);
          // Without this, the same file couldn't be chosen again.
          target.value = "";
        }}
        className="sr-only"
      />
      {children}
    </label>
  );
};

interface PdfDropZoneProps {
  title: string;
  hint: ReactNode;
  isChecking: boolean;
  onChoose: (pdf: ChosenPdf) => void;
}

export function PdfDropZone({ title, hint, isChecking, onChoose }: PdfDropZoneProps) {
  const { isOver, props } = useFileDrop(([file]) => void readPdf(file, onChoose));
  return (
    <PdfPicker
      {...props}
      disabled={isChecking}
      onChoose={onChoose}
      className={dropAreaClass(isOver)}
    >
      <Upload size={20} className={classes("mb-2", isOver ? "text-accent-ink" : "text-muted")} />
      <span className="font-medium">{isChecking ? "Checking the PDF…" : title}</span>
      <span className="max-w-130 text-muted text-small">{hint}</span>
    </PdfPicker>
  );
}

export const nameWithoutPdf = (name: string): string => name.replace(/\.pdf$/i, "");

export const toUpload = ({ name, data }: ChosenPdf): UploadedPdf => ({
  name,
  b64: data.toBase64(),
});
