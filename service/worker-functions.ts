/**
 * Functions that run in other processes (`workers/workers.ts`), because they may take long or never end. They can use
 * only their input. Their modules import as little as possible.
 */
import type { WorkerFunction } from "./core/workers/workers.ts";

export const workerFunctions = {
  "email.read": {
    load: async () => (await import("./email/read-mail.ts")).readMail,
    seconds: 10,
    megabytes: 512,
  },
  "paper.set": {
    load: async () => (await import("./core/paper/typeset.ts")).setPaper,
    seconds: 20,
    megabytes: 1_024,
  },
  "pdf.read": {
    load: async () => (await import("./documents/pdf/read.ts")).readPdf,
    seconds: 30,
    megabytes: 1_024,
  },
  "pdf.draw": {
    load: async () => (await import("./documents/pdf/draw.ts")).drawPage,
    seconds: 20,
    megabytes: 1_024,
  },
  "pdf.stamp": {
    load: async () => (await import("./documents/pdf/stamp.ts")).stampPdf,
    seconds: 60,
    megabytes: 1_024,
  },
  "pdf.certificate": {
    load: async () => (await import("./documents/pdf/certificate.ts")).setCertificate,
    seconds: 20,
    megabytes: 1_024,
  },
} satisfies Record<string, WorkerFunction>;

type WorkerFunctions = typeof workerFunctions;

declare module "./core/workers/workers.ts" {
  interface OwnFunctions extends WorkerFunctions {}
}
