import { useId, useState } from "react";
import type { SignerRole, SigningField } from "../../../domain/api/documents.ts";
import { BEFORE_SENDING_ROLE, SIGNING_FIELDS, signingFieldKind } from "../../../domain/signing.ts";
import { DangerLinkButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";
import { SideField } from "../../ui/side-field.tsx";

interface FieldPropertiesProps {
  field: SigningField;
  roles: readonly SignerRole[];
  onChange: (change: Partial<SigningField>) => void;
  onDelete: () => void;
}

const NOTES: Partial<Record<SigningField["type"], string>> = {
  name: "Filled with their name; they can correct it.",
  date: "Filled with the date they sign.",
};

export function FieldProperties({ field, roles, onChange, onDelete }: FieldPropertiesProps) {
  const id = useId();
  const { type, role, label, required } = field;
  const kind = signingFieldKind(type);
  const isBefore = role === BEFORE_SENDING_ROLE;
  return (
    <section className="flex flex-col gap-2 border-line border-t pt-4">
      <header className="flex items-baseline justify-between">
        <h2 className="font-semibold">{SIGNING_FIELDS[type].label} field</h2>
        <DangerLinkButton className="text-small" onClick={onDelete}>
          Delete
        </DangerLinkButton>
      </header>
      <SideField label="Filled in by" id={`${id} role`}>
        <SelectInput
          id={`${id} role`}
          value={role}
          onChange={({ target }) => onChange({ role: target.value })}
        >
          {roles.map(({ key, label, is_sender }) => (
            <option key={key} value={key}>
              {is_sender ? "Me" : label}
            </option>
          ))}
          {kind.beforeSending && <option value={BEFORE_SENDING_ROLE}>Me, before sending</option>}
        </SelectInput>
      </SideField>
      {isBefore && (
        <p className="text-muted text-small">
          You fill this in on the Send screen. It's printed on the document before anyone signs.
          Text can use {"{{first_name}}"} and other merge tags.
        </p>
      )}
      {kind.asks && (
        <SideField label="What it asks" id={`${id} label`}>
          <TextInput
            id={`${id} label`}
            maxLength={120}
            value={label ?? ""}
            placeholder={type === "checkbox" ? "e.g. I consent to treatment" : "e.g. Allergies"}
            onChange={({ target }) => onChange({ label: target.value || null })}
          />
        </SideField>
      )}
      {type === "choice" && <Choices key={field.id} field={field} onChange={onChange} />}
      {kind.optional && (
        <Checkbox
          label="Required"
          checked={required}
          onChange={(isRequired) => onChange({ required: isRequired })}
        />
      )}
      {!isBefore && NOTES[type] && <p className="text-muted text-small">{NOTES[type]}</p>}
    </section>
  );
}

const MAX_CHOICES = 30;
const MAX_CHOICE_LENGTH = 80;

function Choices({ field, onChange }: Pick<FieldPropertiesProps, "field" | "onChange">) {
  /** Also holds empty lines, because the user may be starting the next choice. */
  const [text, setText] = useState(field.options?.join("\n") ?? "");
  return (
    <FormField label="The choices, one per line">
      <TextArea
        rows={4}
        value={text}
        placeholder={"e.g.\nCash\nCard\nCheque"}
        onChange={({ target }) => {
          const lines = target.value.split("\n").slice(0, MAX_CHOICES);
          const shortened = lines.map((line) => line.slice(0, MAX_CHOICE_LENGTH));
          setText(shortened.join("\n"));
          onChange({ options: [...new Set(shortened.map((line) => line.trim()).filter(Boolean))] });
        }}
      />
    </FormField>
  );
}
