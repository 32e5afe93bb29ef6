/** What areas add to the pages of contacts and companies, to the deal drawer, and to lists with selected contacts. */
import { Clock, FileText, Mail, MessageCircle, Paperclip, Receipt } from "lucide-react";
import { type RecordParts, setRecordParts } from "../stores/record-parts.ts";
import { onDemand } from "../ui/on-demand.ts";

const RECORD_PARTS: RecordParts = {
  tabs: [
    {
      id: "billing",
      label: "Billing",
      icon: Receipt,
      tile: "brick",
      order: 40,
      on: ["contact", "company"],
      count: async (record) =>
        (await import("../billing/panels/customer.ts")).countInvoices(record),
      Panel: onDemand(async () => (await import("../billing/panels/billing.tsx")).BillingPanel),
      Action: onDemand(
        async () => (await import("../billing/panels/new-invoice.tsx")).NewInvoiceButton,
      ),
    },
    {
      id: "documents",
      label: "Documents",
      icon: FileText,
      tile: "brick",
      order: 50,
      on: ["contact"],
      count: async (record) => (await import("../documents/panel.tsx")).countDocuments(record),
      Panel: onDemand(async () => (await import("../documents/panel.tsx")).DocumentsPanel),
      Action: onDemand(async () => (await import("../documents/panel.tsx")).SendForSigningButton),
    },
    {
      id: "time",
      label: "Time",
      icon: Clock,
      tile: "brick",
      order: 70,
      on: ["contact", "company", "deal"],
      count: async (record) => (await import("../time/index.ts")).countTimeEntries(record),
      Panel: onDemand(async () => (await import("../time/index.ts")).RecordTimePanel),
    },
    {
      id: "files",
      label: "Files",
      icon: Paperclip,
      tile: "grey",
      order: 80,
      on: ["contact", "company", "deal"],
      Panel: onDemand(async () => (await import("../files/panel.tsx")).RecordFilesPanel),
    },
  ],
  actions: [
    {
      id: "call",
      on: ["contact"],
      Button: onDemand(async () => (await import("../phone/record-button.tsx")).CallButton),
    },
    {
      id: "text",
      on: ["contact"],
      Button: onDemand(async () => (await import("../texts/record-button.tsx")).TextButton),
    },
    {
      id: "email",
      on: ["contact"],
      Button: onDemand(
        async () => (await import("../email/compose/record-button.tsx")).EmailButton,
      ),
    },
    {
      id: "book",
      on: ["contact"],
      Button: onDemand(async () => (await import("../calendar/index.ts")).BookContactButton),
    },
    {
      id: "message",
      on: ["deal"],
      Button: onDemand(async () => (await import("../texts/record-button.tsx")).MessageButton),
    },
    {
      id: "schedule",
      on: ["deal"],
      Button: onDemand(async () => (await import("../tasks/index.ts")).ScheduleButton),
    },
  ],
  figures: [
    {
      id: "owed",
      on: ["contact", "company"],
      Figure: onDemand(async () => (await import("../billing/panels/owed.tsx")).OwedFigure),
    },
  ],
  selection: [
    {
      id: "text",
      label: "Send SMS",
      icon: MessageCircle,
      Dialog: onDemand(async () => (await import("../texts/bulk/selection.tsx")).TextSelection),
    },
    {
      id: "email",
      label: "Send email",
      icon: Mail,
      Dialog: onDemand(async () => (await import("../email/bulk/selection.tsx")).EmailSelection),
    },
  ],
};
setRecordParts(RECORD_PARTS);
