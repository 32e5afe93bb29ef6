/** Edits how incoming data becomes records: each action with the paths to its fields, and a preview from a sample. */
import { Plus } from "lucide-react";
import { useMemo } from "react";
import type { MappingAction } from "../../../../domain/api/connections.ts";
import { listPayloadPaths } from "../../../../domain/workflows/mapping.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import { countOf } from "../../../ui/counts.ts";
import { FormField } from "../../../ui/form.tsx";
import { TextArea } from "../../../ui/input.tsx";
import { MappingActionEditor } from "./action.tsx";
import { type EditedMapping, readSample } from "./values.ts";

interface MappingEditorProps {
  /** Pass it through `toMapping` before you save it. */
  value: EditedMapping;
  onChange: (mapping: EditedMapping) => void;
  sample: string;
  onSample: (text: string) => void;
}

const NEW_ACTION: MappingAction = { event: "contact.find_or_create", fields: {}, static: {} };
const MAX_CHIPS = 30;

export function WebhookMappingEditor(props: MappingEditorProps) {
  const { value, onChange, sample, onSample } = props;
  const body = useMemo(() => readSample(sample), [sample]);
  const paths = useMemo(() => listPayloadPaths(body), [body]);
  const { actions } = value;
  const isUnread = sample.trim() !== "" && body === undefined;
  return (
    <div className="flex flex-col gap-4">
      <FormField
        label="Sample payload"
        hint={
          isUnread ? (
            <span className="text-warning">
              Not valid JSON yet — keep going, fields below will light up once it parses.
            </span>
          ) : (
            "Paste a real payload from your sender. We'll show every field path here so you can pick which ones to map."
          )
        }
      >
        <TextArea
          rows={6}
          spellCheck={false}
          placeholder={'{ "lead": { "first_name": "Ana", "phone": "+14165550134" } }'}
          value={sample}
          onChange={({ target }) => onSample(target.value)}
          className="font-mono"
        />
      </FormField>
      {paths.length > 0 && (
        <div>
          <p className="mb-1 text-second text-small">
            {countOf(paths.length, "field path")} detected:
          </p>
          <div className="flex flex-wrap gap-1">
            {paths.slice(0, MAX_CHIPS).map((path) => (
              <code key={path} className="rounded-sm bg-fill px-1.5 py-0.5 text-[11.5px]">
                {path}
              </code>
            ))}
            {paths.length > MAX_CHIPS && (
              <span className="text-muted text-small">…+{paths.length - MAX_CHIPS} more</span>
            )}
          </div>
        </div>
      )}
      <section aria-label="Actions">
        <h3 className="mb-1 font-semibold">Actions on each incoming POST</h3>
        {actions.length === 0 && (
          <p className="text-second">
            Add an action — e.g. "Create or find a contact (matching by phone), then apply the
            'lead' tag." Multiple actions run in order on every POST.
          </p>
        )}
        <ol className="flex flex-col">
          {actions.map((action, at) => (
            <MappingActionEditor
              key={at}
              index={at}
              action={action}
              paths={paths}
              body={body ?? undefined}
              onUpdate={(changes) =>
                onChange({
                  actions: actions.map((existing, i) =>
                    i === at ? { ...existing, ...changes } : existing,
                  ),
                })
              }
              onRemove={() => onChange({ actions: actions.toSpliced(at, 1) })}
            />
          ))}
        </ol>
        <SecondaryButton
          icon={Plus}
          size="sm"
          onClick={() => onChange({ actions: [...actions, NEW_ACTION] })}
          className="mt-2"
        >
          Add action
        </SecondaryButton>
      </section>
    </div>
  );
}
