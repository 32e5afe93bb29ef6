import type { SigningStatus } from "../../domain/api/documents.ts";
import { StatusPill, type Tone } from "../ui/pill.tsx";

const ENDED: Partial<Record<SigningStatus, readonly [label: string, tone: Tone]>> = {
  completed: ["Signed", "success"],
  declined: ["Declined", "danger"],
  voided: ["Cancelled", "neutral"],
};

interface SigningState {
  status: SigningStatus;
  signed_count: number;
  signer_count: number;
}

export function SigningPill({ of }: { of: SigningState }) {
  const { status, signed_count: signed, signer_count: all } = of;
  const [label, tone] = ENDED[status] ?? [
    all > 1 ? `Waiting · ${signed} of ${all} signed` : "Waiting",
    "warning",
  ];
  return <StatusPill tone={tone}>{label}</StatusPill>;
}
