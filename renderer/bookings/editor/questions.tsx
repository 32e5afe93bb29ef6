/** The questions that guests answer besides name, email and phone. */
import { ArrowUp, X } from "lucide-react";
import { ANSWER_TYPES, type IntakeQuestion } from "../../../domain/api/calendar.ts";
import { MAX_QUESTIONS } from "../../../domain/meetings.ts";
import { IconButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { AddButton, editableRows } from "./hours.tsx";

const ANSWER_LABELS: Record<IntakeQuestion["type"], string> = {
  text: "Short answer",
  longtext: "Paragraph",
  email: "Email",
  phone: "Phone number",
};

interface IntakeQuestionsEditorProps {
  questions: readonly IntakeQuestion[];
  onChange: (questions: IntakeQuestion[]) => void;
}

export function IntakeQuestionsEditor({ questions, onChange }: IntakeQuestionsEditorProps) {
  const moveUp = (index: number) => {
    const above = questions[index - 1];
    const moved = questions[index];
    if (above && moved) onChange(questions.with(index - 1, moved).with(index, above));
  };
  return (
    <div className="col-span-full flex flex-col gap-2">
      <span className="font-medium text-second text-small">Questions for the booker</span>
      {questions.length === 0 && (
        <p className="text-muted">
          Bookers give their name, email and phone. Add questions to ask them more.
        </p>
      )}
      {editableRows(questions, onChange).map(({ key, value, change, remove }) => (
        <div key={key} className="flex flex-wrap items-center gap-2">
          <span className="min-w-50 flex-1">
            <TextInput
              aria-label="Question"
              maxLength={200}
              autoFocus={!value.label}
              placeholder="What would you like to talk about?"
              value={value.label}
              onChange={(event) => change({ ...value, label: event.target.value })}
            />
          </span>
          <SelectInput
            aria-label="Answer type"
            className="w-36!"
            value={value.type}
            onChange={({ target }) =>
              change({ ...value, type: target.value as IntakeQuestion["type"] })
            }
          >
            {ANSWER_TYPES.map((type) => (
              <option key={type} value={type}>
                {ANSWER_LABELS[type]}
              </option>
            ))}
          </SelectInput>
          <Checkbox
            label="Required"
            checked={value.required}
            onChange={(required) => change({ ...value, required })}
          />
          <span className="flex">
            <IconButton
              icon={ArrowUp}
              size={28}
              label="Move up"
              disabled={key === 0}
              onClick={() => moveUp(key)}
            />
            <IconButton icon={X} size={28} label="Remove this question" onClick={remove} />
          </span>
        </div>
      ))}
      {questions.length < MAX_QUESTIONS && (
        <AddButton
          onClick={() => onChange([...questions, { label: "", type: "text", required: false }])}
        >
          Add a question
        </AddButton>
      )}
      {questions.length > 0 && (
        <p className="text-muted text-small">
          The answers appear in the meeting's description on your Calendar.
        </p>
      )}
    </div>
  );
}
