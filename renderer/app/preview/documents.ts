import type { SigningRequest, SigningTemplate } from "../../../domain/api/documents.ts";
import { daysFromNow } from "./records.ts";

const request = (
  title: string,
  signer_names: string,
  sent: number,
  signed: number,
): SigningRequest => {
  const signer_count = signer_names.split(", ").length;
  const isSigned = signed === signer_count;
  return {
    id: title,
    title,
    status: isSigned ? "completed" : "sent",
    signer_names,
    sent_at: daysFromNow(sent),
    completed_at: isSigned ? daysFromNow(sent + 2) : null,
    signed_count: signed,
    signer_count,
  };
};

export const requests = [
  request("Approval to start work", "Kavita Menon, Maya Okafor", -2, 1),
  request("Storage of timber", "Marek Dvorak", -5, 0),
  request("Terms 2026", "Ada Tessier", -40, 1),
];

export const templates: SigningTemplate[] = [
  {
    id: "approval",
    name: "Approval to start work",
    message: null,
    pages: [{ width: 612, height: 792 }],
    roles: [{ key: "client", label: "Client", order: 1 }],
    fields: [],
    updated_at: daysFromNow(-60),
  },
];
