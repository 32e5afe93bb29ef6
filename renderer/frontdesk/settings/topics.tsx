import { Plus, X } from "lucide-react";
import type { FrontdeskBrief, TopicAction } from "../../../domain/api/frontdesk.ts";
import { IconButton, SecondaryButton } from "../../ui/button.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";

type Topic = FrontdeskBrief["topics"][number];

const ACTIONS: Record<TopicAction, [label: string, note: string]> = {
  answer: ["Answer it", "What she says"],
  book: ["Book it", "Which appointment"],
  message: ["Take a message", "What to collect"],
};

interface TopicsProps {
  topics: readonly Topic[];
  onChange: (topics: Topic[]) => void;
}

export function Topics({ topics, onChange }: TopicsProps) {
  const edit = (index: number, change: Partial<Topic>) =>
    onChange(topics.map((topic, i) => (i === index ? { ...topic, ...change } : topic)));
  return (
    <section className="flex flex-col gap-3 py-4">
      <header className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <h3 className="font-semibold">What people call about</h3>
          <p className="text-muted text-small">
            Each in the caller’s words, and what Ilvy does with it. “Answer it” needs what she
            should say; “book it” which appointment; “take a message” what to collect.
          </p>
        </div>
        <SecondaryButton
          size="sm"
          icon={Plus}
          onClick={() => onChange([...topics, { topic: "", action: "message", note: "" }])}
        >
          Add one
        </SecondaryButton>
      </header>
      {topics.length === 0 && (
        <p className="text-second">Nothing yet. Add the first thing people call about.</p>
      )}
      {topics.map(({ topic, action, note }, index) => (
        <div key={index} className="flex items-center gap-2 max-md:flex-wrap">
          <TextInput
            aria-label="What they ask"
            placeholder="What they ask"
            value={topic}
            onChange={({ target }) => edit(index, { topic: target.value })}
          />
          <SelectInput
            aria-label="What Ilvy does"
            value={action}
            onChange={({ target }) => edit(index, { action: target.value as TopicAction })}
            className="w-40! shrink-0"
          >
            {Object.entries(ACTIONS).map(([value, [label]]) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </SelectInput>
          <TextInput
            aria-label={ACTIONS[action][1]}
            placeholder={ACTIONS[action][1]}
            value={note}
            onChange={({ target }) => edit(index, { note: target.value })}
          />
          <IconButton
            icon={X}
            size={28}
            label="Remove"
            onClick={() => onChange(topics.filter((_, i) => i !== index))}
          />
        </div>
      ))}
    </section>
  );
}
