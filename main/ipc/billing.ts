import { creditNotes, invoices, quotes } from "../../bridge/contract/billing.ts";
import type { Shell } from "../../shell/shell.ts";
import { withRequestId } from "../account/request-ids.ts";
import { workerApi } from "../account/worker-api.ts";
import { openCreditNote, openLastPdf, saveDocumentPdf } from "../io/document-pdf.ts";
import { type Endpoint, serve } from "./endpoint.ts";
import { failureResult } from "./result.ts";

export function registerBillingHandlers(endpoint: Endpoint, shell: Shell): void {
  serve(endpoint, invoices, {
    async delete(id, options) {
      const query = { confirm_paid: options?.confirmPaid ? "true" : undefined };
      try {
        return await workerApi(`/invoices/${encodeURIComponent(id)}`, { method: "DELETE", query });
      } catch (error) {
        // Return this error, because the page then asks the user to confirm and tries again.
        const failure = failureResult(error, "");
        if (failure.code === "INVOICE_HAS_PAYMENTS") return failure;
        throw error;
      }
    },
    // The service stores the id together with the refund. Otherwise a repeated request could refund the money twice.
    refundPayment: (id, refund) =>
      withRequestId([id, refund], (request_id) =>
        workerApi(`/invoice-payments/${encodeURIComponent(id)}/refund`, {
          method: "POST",
          body: { ...refund, request_id },
        }),
      ),
    savePdf: (id, number) => saveDocumentPdf(shell, "Invoice", id, number),
    openSavedPdf: () => openLastPdf(shell),
  });
  serve(endpoint, quotes, { savePdf: (id, number) => saveDocumentPdf(shell, "Quote", id, number) });
  serve(endpoint, creditNotes, { openPdf: (id) => openCreditNote(shell, id) });
}
