import { ArrowDown, ArrowUp, X } from "lucide-react";
import {
  FORM_FIELD_TYPES,
  type FormFieldType,
  type LeadFormField,
} from "../../../domain/api/campaigns/forms.ts";
import { formFieldKey } from "../../../domain/lead-forms.ts";
import { IconButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";

const TYPE_LABELS: Record<FormFieldType, string> = {
  text: "Short text",
  email: "Email",
  phone: "Phone",
  address: "Address",
  select: "Choice",
  textarea: "Long text",
  date: "Date",
  checkbox: "Tick box",
  hidden: "Hidden",
  section: "Text block",
};

const PLACEHOLDERS: { [type in FormFieldType]?: string } = {
  hidden: "Link parameter, e.g. utm_source",
  section: "Heading (optional), e.g. About your business",
};

interface FieldRowProps {
  field: LeadFormField;
  /** The address of the form's page. */
  url: string;
  onChange: (change: Partial<LeadFormField>) => void;
  onUp?: () => void;
  onDown?: () => void;
  onRemove?: () => void;
}

export function FieldRow({ field, url, onChange, onUp, onDown, onRemove }: FieldRowProps) {
  const { type, label, required, options = [] } = field;
  function choose(chosen: FormFieldType) {
    const isNewChoice = chosen === "select" && options.length === 0;
    onChange({ type: chosen, ...(isNewChoice && { options: ["Option 1"] }) });
  }
  return (
    <li className="flex flex-col gap-2 border-line border-t px-4 py-3">
      <div className="flex flex-wrap items-center gap-2">
        {type !== "checkbox" && (
          <TextInput
            aria-label="Field label"
            placeholder={PLACEHOLDERS[type] ?? "Label the person sees, e.g. Your name"}
            maxLength={500}
            value={label}
            onChange={({ target }) => onChange({ label: target.value })}
            className="flex-1 basis-44"
          />
        )}
        <SelectInput
          aria-label="Field type"
          value={type}
          onChange={({ target }) => choose(target.value as FormFieldType)}
          className="w-30!"
        >
          {FORM_FIELD_TYPES.map((option) => (
            <option key={option} value={option}>
              {TYPE_LABELS[option]}
            </option>
          ))}
        </SelectInput>
        {type !== "hidden" && type !== "section" && (
          <Checkbox
            label="Required"
            checked={required ?? false}
            onChange={(required) => onChange({ required })}
          />
        )}
        <span className="-mr-1.5 ml-auto flex">
          <IconButton icon={ArrowUp} size={28} label="Move up" disabled={!onUp} onClick={onUp} />
          <IconButton
            icon={ArrowDown}
            size={28}
            label="Move down"
            disabled={!onDown}
            onClick={onDown}
          />
          <IconButton
            icon={X}
            size={28}
            label="Remove field"
            disabled={!onRemove}
            onClick={onRemove}
          />
        </span>
      </div>
      {type === "checkbox" && <Consent field={field} onChange={onChange} />}
      {type === "hidden" && <Hidden field={field} url={url} onChange={onChange} />}
      {type === "section" && (
        <>
          <TextArea
            aria-label="Text"
            rows={3}
            maxLength={2_000}
            placeholder="The words to show here, e.g. what you ask of testers."
            value={field.text ?? ""}
            onChange={({ target }) => onChange({ text: target.value })}
          />
          <p className="text-muted text-small">
            Shown between the questions; nothing to fill in. Formatting: **bold**, a line starting
            with “- ” for a bullet, and web addresses become links.
          </p>
        </>
      )}
      {type === "select" && (
        <TextArea
          aria-label="Choices"
          rows={Math.min(options.length + 1, 6)}
          placeholder="One choice per line"
          value={options.join("\n")}
          onChange={({ target }) => onChange({ options: target.value.split("\n") })}
        />
      )}
    </li>
  );
}

type KindProps = Pick<FieldRowProps, "field" | "onChange">;

const Consent = ({ field, onChange }: KindProps) => (
  <>
    <TextArea
      aria-label="Words to agree to"
      rows={3}
      maxLength={500}
      placeholder="I agree to receive text messages from Northfield Joinery. Message and data rates may apply. Reply STOP to opt out."
      value={field.label}
      onChange={({ target }) => onChange({ label: target.value })}
    />
    <p className="text-muted text-small">
      Tick <em>Required</em> for a consent box. The note on the contact records this wording and the
      time they ticked it.
    </p>
    <span className="flex flex-wrap items-center gap-2 text-second">
      Ticking it records consent to
      <SelectInput
        aria-label="Ticking it records consent to"
        value={field.consent ?? ""}
        onChange={({ target }) =>
          onChange({ consent: (target.value || undefined) as LeadFormField["consent"] })
        }
        className="w-40!"
      >
        <option value="">nothing</option>
        <option value="email">email</option>
        <option value="sms">texts</option>
        <option value="both">email and texts</option>
      </SelectInput>
    </span>
  </>
);

const Hidden = ({ field, url, onChange }: KindProps & { url: string }) => (
  <>
    <TextInput
      aria-label="Value without one in the link"
      maxLength={200}
      placeholder="Value when the link has none (optional), e.g. website"
      value={field.default ?? ""}
      onChange={({ target }) => onChange({ default: target.value })}
    />
    <p className="text-muted text-small [overflow-wrap:anywhere]">
      Not shown on the form. Filled from the link:{" "}
      <code>
        {url}?{formFieldKey(field) || "utm_source"}=facebook
      </code>{" "}
      saves "facebook". Saved with the answers and on the note.
    </p>
  </>
);
