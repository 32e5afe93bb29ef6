/** Shows why a deal was lost, and changes it. */
import { toast } from "sonner";
import type { Deal } from "../../../domain/api/deals.ts";
import { apiClient } from "../../api/client.ts";
import { useChange } from "../../records/form/use-change.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { askLostReason } from "../lost-reason.tsx";

interface LostReasonProps {
  deal: Deal;
  onUpdate: (deal: Deal) => void;
}

export function LostReason({ deal, onUpdate }: LostReasonProps) {
  const change = useChange(deal);
  async function edit() {
    const reason = await askLostReason(deal.lost_reason ?? "");
    if (reason === null) return;
    try {
      const saved = await change({ lost_reason: reason || null }, ({ before, ...fields }) =>
        apiClient.deals.update(deal.id, fields, before),
      );
      if (saved) onUpdate(saved);
    } catch (failure) {
      toast.error("Could not save the reason.", { description: cleanErrorMessage(failure) });
    }
  }
  return (
    <p className="flex items-baseline gap-2">
      <span className="text-second text-small">Lost because</span>
      {deal.lost_reason || <span className="text-muted">No reason given</span>}
      <button type="button" onClick={edit} className="text-second text-small hover:underline">
        {deal.lost_reason ? "Edit" : "Add"}
      </button>
    </p>
  );
}
