/** The custom fields of a record. Each is saved by itself as soon as it is filled in. */
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import type { FieldEntity, FieldType } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { SideCard } from "../../ui/card.tsx";
import { DateField } from "../../ui/date-time-field.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { useUnsavedChanges } from "../../ui/unsaved.ts";
import { useLoad } from "../../ui/use-load.ts";
import {
  customFieldInput,
  customFieldValueIn,
  readCustomFieldValue,
} from "../custom-field-values.ts";
import { fieldOptions } from "../filter/model.ts";
import { changedMeanwhile, changedNote } from "../form/changed-meanwhile.ts";
import { SectionLabel } from "../page/panel.tsx";

interface CustomFieldsPanelProps {
  entity: FieldEntity;
  record: { id: string; custom_field_values?: unknown };
  /** Gets the saved values by field key. */
  onSaved: (values: Record<string, string>) => void;
  /** With a small heading instead of a card. */
  plain?: boolean;
}

export function CustomFieldsPanel({ entity, record, onSaved, plain }: CustomFieldsPanelProps) {
  const fields = useLoad(() => apiClient.customFields.list(entity), [entity]);
  if (fields.state !== "loaded" || fields.value.length === 0) return null;
  const rows = fields.value.map((field) => (
    <CustomFieldValueRow
      key={`${record.id} ${field.id}`}
      field={field}
      saved={textOf(readCustomFieldValue(record, field.field_key))}
      onSave={async (value, before) => {
        const { field_key: key } = field;
        const { setValues } = apiClient.customFields;
        try {
          onSaved(await setValues(entity, record.id, { [key]: value }, { [key]: before }));
        } catch (failure) {
          const present = changedMeanwhile<{ custom_fields: Record<string, string> }>(failure);
          if (!present) throw failure;
          onSaved(present.custom_fields);
          throw new Error(changedNote(present.custom_fields[key]));
        }
      }}
    />
  ));
  if (!plain)
    return (
      <SideCard rows title="Custom fields">
        {rows}
      </SideCard>
    );
  return (
    <section>
      <SectionLabel>Custom fields</SectionLabel>
      {rows}
    </section>
  );
}

const textOf = (value: unknown) => (value == null ? "" : String(value));

interface CustomFieldValueRowProps {
  field: CustomField;
  saved: string;
  /** `before` is the value that the user saw. If somebody else has saved another one, the first try fails. */
  onSave: (value: string, before: string) => Promise<void>;
}

const WIDTHS: Partial<Record<FieldType, string>> = { number: "120px", date: "160px" };
const INPUT_TYPES: Partial<Record<FieldType, string>> = { url: "url", email: "email" };

function CustomFieldValueRow({ field, saved, onSave }: CustomFieldValueRowProps) {
  /** Null while nothing is being typed. */
  const [typed, setTyped] = useState<string | null>(null);
  /** The last value that was saved or is being saved. `saved` follows only after a reload. */
  const stored = useRef(saved);
  useEffect(() => {
    stored.current = saved;
  }, [saved]);
  const { label, field_type: type } = field;
  /** Why the text in the field isn't saved. */
  const [problem, setProblem] = useState<"unreadable" | { reason: string } | null>(null);
  useUnsavedChanges(problem !== null, () => {
    setTyped(null);
    setProblem(null);
  });

  async function commit(text: string) {
    const value = customFieldValueIn(text, type);
    setProblem(value === null ? "unreadable" : null);
    if (value === null) return;
    const before = stored.current;
    const shown = customFieldInput(value, type);
    if (value !== before) {
      setTyped(shown);
      stored.current = value;
      try {
        await onSave(value, before);
      } catch (failure) {
        if (stored.current === value) stored.current = before;
        const reason = cleanErrorMessage(failure);
        toast.error("Failed to save custom field.", { description: `${label}: ${reason}` });
        setProblem({ reason });
        return;
      }
      setProblem(null);
    }
    // Keep what the user typed while it was saving.
    setTyped((now) => (now === shown || now === text ? null : now));
  }

  // Saves also when the user leaves the page without leaving the field.
  const saveOnLeave = useRef(() => {});
  saveOnLeave.current = () => typed !== null && void commit(typed);
  useEffect(() => () => saveOnLeave.current(), []);

  const input = {
    "aria-label": label,
    "aria-invalid": problem !== null,
    value: typed ?? customFieldInput(saved, type),
    style: { maxWidth: WIDTHS[type] ?? "280px" },
  };
  return (
    <div className="flex flex-wrap items-center gap-2 border-line border-t py-1.5">
      {/* The input moves below a long name. */}
      <span className="wrap-anywhere min-w-2/5 max-w-full shrink-0 text-second text-small max-lg:min-w-1/3">
        {label}
      </span>
      {type === "select" ? (
        <SelectInput {...input} onChange={({ target }) => commit(target.value)}>
          <option value="">—</option>
          {fieldOptions(field).map((option) => (
            <option key={option}>{option}</option>
          ))}
        </SelectInput>
      ) : type === "date" ? (
        <span style={input.style} className="w-full">
          <DateField aria-label={label} value={input.value} onChange={commit} />
        </span>
      ) : (
        <TextInput
          {...input}
          type={INPUT_TYPES[type] ?? "text"}
          inputMode={type === "number" ? "decimal" : undefined}
          placeholder={type === "url" ? "https://" : undefined}
          onChange={({ target }) => setTyped(target.value)}
          onBlur={() => typed !== null && commit(typed)}
          onKeyDown={(event) => event.key === "Enter" && event.currentTarget.blur()}
        />
      )}
      {problem === "unreadable" && (
        <p role="alert" className="w-full text-danger text-small">
          This is not a number{saved && `, so ${saved} stays`}.
        </p>
      )}
      {problem !== null && problem !== "unreadable" && (
        <FailureLine
          onRetry={() => typed !== null && commit(typed)}
          className="w-full text-danger text-small"
        >
          Not saved: {problem.reason}
        </FailureLine>
      )}
    </div>
  );
}
