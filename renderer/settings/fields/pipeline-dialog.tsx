import { Handshake } from "lucide-react";
import { type FormEvent, useState } from "react";
import type { PipelineRecord } from "../../../domain/api/deals.ts";
import { FormField } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";

/** The templates, by trade. */
const PIPELINE_TEMPLATES = {
  other: "Simple: New, In Progress, Won, Lost",
  freelance: "Freelance: Lead, Discovery Call, Proposal, Negotiating, Won, Lost",
  consultant: "Consulting: Lead, Discovery Call, Proposal, Negotiating, Engaged, Lost",
  sales: "Sales: Prospect, Contacted, Qualified, Demo, Proposal, Closed Won, Closed Lost",
  real_estate: "Real estate: New Lead to Closing, Won, Lost",
  mortgage: "Mortgage: Inquiry to Final Approval, Funded, Lost",
  coach: "Coaching: Inquiry, Discovery Call, Application, Booked, Not a fit",
  saas: "Software: Lead, Trial, Activated, Negotiating, Paying, Churned",
};

export interface NewPipeline {
  name: string;
  template: string;
}

interface PipelineDialogProps {
  /** The pipeline to rename, or null to create one. */
  pipeline: PipelineRecord | null;
  onClose: () => void;
  /** Returns true if the pipeline was saved. */
  onSave: (fields: NewPipeline) => Promise<boolean>;
}

export function PipelineDialog({ pipeline, onClose, onSave }: PipelineDialogProps) {
  const [name, setName] = useState(pipeline?.name ?? "");
  const [template, setTemplate] = useState("other");
  const [saving, setSaving] = useState(false);

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!name.trim() || saving) return;
    setSaving(true);
    const stored = await onSave({ name: name.trim(), template });
    setSaving(false);
    if (stored) onClose();
  }

  return (
    <FormDialog
      size="confirm"
      icon={Handshake}
      title={pipeline ? "Rename pipeline" : "New pipeline"}
      submit={pipeline ? "Rename" : "Create pipeline"}
      canSubmit={name.trim() !== ""}
      isSaving={saving}
      onSubmit={submit}
      onClose={onClose}
    >
      {!pipeline && (
        <p className="text-second">
          For a second kind of work, like buyers and listings, or installs and service calls. Its
          deals have their own board.
        </p>
      )}
      <FormField label="Name">
        <TextInput
          maxLength={80}
          placeholder="Listings"
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
      </FormField>
      {!pipeline && (
        <FormField
          label="Start with these stages"
          hint="You can rename, add and remove stages after."
        >
          <SelectInput value={template} onChange={({ target }) => setTemplate(target.value)}>
            {Object.entries(PIPELINE_TEMPLATES).map(([value, label]) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </SelectInput>
        </FormField>
      )}
    </FormDialog>
  );
}
