import { Plus, X } from "lucide-react";
import type { KeyboardEvent } from "react";
import type { InboundAction } from "../../../../domain/api/connections.ts";
import { INBOUND_WEBHOOK_ACTIONS } from "../../../../domain/events.ts";
import { evaluateMapping, inboundActionFields } from "../../../../domain/workflows/mapping.ts";
import { IconButton } from "../../../ui/button.tsx";
import { Combobox } from "../../../ui/combobox.tsx";
import { SelectInput } from "../../../ui/input.tsx";
import { matching } from "../../matching.ts";
import {
  addTypedLine,
  type EditedAction,
  isComplete,
  type TypedLine,
  toMappingAction,
  without,
} from "./values.ts";

interface MappingActionProps {
  index: number;
  action: EditedAction;
  /** The field paths in the sample. */
  paths: readonly string[];
  /** The parsed sample, or undefined. */
  body: unknown;
  onUpdate: (changes: Partial<EditedAction>) => void;
  onRemove: () => void;
}

export function MappingActionEditor(props: MappingActionProps) {
  const { index, action, paths, body, onUpdate, onRemove } = props;
  const targets = inboundActionFields(action.event);
  const lineOf = (list: "fields" | "static") => ({
    line: action.typed?.[list] ?? { target: "", value: "" },
    onType: (line: TypedLine) => onUpdate({ typed: { ...action.typed, [list]: line } }),
    onAdd: () => onUpdate(addTypedLine(action, list)),
  });
  return (
    <li className="flex flex-col gap-3 border-line border-t py-3 first:border-t-0">
      <div className="flex items-center gap-2">
        <span className="w-5 text-muted">{index + 1}.</span>
        <SelectInput
          aria-label="Action"
          value={action.event}
          onChange={({ target }) => onUpdate({ event: target.value as InboundAction })}
        >
          {INBOUND_WEBHOOK_ACTIONS.map((event) => (
            <option key={event}>{event}</option>
          ))}
        </SelectInput>
        <IconButton icon={X} label="Remove action" size={28} onClick={onRemove} />
      </div>
      <Pairs
        title="Map fields from the payload"
        sign="←"
        pairs={action.fields}
        targets={targets}
        values={paths}
        placeholder="source.field.path"
        onRemove={(target) => onUpdate({ fields: without(action.fields, target) })}
        {...lineOf("fields")}
      />
      <Pairs
        title="Set static values (always applied)"
        sign="="
        pairs={Object.fromEntries(
          Object.entries(action.static).map(([target, value]) => [target, JSON.stringify(value)]),
        )}
        targets={targets}
        values={[]}
        placeholder={'value (or "lead,fb-ads" for tags)'}
        onRemove={(target) => onUpdate({ static: without(action.static, target) })}
        {...lineOf("static")}
      />
      {body !== undefined && (
        <div className="ml-7">
          <p className="mb-1 font-medium text-second text-small">Live preview from your sample</p>
          <pre className="overflow-x-auto rounded-md bg-quiet p-2.5 font-mono text-small">
            {JSON.stringify(
              evaluateMapping(toMappingAction(action), body, { filters: true }),
              null,
              2,
            )}
          </pre>
          <p className="mt-1 text-muted text-small">
            ↑ this is the data object Halvery will receive for {action.event} on every matching
            POST.
          </p>
        </div>
      )}
    </li>
  );
}

interface PairsProps {
  title: string;
  sign: string;
  /** The name of the Halvery field, with its path or value. */
  pairs: Record<string, string>;
  targets: readonly string[];
  values: readonly string[];
  placeholder: string;
  /** The new line, until it is added. */
  line: TypedLine;
  onType: (line: TypedLine) => void;
  onAdd: () => void;
  onRemove: (target: string) => void;
}

const ROW = "grid grid-cols-[minmax(0,2fr)_16px_minmax(0,3fr)_28px] items-center gap-1.5";

function Pairs(props: PairsProps) {
  const { title, sign, pairs, targets, values, placeholder, onRemove } = props;
  const { line, onType, onAdd } = props;
  const { target, value } = line;
  const setTarget = (text: string) => onType({ target: text, value });
  const setValue = (text: string) => onType({ target, value: text });
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter" || event.defaultPrevented) return;
    // Otherwise Enter would submit the form around it.
    event.preventDefault();
    if (isComplete(line)) onAdd();
  }
  return (
    <fieldset className="ml-7 flex flex-col gap-1.5">
      <legend className="mb-1.5 font-medium text-second text-small">{title}</legend>
      {Object.entries(pairs).map(([name, text]) => (
        <div key={name} className={ROW}>
          <span className="truncate font-medium">{name}</span>
          <span className="text-center text-muted">{sign}</span>
          <code title={text} className="truncate text-second">
            {text}
          </code>
          <IconButton icon={X} label={`Remove ${name}`} size={28} onClick={() => onRemove(name)} />
        </div>
      ))}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the key is a second way to the button */}
      <div className={ROW} onKeyDown={onKeyDown}>
        <Combobox
          aria-label="Halvery field"
          placeholder="Halvery field"
          value={target}
          onText={setTarget}
          allowsOther
          find={() => matching(targets, target)}
          onPick={({ label }) => setTarget(label)}
        />
        <span className="text-center text-muted">{sign}</span>
        <Combobox
          aria-label={placeholder}
          placeholder={placeholder}
          value={value}
          onText={setValue}
          allowsOther
          find={() => matching(values, value)}
          onPick={({ label }) => setValue(label)}
        />
        <IconButton
          icon={Plus}
          label="Add"
          size={28}
          disabled={!isComplete(line)}
          onClick={onAdd}
        />
      </div>
    </fieldset>
  );
}
