/** The context menu of a deal. */
import { ArrowRight, Trash2, UserRound } from "lucide-react";
import { useCallback } from "react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import type { Deal } from "../../domain/api/deals.ts";
import { apiClient } from "../api/client.ts";
import { confirmDelete } from "../records/confirm-delete.ts";
import { useAppStore } from "../stores/app.ts";
import type { MenuItem } from "../ui/menu.tsx";

export function useDealMenu(open: (deal: Deal) => void): (deal: Deal) => MenuItem[] {
  const navigate = useNavigate();
  return useCallback(
    (deal) => [
      { label: "Open deal", icon: ArrowRight, onClick: () => open(deal) },
      {
        label: "Open contact",
        icon: UserRound,
        disabled: !deal.contact_id,
        onClick: () => navigate(`/contacts/${deal.contact_id}`),
      },
      { label: "Delete", icon: Trash2, danger: true, apart: true, onClick: () => remove(deal) },
    ],
    [open, navigate],
  );
}

async function remove({ id, title }: Deal): Promise<void> {
  const isConfirmed = await confirmDelete({
    title: `Delete deal "${title}"? This cannot be undone.`,
    deleting: { kind: "deals", ids: [id] },
    force: true,
  });
  if (!isConfirmed) return;
  try {
    await apiClient.deals.delete(id);
  } catch {
    toast.error("Failed to delete deal.");
    return;
  }
  toast("Deal deleted.");
  void useAppStore.getState().refreshBadges();
}
