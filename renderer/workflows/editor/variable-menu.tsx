import { Plus } from "lucide-react";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import { offeredVariables } from "../../../domain/workflows/offered-fields.ts";
import { insertText } from "../../records/messages/insert-text.ts";
import { CardAction } from "../../ui/card.tsx";
import { Menu, type MenuItem } from "../../ui/menu.tsx";
import type { PriorSteps } from "../steps/form-props.ts";
import { stepKind } from "../steps/kinds.tsx";
import { referenceOf, stepLabel } from "../steps/steps.ts";
import { useEditorContext } from "./editor-context.ts";

const CONTEXT = "Trigger context";
const PAYLOAD_FIELD = {
  key: "trigger.payload.",
  label: "trigger.payload.* — custom payload field",
};

interface VariableMenuProps {
  /** The id of the field. */
  field: string;
  onChange: (text: string) => void;
  /** The menu offers the outputs of these steps. */
  priorSteps: PriorSteps;
}

const customVariables = (root: string, fields: readonly CustomField[]) =>
  fields.map(({ field_key, label }) => ({ key: `${root}.cf.${field_key}`, label }));

export function VariableMenu({ field, onChange, priorSteps }: VariableMenuProps) {
  const { event, ownFields, recordFields } = useEditorContext();
  function insert(variable: string) {
    const input = document.getElementById(field) as HTMLInputElement | null;
    if (!input) return;
    insertText(input, variable, onChange);
    if (variable !== `{{${PAYLOAD_FIELD.key}}}`) return;
    // The user goes on with the name of the field, which belongs within the braces.
    const end = (input.selectionEnd ?? 0) - "}}".length;
    input.setSelectionRange(end, end);
  }
  const section = (heading: string, variables: readonly { key: string; label: string }[]) =>
    variables.map(
      ({ key, label }, index): MenuItem => ({
        label,
        note: `{{${key}}}`,
        heading: index === 0 ? heading : undefined,
        apart: index === 0 && heading !== CONTEXT,
        // The menu returns the focus to its button first, so insert the variable after that.
        onClick: () => setTimeout(() => insert(`{{${key}}}`)),
      }),
    );
  return (
    <Menu
      width={320}
      height={320}
      align="end"
      trigger={
        <CardAction
          icon={Plus}
          title="Insert a variable from the trigger entity or a prior step"
          className="h-4!"
        >
          Variable
        </CardAction>
      }
      items={() => [
        ...offeredVariables(event).flatMap(({ title, variables }) =>
          section(title, title === CONTEXT ? [...variables, PAYLOAD_FIELD] : variables),
        ),
        ...section("Custom fields of the record", customVariables("entity", recordFields)),
        ...section("Custom fields of the contact", customVariables("contact", ownFields)),
        ...priorSteps().flatMap((step, index) =>
          section(
            `Step ${index + 1} · ${stepLabel(step, index)}`,
            Object.entries(stepKind(step.type).outputs ?? {}).map(([key, label]) => ({
              key: `steps.${referenceOf(step, index)}.output.${key}`,
              label,
            })),
          ),
        ),
      ]}
    />
  );
}
