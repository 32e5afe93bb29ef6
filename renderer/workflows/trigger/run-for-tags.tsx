import { Radio } from "../../ui/choice.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { useEditorContext } from "../editor/editor-context.ts";

interface RunForTagsPickerProps {
  /** Null if it runs once, without a contact. */
  value: string[] | null;
  onChange: (tags: string[] | null) => void;
}

const MAX_TAGS = 5;

export function RunForTagsPicker({ value, onChange }: RunForTagsPickerProps) {
  const { tags } = useEditorContext();
  // Includes chosen tags that were renamed or deleted since. Otherwise users couldn't remove them.
  const offered = [...new Set([...tags, ...(value ?? [])])];
  const toggle = (tag: string) =>
    value?.includes(tag)
      ? onChange(value.filter((chosen) => chosen !== tag))
      : onChange([...(value ?? []), tag].slice(0, MAX_TAGS));
  return (
    <fieldset className="flex flex-col gap-2">
      <legend className="mb-2 font-medium text-second text-small">Run for</legend>
      <Radio
        name="run-for"
        label="Once, with no contact (reports, webhooks, a fixed address)"
        checked={value === null}
        onChoose={() => onChange(null)}
      />
      <Radio
        name="run-for"
        label="Each contact with any of these tags"
        checked={value !== null}
        onChoose={() => onChange(value ?? [])}
      />
      {value && (
        <div className="ml-6 flex flex-wrap gap-1.5">
          {offered.map((tag) => (
            <FilterChip
              key={tag}
              label={tag}
              edged
              active={value.includes(tag)}
              disabled={value.length === MAX_TAGS && !value.includes(tag)}
              onClick={() => toggle(tag)}
            />
          ))}
          {offered.length === 0 && <p className="text-muted">No tags yet. Create one first.</p>}
        </div>
      )}
      <p className="text-muted text-small">{noteFor(value)}</p>
    </fieldset>
  );
}

function noteFor(value: string[] | null): string {
  if (value === null) {
    return 'Run once with no contact, steps like "apply tag" or "update field" are skipped. Use it for "fire webhook", "send SMS to a hardcoded number" or "send email to a hardcoded address": daily reports, recurring reminders. To act on people, run it for each tagged contact.';
  }
  return value.length === 0
    ? "Pick at least one tag (up to five)."
    : "Each run has that contact loaded, so tag, field and send steps act on them. More than 500 matching contacts and the run is refused, so narrow the tags.";
}
