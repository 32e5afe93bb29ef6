import { Plus } from "lucide-react";
import { useNavigate } from "react-router";
import type { RecordPartProps } from "../../stores/record-parts.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { customerIds, newFor } from "./customer.ts";

export function NewInvoiceButton({ record }: RecordPartProps) {
  const navigate = useNavigate();
  return (
    <SecondaryButton
      size="sm"
      icon={Plus}
      onClick={() => navigate(newFor("invoice", customerIds(record)))}
    >
      New invoice
    </SecondaryButton>
  );
}
