/** Adds tags to many contacts, or removes them. */
import { Tag } from "lucide-react";
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import { MAX_CONTACTS_TOGETHER } from "../../../domain/workflows/triggers.ts";
import { apiClient } from "../../api/client.ts";
import { useAdding } from "../../records/form/use-adding.ts";
import { useHasTagWorkflows } from "../../records/use-has-tag-workflows.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { countOf } from "../../ui/counts.ts";
import { TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { ColourDot } from "../../ui/pill.tsx";
import { NEW_TAG_COLORS, normalizeTagColor } from "../../ui/tags.ts";
import { showUndoToast } from "../../ui/toast.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { offerWorkflows } from "./offer-workflows.ts";

interface BulkTagDialogProps {
  mode: "add" | "remove";
  contactIds: string[];
  onClose: () => void;
  onDone: () => void;
}

export function BulkTagDialog(props: BulkTagDialogProps) {
  const { mode, contactIds, onClose, onDone } = props;
  const tags = useLoad(() => apiClient.tags.list(), []);
  const [picked, setPicked] = useState<readonly string[]>([]);
  const { values, set, add, pendingCount } = useAdding({ name: "" });
  const [isApplying, setApplying] = useState(false);
  const isAdding = mode === "add";
  const verb = isAdding ? "Add" : "Remove";
  const people = countOf(contactIds.length, "contact");
  const allTags = tags.state === "loaded" ? tags.value : [];

  function create(event: FormEvent) {
    event.preventDefault();
    if (values.name.trim() && !isApplying) void add(createTag);
  }
  async function createTag({ name }: typeof values): Promise<boolean> {
    if (tags.state !== "loaded") return false;
    try {
      const tag = await apiClient.tags.create({ name: name.trim(), color: NEW_TAG_COLORS[0] });
      tags.change((list) => (list.some(({ id }) => id === tag.id) ? list : [...list, tag]));
      setPicked((ids) => (ids.includes(tag.id) ? ids : [...ids, tag.id]));
      return true;
    } catch {
      toast.error("Failed to create tag.", { description: name });
      return false;
    }
  }

  async function apply() {
    setApplying(true);
    const { bulkAddToContacts, bulkRemoveFromContacts } = apiClient.tags;
    const batch = crypto.randomUUID();
    try {
      for (const id of picked) {
        await (isAdding ? bulkAddToContacts : bulkRemoveFromContacts)(contactIds, id, batch);
      }
    } catch {
      toast.error(`Failed to ${mode} tags.`);
      setApplying(false);
      return;
    }
    if (isAdding) await offerWorkflows(batch);
    const tagged = countOf(picked.length, "tag");
    const message = isAdding
      ? `Added ${tagged} to ${people}.`
      : `Removed ${tagged} from ${people}.`;
    onDone();
    // Last, because a later notice would cover "Undo".
    showUndoToast(message, () => apiClient.import.undo(batch));
    onClose();
  }

  return (
    <Modal
      open
      onClose={onClose}
      dismissable={!isApplying}
      size="confirm"
      icon={Tag}
      title={`${verb} tags`}
      footer={
        <>
          <SecondaryButton disabled={isApplying} onClick={onClose}>
            Cancel
          </SecondaryButton>
          <PrimaryButton
            type="button"
            disabled={picked.length === 0 || pendingCount > 0}
            loading={isApplying}
            onClick={apply}
          >
            {picked.length === 0 ? `${verb} tags` : `${verb} ${countOf(picked.length, "tag")}`}
          </PrimaryButton>
        </>
      }
    >
      <h3 className="mb-2 font-medium text-second text-small">
        {isAdding ? "Add to" : "Remove from"} {people}
      </h3>
      {tags.state === "loaded" && allTags.length === 0 && (
        <p className="py-2 text-second">No tags yet.</p>
      )}
      <ul className="-mx-2 max-h-70 overflow-y-auto">
        {allTags.map(({ id, name, color }) => (
          <li key={id} className="rounded-md px-2 py-1.5 hover:bg-fill">
            <Checkbox
              checked={picked.includes(id)}
              onChange={(on) =>
                setPicked((ids) => (on ? [...ids, id] : ids.filter((other) => other !== id)))
              }
              label={
                <span className="flex items-center gap-2">
                  <ColourDot color={normalizeTagColor(color)} />
                  <span className="truncate">{name}</span>
                </span>
              }
              className="w-full"
            />
          </li>
        ))}
      </ul>
      {isAdding && (
        <form onSubmit={create} className="mt-3 flex gap-2">
          <TextInput
            aria-label="New tag name"
            value={values.name}
            placeholder="New tag name…"
            onChange={({ target }) => set({ name: target.value })}
          />
          <SecondaryButton type="submit" disabled={!values.name.trim() || isApplying}>
            Create
          </SecondaryButton>
        </form>
      )}
      {isAdding && contactIds.length > MAX_CONTACTS_TOGETHER && <WorkflowLimit />}
    </Modal>
  );
}

/** Only those count who don't have the tag yet, such as this month's new customers. */
const WorkflowLimit = () =>
  useHasTagWorkflows() && (
    <p className="mt-3 text-second text-small">
      If more than {MAX_CONTACTS_TOGETHER} contacts get a new tag at once, no workflow starts. Tag
      them in smaller groups then.
    </p>
  );
