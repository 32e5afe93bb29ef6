import { Package, Pencil, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import type { SavedItem } from "../../../domain/api/billing/saved.ts";
import { apiClient } from "../../api/client.ts";
import { recentlyDeleted } from "../../api/recently-deleted.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { RowTool, SettingsListRow, SortableList, useSettingsData } from "../../settings/index.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { showUndoToast } from "../../ui/toast.tsx";
import { ItemDialog } from "./item-dialog.tsx";
import { TaxRates } from "./tax-rates.tsx";

export function ItemsTab({ base }: { base: string }) {
  const { data, change, reload, state } = useSettingsData(() => apiClient.invoiceItems.list());
  const [open, setOpen] = useState<SavedItem | "new" | null>(null);

  /** Deletes without a question, so "Undo" always shows, even if the user has turned off such questions. */
  async function remove({ id, name }: SavedItem) {
    const deleted = await change(() => apiClient.invoiceItems.delete(id), {
      failed: "Could not delete that item",
    });
    const restore = () => recentlyDeleted.undo("invoice_items", [id]);
    if (deleted) showUndoToast(`Deleted "${name}".`, restore, reload);
  }

  return (
    <div>
      <SettingsSection
        title="Saved items"
        sub="Things you bill for repeatedly. One item can hold a different price in each currency you invoice in."
      >
        {state}
        {data?.length === 0 && (
          <EmptyState
            icon={Package}
            variant="plain"
            title="No saved items yet"
            hint="You can always type a line by hand on an invoice — items just save you doing it every time."
            className="py-6!"
          />
        )}
        {data && data.length > 0 && (
          <SortableList items={data}>
            {(item) => (
              <SettingsListRow
                tools={
                  <>
                    <RowTool icon={Pencil} label="Edit" onClick={() => setOpen(item)} />
                    <RowTool
                      icon={Trash2}
                      label={`Delete ${item.name}`}
                      onClick={() => remove(item)}
                    />
                  </>
                }
              >
                <span className="min-w-0 flex-1">
                  <span className="block truncate font-medium">{item.name}</span>
                  <span className="block truncate text-second text-small">
                    {[item.description, pricesOf(item), taxOf(item)].filter(Boolean).join(" · ")}
                  </span>
                </span>
              </SettingsListRow>
            )}
          </SortableList>
        )}
        {data && (
          <SecondaryButton icon={Plus} className="mt-3" onClick={() => setOpen("new")}>
            New item
          </SecondaryButton>
        )}
      </SettingsSection>
      <TaxRates />
      {open && (
        <ItemDialog
          item={open === "new" ? null : open}
          base={base}
          onClose={() => setOpen(null)}
          onSaved={reload}
        />
      )}
    </div>
  );
}

const pricesOf = ({ prices, base_currency, unit_price }: SavedItem): string =>
  (prices.length > 0 ? prices : [{ currency: base_currency, unit_price }])
    .map((price) => `${price.currency} ${price.unit_price}`)
    .join(" · ");

const taxOf = ({ default_tax_rate: rate }: SavedItem) => rate && `${rate}% tax`;
