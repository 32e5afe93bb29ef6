/** What areas add to the pages of contacts and companies and to the drawer of a deal, one row each. */
import { Clock, Mail, MessageCircle, Paperclip } from "lucide-react";
import { lazy } from "react";
import { type RecordPart, type RecordParts, setRecordParts } from "../stores/record-parts.ts";

const part = (load: () => Promise<RecordPart>): RecordPart =>
  lazy(async () => ({ default: await load() }));

const RECORD_PARTS: RecordParts = {
  tabs: [
    {
      id: "time",
      label: "Time",
      icon: Clock,
      tile: "brick",
      place: 70,
      on: ["contact", "company", "deal"],
      count: async (record) => (await import("../time/index.ts")).countTimeEntries(record),
      Panel: part(async () => (await import("../time/index.ts")).RecordTimePanel),
    },
    {
      id: "files",
      label: "Files",
      icon: Paperclip,
      tile: "grey",
      place: 80,
      on: ["contact", "company", "deal"],
      Panel: part(async () => (await import("../files/panel.tsx")).RecordFilesPanel),
    },
  ],
  actions: [
    {
      id: "text",
      on: ["contact"],
      Button: part(async () => (await import("../texts/record-button.tsx")).TextButton),
    },
    {
      id: "email",
      on: ["contact"],
      Button: part(async () => (await import("../email/compose/record-button.tsx")).EmailButton),
    },
    {
      id: "book",
      on: ["contact"],
      Button: part(async () => (await import("../calendar/index.ts")).BookContactButton),
    },
    {
      id: "message",
      on: ["deal"],
      Button: part(async () => (await import("../texts/record-button.tsx")).MessageButton),
    },
    {
      id: "schedule",
      on: ["deal"],
      Button: part(async () => (await import("../tasks/index.ts")).ScheduleButton),
    },
  ],
  figures: [],
  selection: [
    {
      id: "text",
      label: "Send SMS",
      icon: MessageCircle,
      Dialog: lazy(async () => ({
        default: (await import("../texts/bulk/selection.tsx")).TextSelection,
      })),
    },
    {
      id: "email",
      label: "Send email",
      icon: Mail,
      Dialog: lazy(async () => ({
        default: (await import("../email/bulk/selection.tsx")).EmailSelection,
      })),
    },
  ],
};
setRecordParts(RECORD_PARTS);
