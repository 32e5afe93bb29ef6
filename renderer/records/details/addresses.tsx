/** The postal addresses of a contact or company, edited in place. */
import { MapPin, Pencil, Plus, Star, Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { ListedAddress } from "../../../bridge/contract/records.ts";
import type { AddressFields } from "../../../domain/api/records.ts";
import type { apiClient } from "../../api/client.ts";
import { IconButton } from "../../ui/button.tsx";
import { CardAction, SideCard } from "../../ui/card.tsx";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import type { Save } from "../form/use-change.ts";
import { ADDRESS_LABELS, AddressEditor } from "./address-editor.tsx";

interface AddressListProps {
  recordId: string;
  addresses: readonly ListedAddress[];
  operations: typeof apiClient.contacts.addresses;
  /** The record has to be loaded again. */
  onChanged: () => void;
}

export function AddressList(props: AddressListProps) {
  const { recordId, addresses, operations, onChanged } = props;
  const [adding, setAdding] = useState(false);
  const [editing, setEditing] = useState<string | null>(null);

  /** Returns whether it succeeded. */
  async function run(work: Promise<unknown>, done: string | null, failed: string) {
    let isDone = true;
    try {
      await work;
      if (done) toast(done);
    } catch (failure) {
      isDone = false;
      toast.error(cleanErrorMessage(failure, failed));
    }
    // Reload after a failure too, because somebody else may have changed the address.
    onChanged();
    return isDone;
  }
  const add = (save: Save<AddressFields>) =>
    run(
      save(({ before: _, ...fields }) =>
        operations.create(recordId, {
          ...fields,
          is_primary: fields.is_primary || addresses.length === 0,
        }),
      ),
      "Address added.",
      "Failed to add address",
    );
  async function remove({ id, street, city, province, label }: ListedAddress) {
    const name = [street, city, province].filter(Boolean).join(", ") || label;
    const question = { title: `Delete address "${name}"?`, confirmLabel: "Delete", danger: true };
    if (!(await confirm(question))) return;
    await run(operations.delete(id), "Address removed.", "Failed to delete");
  }

  return (
    <SideCard
      rows
      title="Addresses"
      action={
        !adding && (
          <CardAction icon={Plus} onClick={() => setAdding(true)}>
            Add address
          </CardAction>
        )
      }
    >
      {addresses.length === 0 && !adding && (
        <p className="flex items-center gap-2 border-line border-t py-3 text-muted">
          <MapPin size={14} />
          No address on file.
        </p>
      )}
      {addresses.map((address) => (
        <div key={address.id} className="border-line border-t py-2.5">
          {editing === address.id ? (
            <AddressEditor
              recordId={recordId}
              initial={address}
              onClose={() => setEditing(null)}
              onSave={(save) =>
                run(
                  save((change) => operations.update(address.id, change)),
                  "Address updated.",
                  "Failed to update",
                )
              }
            />
          ) : (
            <AddressRow
              address={address}
              onEdit={() => setEditing(address.id)}
              onDelete={() => remove(address)}
              onSetPrimary={() =>
                run(
                  operations.update(address.id, { is_primary: 1, before: {} }),
                  null,
                  "Failed to set primary",
                )
              }
            />
          )}
        </div>
      ))}
      {adding && (
        <div className="border-line border-t py-2.5">
          <AddressEditor recordId={recordId} onClose={() => setAdding(false)} onSave={add} />
        </div>
      )}
    </SideCard>
  );
}

interface AddressRowProps {
  address: ListedAddress;
  onEdit: () => void;
  onDelete: () => void;
  onSetPrimary: () => void;
}

function AddressRow({ address, onEdit, onDelete, onSetPrimary }: AddressRowProps) {
  const { street, city, province, postal_code, country, notes, label, custom_label } = address;
  const lines = [street, [city, province].filter(Boolean).join(", "), postal_code, country].filter(
    Boolean,
  );
  return (
    <div className="group relative flex gap-2.5">
      <MapPin size={14} className="mt-0.5 text-second" />
      <div className="min-w-0 flex-1 [overflow-wrap:anywhere]">
        <div className="flex items-center gap-2 font-medium">
          {custom_label || ADDRESS_LABELS.get(label) || label}
          {address.is_primary ? (
            <span className="flex items-center gap-1 font-normal text-second text-small">
              <Star size={12} className="fill-star text-star" />
              Primary
            </span>
          ) : null}
        </div>
        <div className="whitespace-pre-line text-second">{lines.join("\n")}</div>
        {lines.length === 0 && <div className="text-muted italic">Empty address</div>}
        {notes && <div className="text-muted text-small">{notes}</div>}
      </div>
      <span className="absolute -top-1 -right-1.5 flex bg-sheet opacity-0 focus-within:opacity-100 group-hover:opacity-100 max-md:opacity-100">
        {!address.is_primary && (
          <IconButton icon={Star} label="Mark as primary" size={28} onClick={onSetPrimary} />
        )}
        <IconButton icon={Pencil} label="Edit" size={28} onClick={onEdit} />
        <IconButton icon={Trash2} label="Delete" size={28} onClick={onDelete} />
      </span>
    </div>
  );
}
