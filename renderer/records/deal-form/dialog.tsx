/** The dialog that creates or changes a deal. */
import { Handshake } from "lucide-react";
import { useState } from "react";
import { flushSync } from "react-dom";
import { toast } from "sonner";
import type { Deal, DealStageRecord, PipelineRecord } from "../../../domain/api/deals.ts";
import { storedValuesOf } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { Modal } from "../../ui/modal.tsx";
import { changedMeanwhile } from "../form/changed-meanwhile.ts";
import { useForm } from "../form/use-form.ts";
import { useLateValues } from "../form/use-late-values.ts";
import { addTagByName, tagNamesIn } from "../new-tags.ts";
import { createCompanyIfNew, createContactIfNew, linkTo, pickedContact } from "../picks.ts";
import { isOpen, stagesOf } from "../pipelines.ts";
import { DealFormFields } from "./fields.tsx";
import {
  type DealValues,
  dealFields,
  dealValues,
  NO_DEAL,
  typedCents,
  withContact,
} from "./values.ts";

interface DealFormDialogProps {
  open: boolean;
  onClose: () => void;
  onSaved: (deal: Deal) => void;
  /** The deal to change. Without it, creates a new one. */
  editingDeal?: Deal;
  initialContactId?: string;
  initialCompanyId?: string;
  initialStageId?: string;
  /** The pipeline of the page, for a new deal. */
  pipelineId?: string;
}

/** Loaded while the form is open. */
export interface DealChoices {
  stages: readonly DealStageRecord[];
  pipelines: readonly PipelineRecord[];
}

const NO_CHOICES: DealChoices = { stages: [], pipelines: [] };

type OpenProps = Omit<DealFormDialogProps, "open">;

export const DealFormDialog = ({ open, ...props }: DealFormDialogProps) =>
  open && <OpenDialog {...props} />;

async function loadChoices({ initialContactId, initialCompanyId }: OpenProps) {
  const [stages, pipelines, contact, company] = await Promise.all([
    apiClient.deals.stages.list(),
    apiClient.deals.pipelines.list().catch(() => []),
    initialContactId ? apiClient.contacts.get(initialContactId) : null,
    initialCompanyId ? apiClient.companies.get(initialCompanyId) : null,
  ]);
  const chosen = company && { id: company.id, name: company.name };
  return { stages, pipelines, ...withContact(contact && pickedContact(contact), chosen) };
}

function firstStage(choices: DealChoices, initialStageId?: string, pipelineId?: string): string {
  const { stages, pipelines } = choices;
  const pipeline = pipelines.find(({ id }) => id === pipelineId) ?? null;
  const pipelineStages = stagesOf(pipeline, stages, pipelines);
  const candidates = pipelineStages.length > 0 ? pipelineStages : stages;
  const stage =
    stages.find(({ id }) => id === initialStageId) ?? candidates.find(isOpen) ?? candidates[0];
  return stage?.id ?? "";
}

function OpenDialog(props: OpenProps) {
  const { onClose, onSaved, editingDeal, initialStageId, pipelineId } = props;
  const { initialContactId, initialCompanyId } = props;
  const form = useForm<DealValues, Deal | undefined>({
    name: `deal ${editingDeal?.id ?? "new"}`,
    start: editingDeal
      ? dealValues(editingDeal)
      : { ...NO_DEAL, contact: linkTo(initialContactId), company: linkTo(initialCompanyId) },
    origin: editingDeal,
  });
  const load = useLateValues(
    form,
    () => loadChoices(props),
    ({ contact, company, ...choices }) =>
      editingDeal
        ? {}
        : { contact, company, stage_id: firstStage(choices, initialStageId, pipelineId) },
  );
  const choices = load.state === "loaded" ? load.value : NO_CHOICES;
  const { values, changed, origin } = form;
  const [saving, setSaving] = useState(false);
  const [lacksContact, setLacksContact] = useState(false);
  const [theirs, setTheirs] = useState<object>({});

  async function close() {
    if (!saving && (await form.mayClose())) onClose();
  }

  async function submit() {
    if (saving || !values.title.trim() || !values.stage_id) return;
    if (!origin && !values.contact) {
      flushSync(() => setLacksContact(true));
      return focusFault();
    }
    if (typedCents(values.value) === null) return focusFault();
    setSaving(true);
    try {
      await save();
    } finally {
      setSaving(false);
    }
  }

  async function save() {
    let { tags } = values;
    try {
      for (const name of tagNamesIn(values.typedTag)) tags = await addTagByName(name, tags, tags);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not create that tag."));
      return;
    }
    let saved: Deal | null;
    try {
      const linked = await makeLinked();
      saved = await (origin ? update(origin, linked) : apiClient.deals.create(dealFields(linked)));
    } catch (failure) {
      const present = changedMeanwhile<Partial<Deal>>(failure);
      if (present && origin) {
        setTheirs(present);
        form.setOrigin({ ...origin, ...present });
      } else {
        toast.error("Failed to create deal.", { description: cleanErrorMessage(failure) });
      }
      return;
    }
    if (!saved) return void toast.error("This deal is no longer there.");
    const done = origin ? "Deal updated" : "Deal created";
    try {
      await apiClient.deals.changeTags(saved.id, origin?.tags ?? [], tags);
      toast(`${done}.`);
    } catch {
      toast.error(`${done}, but some tags did not save.`);
    }
    form.finish();
    onSaved({ ...saved, tags });
    onClose();
  }

  const focusFault = () =>
    document.querySelector<HTMLElement>("#deal-form [aria-invalid=true]")?.focus();

  /**
   * Creates the contact and the company if they are new. Puts them into the form, so that a second try doesn't create
   * them again.
   */
  async function makeLinked(): Promise<DealValues> {
    const company = await createCompanyIfNew(values.company);
    form.set({ company });
    const contact = await createContactIfNew(values.contact, company);
    form.set({ contact });
    return { ...values, company, contact };
  }

  function update(before: Deal, linked: DealValues): Promise<Deal | null> {
    const fields = dealFields(linked, changed);
    return apiClient.deals.update(before.id, fields, storedValuesOf(before, fields));
  }

  return (
    <Modal
      open
      onClose={close}
      dismissable={!saving}
      icon={Handshake}
      title={origin ? "Edit deal" : "New deal"}
      footer={
        <>
          <SecondaryButton disabled={saving} onClick={close}>
            Cancel
          </SecondaryButton>
          <PrimaryButton
            form="deal-form"
            disabled={!values.title.trim() || !values.stage_id}
            loading={saving}
          >
            {origin ? "Save changes" : "Create deal"}
          </PrimaryButton>
        </>
      }
    >
      <form
        id="deal-form"
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        {load.state === "failed" && (
          <FailureLine onRetry={load.reload}>The stages didn’t load ({load.error}).</FailureLine>
        )}
        <DealFormFields
          form={form}
          choices={choices}
          theirs={theirs}
          contactError={lacksContact && !values.contact}
        />
      </form>
    </Modal>
  );
}
