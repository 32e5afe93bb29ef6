/** What can be done with many contacts at once. */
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

type Task = "edit" | "add" | "remove" | SelectionAction;

export function ContactSelectionBar(props: ContactSelectionBarProps) {
  const { selection, customFields, replacesChips } = props;
  const [task, setTask] = useState<Task | null>(null);
  // The same as long as the ticks are: a dialog that has them all would compare them.
  const ids = useMemo(() => [...selection.ids], [selection.ids]);
  const close = () => setTask(null);
  const sending = selectionActions();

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
          { label: "Add tag", onClick: () => setTask("add") },
          { label: "Remove tag", onClick: () => setTask("remove") },
        ]}
      />
      <ListSecondaryAction icon={Pencil} onClick={() => setTask("edit")}>
        Edit
      </ListSecondaryAction>
      {sending.length > 0 && (
        <SelectionMenuButton
          label="Send"
          icon={Send}
          items={sending.map((action) => ({
            label: action.label,
            icon: action.icon,
            onClick: () => setTask(action),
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
      {task === "edit" && (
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
      {(task === "add" || task === "remove") && (
        <BulkTagDialog
          mode={task}
          contactIds={ids}
          onClose={close}
          onDone={() =>
            toast(`${task === "add" ? "Tagged" : "Untagged"} ${countOf(ids.length, "contact")}.`)
          }
        />
      )}
      {typeof task === "object" && task && <task.Dialog contactIds={ids} onClose={close} />}
    </SelectionBar>
  );
}
