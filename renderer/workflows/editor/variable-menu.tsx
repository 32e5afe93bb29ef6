import { Plus } from "lucide-react";
import {
  TRIGGER_CONTEXT_VARIABLES,
  TRIGGER_ENTITY_VARIABLES,
} from "../../../domain/workflows/variables.ts";
import { insertText } from "../../records/messages/insert-text.ts";
import { CardAction } from "../../ui/card.tsx";
import { Menu, type MenuItem } from "../../ui/menu.tsx";
import type { PriorSteps } from "../steps/form-props.ts";
import { stepKind } from "../steps/kinds.tsx";
import { referenceOf, stepLabel } from "../steps/steps.ts";
import { useEditorContext } from "./editor-context.ts";

interface VariableMenuProps {
  /** The id of the field. */
  field: string;
  onChange: (text: string) => void;
  /** The menu offers the outputs of these steps. */
  priorSteps: PriorSteps;
}

const FIRST_HEADING = "Trigger context";

export function VariableMenu({ field, onChange, priorSteps }: VariableMenuProps) {
  const { ownFields } = useEditorContext();
  function insert(variable: string) {
    const input = document.getElementById(field) as HTMLInputElement | null;
    if (input) insertText(input, variable, onChange);
  }
  const section = (heading: string, variables: readonly { key: string; label: string }[]) =>
    variables.map(
      ({ key, label }, index): MenuItem => ({
        label,
        note: `{{${key}}}`,
        heading: index === 0 ? heading : undefined,
        apart: index === 0 && heading !== FIRST_HEADING,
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
        ...section(FIRST_HEADING, [
          ...TRIGGER_CONTEXT_VARIABLES,
          { key: "trigger.payload.", label: "trigger.payload.* — custom payload field" },
        ]),
        ...section("Trigger entity", TRIGGER_ENTITY_VARIABLES),
        ...section(
          "Custom fields of the contact",
          ownFields.map(({ field_key, label }) => ({ key: `contact.cf.${field_key}`, label })),
        ),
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
