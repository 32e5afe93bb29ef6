import type { StepConfig } from "../../../domain/api/workflows.ts";
import { htmlIn, missingSetting } from "../../../domain/workflows/actions.ts";
import { useEditorContext } from "../editor/editor-context.ts";
import { VariableTextInput } from "../editor/variable-input.tsx";
import { BranchEditor } from "./branch.tsx";
import type { StepFormProps } from "./form-props.ts";
import { stepKind } from "./kinds.tsx";
import { WaitStepEditor } from "./wait.tsx";

export function StepConfigForm(props: StepFormProps) {
  const { step, onConfig, priorSteps } = props;
  const { tags } = useEditorContext();
  if (step.type === "branch") return <BranchEditor {...props} Form={StepConfigForm} />;
  if (step.type === "delay") return <WaitStepEditor {...props} />;
  const { fields = [], more, note } = stepKind(step.type);
  return (
    <div className="@container">
      <div className="grid gap-x-4 gap-y-2.5 @min-[560px]:grid-cols-2">
        {fields.map(({ key, label, hint, lines, isWide }) => (
          <VariableTextInput
            key={key}
            label={label}
            placeholder={hint}
            lines={lines}
            suggestions={key === "tag_name" ? tags : undefined}
            value={textIn(step.config, key)}
            onChange={(text) => onConfig({ [key]: text })}
            priorSteps={priorSteps}
            className={lines || isWide ? "col-span-full" : undefined}
          />
        ))}
        {more?.(props)}
        <MissingNote {...props} />
        {note && <p className="col-span-full text-muted text-small">{note}</p>}
      </div>
    </div>
  );
}

const textIn = (config: StepConfig, key: keyof StepConfig): string =>
  key === "body_html" ? htmlIn(config) : String(config[key] ?? "");

function MissingNote({ step }: StepFormProps) {
  const { showsMissing } = useEditorContext();
  const missing = showsMissing && missingSetting(step);
  if (!missing) return null;
  return (
    <p role="alert" className="col-span-full text-danger text-small">
      {missing.charAt(0).toUpperCase() + missing.slice(1)}.
    </p>
  );
}
