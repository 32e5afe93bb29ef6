import { Mail, MessageCircle } from "lucide-react";
import { QuietHoursEditor } from "../../../records/messages/quiet-hours.tsx";
import { SegmentedControl, ToggleRow } from "../../../ui/choice.tsx";
import { isNewsletter } from "../../status.tsx";
import { withMode, withTest } from "../draft.ts";
import { useEditor } from "../use-editor.ts";

export function Switches() {
  const { campaign, draft, edit, editable, switchChannel } = useEditor();
  const { status, channel } = campaign;
  const { send_mode, enrolment_mode } = draft;
  const isDraft = status === "draft";
  const isIssue = isNewsletter(draft);
  const isOngoing = enrolment_mode === "ongoing";
  return (
    <>
      {!isIssue && (editable || (status === "sending" && isOngoing)) && (
        <div>
          <div className="mb-2 flex flex-wrap gap-2 empty:hidden">
            {isDraft && (
              <SegmentedControl
                aria-label="Messages"
                value={send_mode}
                onChange={(mode) => edit((old) => withMode(old, mode, channel))}
                options={[
                  { value: "now", label: "Single send" },
                  { value: "drip", label: "Drip series" },
                ]}
              />
            )}
            {editable && (
              <SegmentedControl
                aria-label="Enrolment"
                value={enrolment_mode}
                onChange={(mode) => edit((old) => ({ ...old, enrolment_mode: mode }))}
                options={[
                  { value: "once", label: "One-time" },
                  { value: "ongoing", label: "Ongoing" },
                ]}
              />
            )}
            {isDraft && send_mode === "now" && (
              <SegmentedControl
                aria-label="Channel"
                value={channel}
                onChange={(next) => next !== channel && switchChannel(next)}
                options={[
                  { value: "email", label: "Email", icon: Mail },
                  { value: "sms", label: "SMS", icon: MessageCircle },
                ]}
              />
            )}
          </div>
          <p className="max-w-210 text-second text-small">
            {isOngoing
              ? "Ongoing: never finishes on its own. Anyone who newly matches the audience joins within five minutes, and a workflow or Add contacts can put someone in at any time. Stop it from the Send panel."
              : "One-time: the audience is settled when it starts, and it finishes when the last message goes."}
          </p>
        </div>
      )}
      {editable && (
        <QuietHoursEditor
          value={draft.sending_window}
          onChange={(sending_window) => edit((old) => ({ ...old, sending_window }))}
        />
      )}
      {isDraft && (
        <div className="w-fit">
          <ToggleRow
            label="A/B test"
            checked={draft.test.enabled}
            onChange={(enabled) => edit((old) => withTest(old, enabled))}
          />
        </div>
      )}
    </>
  );
}
