import { Ellipsis, FileJson, FileText, Pencil, Trash2, X } from "lucide-react";
import { Dialog } from "radix-ui";
import { useState } from "react";
import { toast } from "sonner";
import type { Deal } from "../../../domain/api/deals.ts";
import { apiClient } from "../../api/client.ts";
import { recentlyDeleted } from "../../api/recently-deleted.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { DealFormDialog } from "../../records/deal-form/dialog.tsx";
import { useAppStore } from "../../stores/app.ts";
import { IconButton } from "../../ui/button.tsx";
import { Menu } from "../../ui/menu.tsx";
import { RESTORE_HINT, showUndoToast } from "../../ui/toast.tsx";

interface DrawerHeadProps {
  deal: Deal;
  onClose: () => void;
  onUpdate: (deal: Deal) => void;
}

export function DrawerHead({ deal, onClose, onUpdate }: DrawerHeadProps) {
  const [editing, setEditing] = useState(false);
  const number = deal.id.padStart(4, "0");
  const { exportRecord } = apiClient.pdf;
  return (
    <header className="flex h-12 shrink-0 items-center gap-1 pr-3 pl-6">
      <span title={number} className="mr-auto max-w-32 truncate text-muted text-small">
        DEAL · #{number}
      </span>
      <Menu
        trigger={<IconButton icon={Ellipsis} label="More actions" />}
        align="end"
        items={[
          { label: "Edit deal", icon: Pencil, onClick: () => setEditing(true) },
          {
            label: "Export to PDF",
            icon: FileText,
            onClick: () =>
              save(exportRecord("deal", deal.id), "PDF saved to", "PDF export failed."),
          },
          {
            label: "Export to JSON",
            icon: FileJson,
            onClick: () =>
              save(apiClient.export.record("deal", deal.id), "Exported to", "Export failed."),
          },
          {
            label: "Delete deal",
            icon: Trash2,
            danger: true,
            onClick: async () => (await remove(deal)) && onClose(),
          },
        ]}
      />
      <Dialog.Close asChild>
        <IconButton icon={X} label="Close" />
      </Dialog.Close>
      <DealFormDialog
        open={editing}
        editingDeal={deal}
        onClose={() => setEditing(false)}
        onSaved={onUpdate}
      />
    </header>
  );
}

async function save(
  work: Promise<string | null>,
  message: string,
  errorText: string,
): Promise<void> {
  try {
    const file = (await work)?.split(/[\\/]/).at(-1);
    if (file) toast(`${message} ${file}.`);
  } catch {
    toast.error(errorText);
  }
}

async function remove({ id, title }: Deal): Promise<boolean> {
  const isConfirmed = await confirmDelete({
    title: `Delete deal "${title}"?`,
    body: `Notes and tasks attached to this deal go with it. ${RESTORE_HINT}`,
    deleting: { kind: "deals", ids: [id] },
  });
  if (!isConfirmed) return false;
  try {
    await apiClient.deals.delete(id);
  } catch {
    toast.error("Failed to delete deal.");
    return false;
  }
  showUndoToast(`Deleted deal "${title}".`, () => recentlyDeleted.restore("deals", [id]));
  void useAppStore.getState().refreshBadges();
  return true;
}
