/** Saves a document as a PDF. If that fails, prints the page instead. */
import { toast } from "sonner";
import type { PdfSaved } from "../../../bridge/contract/billing.ts";
import { apiClient } from "../../api/client.ts";

/** Gives the user time to read why a print dialog opens. */
const PRINT_AFTER_MS = 150;

export async function savePdfOrPrint(save: () => Promise<PdfSaved>): Promise<void> {
  const saved = await save().catch(() => null);
  if (saved?.ok) {
    const open = () => void apiClient.invoices.openSavedPdf();
    toast.success(`Saved ${saved.path.split(/[\\/]/).at(-1)}`, {
      action: { label: "Open", onClick: open },
      duration: 6_000,
    });
    return;
  }
  if (saved && "cancelled" in saved) return;
  toast("Couldn't make the PDF, printing this page instead");
  setTimeout(() => window.print(), PRINT_AFTER_MS);
}
