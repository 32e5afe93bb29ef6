/** The button that puts what a run knows into a field, where its caret stands. */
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
import { useSurroundings } from "./surroundings.ts";

interface VariableMenuProps {
  /** The id of the field. */
  field: string;
  onChange: (text: string) => void;
  /** Their outputs can be read. */
  priorSteps: PriorSteps;
}

const FIRST = "Trigger context";

export function VariableMenu({ field, onChange, priorSteps }: VariableMenuProps) {
  const { ownFields } = useSurroundings();
  function insert(words: string) {
    const input = document.getElementById(field) as HTMLInputElement | null;
    if (input) insertText(input, words, onChange);
  }
  const section = (heading: string, variables: readonly { key: string; label: string }[]) =>
    variables.map(
      ({ key, label }, index): MenuItem => ({
        label,
        note: `{{${key}}}`,
        heading: index === 0 ? heading : undefined,
        apart: index === 0 && heading !== FIRST,
        // The menu hands the focus back to its button first.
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
        ...section(FIRST, [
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
