/** The actions for the selected contacts. */
import { Download, Pencil, Send, Tag, Trash2 } from "lucide-react";
import { useMemo, useState } from "react";
import { toast } from "sonner";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import { deleteRecords } from "../../records/delete.ts";
import { exportRecords } from "../../records/export.ts";
import { ListSecondaryAction } from "../../records/list/buttons.tsx";
import { SelectionBar } from "../../records/list/page-frame.tsx";
import type { Selection } from "../../records/list/selection.ts";
import { type SelectionAction, selectionActions } from "../../stores/record-parts.ts";
import { countOf } from "../../ui/counts.ts";
import { SelectionMenuButton } from "../../ui/menu.tsx";
import { BulkEditContactsDialog } from "./bulk-edit-dialog.tsx";
import { BulkTagDialog } from "./bulk-tag-dialog.tsx";

interface ContactSelectionBarProps {
  selection: Selection;
  customFields: readonly CustomField[];
  replacesChips: boolean;
}

type Action = "edit" | "add" | "remove" | SelectionAction;

export function ContactSelectionBar(props: ContactSelectionBarProps) {
  const { selection, customFields, replacesChips } = props;
  const [action, setAction] = useState<Action | null>(null);
  // The same list until the selection changes, because dialogs compare it at each render.
  const ids = useMemo(() => [...selection.ids], [selection.ids]);
  const close = () => setAction(null);
  const sendActions = selectionActions();

  return (
    <SelectionBar
      count={ids.length}
      noun={["contact", "contacts"]}
      onClear={selection.clear}
      replacesChips={replacesChips}
    >
      <SelectionMenuButton
        label="Tag"
        icon={Tag}
        items={[
          { label: "Add tag", onClick: () => setAction("add") },
          { label: "Remove tag", onClick: () => setAction("remove") },
        ]}
      />
      <ListSecondaryAction icon={Pencil} onClick={() => setAction("edit")}>
        Edit
      </ListSecondaryAction>
      {sendActions.length > 0 && (
        <SelectionMenuButton
          label="Send"
          icon={Send}
          items={sendActions.map((sender) => ({
            label: sender.label,
            icon: sender.icon,
            onClick: () => setAction(sender),
          }))}
        />
      )}
      <SelectionMenuButton
        label="Export"
        icon={Download}
        items={[
          { label: "Export CSV", onClick: () => exportRecords("csv", "contact", ids) },
          { label: "Export PDF", onClick: () => exportRecords("pdf", "contact", ids) },
        ]}
      />
      <ListSecondaryAction
        danger
        icon={Trash2}
        onClick={async () => (await deleteRecords("contacts", ids)) && selection.clear()}
      >
        Delete
      </ListSecondaryAction>
      {action === "edit" && (
        <BulkEditContactsDialog
          ids={ids}
          customFields={customFields}
          onClose={close}
          onDone={() => {
            close();
            selection.clear();
          }}
        />
      )}
      {(action === "add" || action === "remove") && (
        <BulkTagDialog
          mode={action}
          contactIds={ids}
          onClose={close}
          onDone={() =>
            toast(`${action === "add" ? "Tagged" : "Untagged"} ${countOf(ids.length, "contact")}.`)
          }
        />
      )}
      {typeof action === "object" && action && <action.Dialog contactIds={ids} onClose={close} />}
    </SelectionBar>
  );
}
