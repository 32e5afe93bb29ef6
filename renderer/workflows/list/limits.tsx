import { useState } from "react";
import { toast } from "sonner";
import type { SendCaps, WorkflowCaps } from "../../../domain/api/workflows.ts";
import { changeFrom } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { Card } from "../../ui/card.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";

const KINDS = [
  { key: "email", label: "Workflow emails a day", noun: "emails" },
  { key: "sms", label: "Workflow texts a day", noun: "texts" },
] as const;

export function WorkflowDailyLimitsPanel() {
  const load = useLoad(() => apiClient.workflows.getSendCaps(), []);
  if (load.state === "loading") return null;
  if (load.state === "failed") {
    return (
      <FailureLine onRetry={load.reload}>
        Couldn't load the daily limits: {load.error.replace(/\.$/, "")}. Nothing has been changed.
      </FailureLine>
    );
  }
  const { defaults } = load.value;
  return (
    <Card title="Daily limits">
      <div className="px-4 pb-4">
        <p className="mb-3 text-second text-small">
          The most emails and texts all your workflows together may send in a day. Leave a box blank
          for the default ({defaults.email} emails, {defaults.sms} texts). Anything over waits until
          midnight, then sends. Campaigns have their own limit.
        </p>
        <div className="grid grid-cols-[auto_7rem_1fr] items-center gap-2">
          {KINDS.map((kind) => (
            <Limit
              key={kind.key}
              kind={kind}
              value={load.value}
              onSaved={(caps) => load.change((old) => ({ ...old, caps }))}
            />
          ))}
        </div>
      </div>
    </Card>
  );
}

interface LimitProps {
  kind: (typeof KINDS)[number];
  value: SendCaps;
  onSaved: (caps: SendCaps["caps"]) => void;
}

function Limit({ kind: { key, label, noun }, value, onSaved }: LimitProps) {
  const { caps, defaults, today } = value;
  const [text, setText] = useState(() => String(caps[key] ?? ""));
  async function save() {
    const typed = text.trim();
    const cap = typed === "" ? null : Number(typed);
    if (cap !== null && !(Number.isInteger(cap) && cap >= 0)) {
      toast.error(`Use a whole number, or leave it blank for the default (${defaults[key]}).`);
      return;
    }
    if (cap === caps[key]) return;
    try {
      const change = changeFrom<Partial<WorkflowCaps>>(caps, { [key]: cap });
      onSaved((await apiClient.workflows.setSendCaps(change)).caps);
      const most = `workflows send at most ${cap ?? defaults[key]} ${noun} a day.`;
      toast.success(cap === null ? `Back to the default: ${most}` : `W${most.slice(1)}`);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save the limit."));
      const theirs = changedMeanwhile<Partial<WorkflowCaps>>(failure);
      if (!theirs) return;
      onSaved({ ...caps, ...theirs });
      setText(String(theirs[key] ?? ""));
    }
  }
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the field inside is the control
    <label className="contents">
      <span className="font-medium text-second text-small">{label}</span>
      <TextInput
        inputMode="numeric"
        placeholder={`Default ${defaults[key]}`}
        value={text}
        onChange={({ target }) => setText(target.value)}
        onBlur={save}
        onKeyDown={(event) => event.key === "Enter" && save()}
        className="h-7!"
      />
      <span className="text-muted text-small">{today[key]} sent today</span>
    </label>
  );
}
