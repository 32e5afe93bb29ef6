/** The buttons that invoices and quotes share. */
import { Download, Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import type { BilledDocument } from "../../../domain/api/billing/documents.ts";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import type { Quote } from "../../../domain/api/billing/quotes.ts";
import { apiClient } from "../../api/client.ts";
import { ToolbarButton } from "../../records/list/buttons.tsx";
import type { Actions } from "../../records/page/use-actions.ts";
import { IconButton, PrimaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { issueDraft } from "../issue.ts";
import type { DocumentKind } from "../kinds.ts";
import { savePdfOrPrint } from "./save-pdf.ts";

interface ButtonsProps {
  noun: DocumentKind;
  document: BilledDocument;
}

interface DraftButtonsProps extends ButtonsProps {
  document: Invoice | Quote;
  actions: Actions;
  /** Tells the user what else is lost. */
  loss?: string;
}

export function DraftButtons({ noun, document, actions, loss = "" }: DraftButtonsProps) {
  const { id } = document;
  const operations = apiClient[`${noun}s`];
  const navigate = useNavigate();

  async function remove() {
    const isSure = await confirm({
      title: "Delete this draft?",
      body: `Drafts carry no number, so deleting this leaves no gap in your sequence.${loss && ` ${loss}`}`,
      confirmLabel: "Delete draft",
    });
    if (!isSure) return;
    await actions.run("remove", async () => {
      await operations.delete(id);
      navigate(`/${noun}s`, { replace: true });
    });
  }

  return (
    <>
      <IconButton bordered icon={Trash2} size={34} label="Delete draft" onClick={remove} />
      <ToolbarButton icon={Pencil} onClick={() => navigate(`/${noun}s/${id}/edit`)}>
        Edit
      </ToolbarButton>
      <PrimaryButton
        type="button"
        disabled={actions.running !== null}
        loading={actions.running === "issue"}
        loadingLabel="Issuing…"
        onClick={() => actions.run("issue", () => issueDraft(document))}
      >
        Issue {noun}
      </PrimaryButton>
    </>
  );
}

export function PdfButton({ noun, document: { id, number } }: ButtonsProps) {
  const [isMaking, setMaking] = useState(false);
  async function save() {
    setMaking(true);
    await savePdfOrPrint(() => apiClient[`${noun}s`].savePdf(id, number));
    setMaking(false);
  }
  return (
    <ToolbarButton
      icon={Download}
      title={
        noun === "invoice" ? "Save the PDF your customer is emailed" : "Save the quote as a PDF"
      }
      disabled={isMaking}
      onClick={save}
    >
      {isMaking ? "Making PDF…" : "Download PDF"}
    </ToolbarButton>
  );
}
