/** Imports contacts from a spreadsheet or contact cards. */
import { ArrowRight, Check, Upload } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import type { CustomImportTarget } from "../../../domain/import/targets.ts";
import { apiClient } from "../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { Modal } from "../../ui/modal.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { WizardStepIndicator } from "../../ui/wizard-steps.tsx";
import { useDroppedFile } from "../drop.tsx";
import { undoImport } from "../undo.tsx";
import { ImportFieldReferenceDialog } from "./field-reference.tsx";
import { mappingState, missingColumn } from "./mapping.ts";
import { MappingStep } from "./mapping-step.tsx";
import { ImportResultStep } from "./result-step.tsx";
import { ReviewStep } from "./review-step.tsx";
import { SheetStep } from "./sheet-step.tsx";
import { UploadStep, useFileChoice } from "./upload-step.tsx";
import { type ContactImport, type Step, useContactImport } from "./use-contact-import.ts";

interface ImportContactsWizardProps {
  open: boolean;
  onClose: () => void;
  /** Called after an import, while the wizard still shows the result. */
  onCompleted: () => void;
}

export function ImportContactsWizard({ open, ...props }: ImportContactsWizardProps) {
  return open && <OpenWizard {...props} />;
}

const STEP_LABELS: Record<Step, string> = {
  upload: "Upload file",
  sheet: "Pick sheet",
  mapping: "Map columns",
  review: "Review & import",
};

const NO_TARGETS: CustomImportTarget[] = [];

function OpenWizard({ onClose, onCompleted }: Omit<ImportContactsWizardProps, "open">) {
  const fields = useLoad(async () => {
    const list = await apiClient.customFields.list("contact");
    return list.map(({ field_key, label }) => ({ value: `cf:${field_key}`, name: label }));
  }, []);
  const statuses = useLoad(() => apiClient.contactStatuses.list(), []);
  const tags = useLoad(() => apiClient.tags.list(), []);
  const customTargets = fields.state === "loaded" ? fields.value : NO_TARGETS;
  const account = {
    statuses: statuses.state === "loaded" ? statuses.value.statuses : [],
    tagNames: tags.state === "loaded" ? tags.value.map(({ name }) => name) : [],
  };
  const run = useContactImport(customTargets, onCompleted);
  const choice = useFileChoice(run);
  const [showsReference, setShowsReference] = useState(false);
  useDroppedFile(choice.takeFile);

  const { step, steps, result, isImporting } = run;
  useDropsElsewhere(step === "upload" ? choice.takeFile : () => {});
  const showReference = () => setShowsReference(true);
  return (
    <Modal
      open
      onClose={onClose}
      dismissable={!isImporting}
      title="Import contacts"
      icon={Upload}
      size="wide"
      band={
        <WizardStepIndicator
          step={result ? steps.length + 1 : steps.indexOf(step) + 1}
          labels={steps.map((name) => STEP_LABELS[name])}
        />
      }
      footerStart={!result && `step ${steps.indexOf(step) + 1} of ${steps.length}`}
      footer={
        <Buttons
          run={run}
          onBrowse={choice.browse}
          onClose={onClose}
          onUndone={() => {
            onCompleted();
            onClose();
          }}
        />
      }
    >
      {step === "upload" && (
        <UploadStep
          isLoading={run.isLoading}
          choice={choice}
          onClose={onClose}
          onShowReference={showReference}
          onUndone={onCompleted}
        />
      )}
      {step === "sheet" && <SheetStep run={run} />}
      {step === "mapping" && (
        <MappingStep run={run} customTargets={customTargets} onShowReference={showReference} />
      )}
      {step === "review" &&
        (result ? (
          <ImportResultStep result={result} {...sheetNames(run)} />
        ) : (
          <ReviewStep run={run} account={account} />
        ))}
      <ImportFieldReferenceDialog open={showsReference} onClose={() => setShowsReference(false)} />
    </Modal>
  );
}

interface ButtonsProps {
  run: ContactImport;
  onBrowse: () => void;
  onClose: () => void;
  onUndone: () => void;
}

function Buttons({ run, onBrowse, onClose, onUndone }: ButtonsProps): ReactNode {
  const { step, steps, isLoading, isImporting, result } = run;
  if (result) {
    const { batchId, created, updated } = result;
    const undo = async () => batchId && (await undoImport(batchId)) && onUndone();
    return (
      <>
        {batchId && created + updated > 0 && <SecondaryButton onClick={undo}>Undo</SecondaryButton>}
        <PrimaryButton onClick={onClose}>Done</PrimaryButton>
      </>
    );
  }
  const previous = steps[steps.indexOf(step) - 1];
  return (
    <>
      {previous ? (
        <SecondaryButton disabled={isLoading || isImporting} onClick={() => run.goTo(previous)}>
          Back
        </SecondaryButton>
      ) : (
        <SecondaryButton onClick={onClose}>Cancel</SecondaryButton>
      )}
      {step === "upload" && (
        <PrimaryButton icon={Upload} loading={isLoading} loadingLabel="Loading…" onClick={onBrowse}>
          Browse
        </PrimaryButton>
      )}
      {step === "sheet" && (
        <PrimaryButton loading={isLoading} loadingLabel="Loading sheet…" onClick={run.openSheet}>
          Continue
          <ArrowRight size={14} />
        </PrimaryButton>
      )}
      {step === "mapping" && <ReviewButton run={run} />}
      {step === "review" && <ImportButton run={run} />}
    </>
  );
}

function ReviewButton({ run }: { run: ContactImport }) {
  const missing = missingColumn(mappingState(run.mapping));
  return (
    <PrimaryButton
      disabled={missing !== undefined}
      title={missing}
      onClick={() => run.goTo("review")}
    >
      Review
      <ArrowRight size={14} />
    </PrimaryButton>
  );
}

function ImportButton({ run }: { run: ContactImport }) {
  const importsNothing = run.count === 0;
  return (
    <PrimaryButton
      icon={Check}
      loading={run.isImporting}
      loadingLabel="Importing…"
      disabled={importsNothing}
      title={
        importsNothing
          ? "Nothing in this file would be imported with these columns. Go Back and check the columns."
          : undefined
      }
      // Ignores the second click of a double click on "Review".
      onClick={({ detail }) => detail < 2 && run.commit()}
    >
      Import {countOf(run.count, "contact")}
    </PrimaryButton>
  );
}

function sheetNames({ sheets, file }: ContactImport) {
  const names = sheets.map(({ name }) => name);
  return {
    otherSheets: names.filter((_, i) => i !== file?.sheet),
    importedSheet: names[file?.sheet ?? 0],
  };
}

/** Without this, the browser would open a file that is dropped next to the drop area, and leave the page. */
function useDropsElsewhere(take: (file: File) => void): void {
  const latest = useRef(take);
  latest.current = take;
  useEffect(() => {
    const onDragOver = (event: DragEvent) => event.preventDefault();
    function onDrop(event: DragEvent) {
      const [file] = event.defaultPrevented ? [] : (event.dataTransfer?.files ?? []);
      event.preventDefault();
      if (file) latest.current(file);
    }
    document.addEventListener("dragenter", onDragOver);
    document.addEventListener("dragover", onDragOver);
    document.addEventListener("drop", onDrop);
    return () => {
      document.removeEventListener("dragenter", onDragOver);
      document.removeEventListener("dragover", onDragOver);
      document.removeEventListener("drop", onDrop);
    };
  }, []);
}
