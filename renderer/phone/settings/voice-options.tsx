import { toast } from "sonner";
import type { TwilioNumber } from "../../../domain/api/phone.ts";
import { apiClient } from "../../api/client.ts";
import { replyOrThrow } from "../../api/reply-or-throw.ts";
import type { Change } from "../../settings/index.ts";
import { ToggleRow } from "../../ui/choice.tsx";
import { announceNumbersChanged } from "../numbers-changed.ts";
import { VoicemailGreeting } from "./greeting.tsx";

interface VoiceOptionsProps {
  number: TwilioNumber;
  /** Whether outgoing calls use this number. */
  isCaller: boolean;
  change: Change<TwilioNumber[]>;
}

export function VoiceOptions({ number, isCaller, change }: VoiceOptionsProps) {
  const { id, phone_number } = number;
  const isOn = number.voice_enabled === 1;
  /** Shows a change before it is saved. */
  const showAtOnce = (fields: Partial<TwilioNumber>, others: Partial<TwilioNumber> = {}) => ({
    applyNow: (all: TwilioNumber[]) =>
      all.map((existing) => ({ ...existing, ...(existing.id === id ? fields : others) })),
  });

  async function switchVoice(on: boolean) {
    // The setting is stored even if Twilio can't be told where to send the calls.
    let problem: string | undefined;
    const isStored = await change(
      async () => {
        const { webhookResult, webhookError } = await apiClient.voice.setVoiceEnabled(id, on);
        problem = webhookError ?? (webhookResult?.ok === false ? webhookResult.message : undefined);
      },
      {
        failed: "Failed to update voice setting.",
        ...showAtOnce({ voice_enabled: on ? 1 : 0, ...(!on && { voice_default: 0 }) }),
      },
    );
    if (isStored && problem) {
      const reason = problem.replace(/[.!?]?$/, ".");
      toast.error(
        on
          ? `Voice enabled but call routing setup failed: ${reason} Use "Reconfigure" to retry.`
          : `Calls still come here for now: ${reason} It is tried again by itself.`,
      );
    } else if (isStored && on) toast("Voice enabled — inbound calls will ring in the app.");
    announceNumbersChanged();
  }
  const configureRouting = () =>
    change(() => replyOrThrow(apiClient.voice.configureWebhooks(id)), {
      done: "Inbound call routing reconfigured.",
      failed: "Reconfigure failed.",
    });

  return (
    <div className="flex flex-col gap-3 pb-4">
      <ToggleRow
        checked={isOn}
        onChange={switchVoice}
        label="Calls"
        hint="Rings in Halvery, and you can call from it."
      />
      {isOn && (
        <>
          <ToggleRow
            checked={isCaller}
            disabled={isCaller}
            onChange={() =>
              change(() => apiClient.voice.setVoiceDefault(id), {
                failed: "Failed to set voice default.",
                ...showAtOnce({ voice_default: 1 }, { voice_default: 0 }),
              })
            }
            label="Your calls go out from this number"
          />
          <ToggleRow
            checked={number.ilvy_answers_inbound === 1}
            onChange={(on) =>
              change(() => apiClient.voice.setIlvyAnswersInbound(id, on), {
                done: ({ waiting_because }) =>
                  waiting_because ??
                  (on
                    ? "Frontdesk will now answer calls to this number."
                    : "Frontdesk will no longer answer this number — calls ring through normally."),
                failed: "Failed to update Frontdesk setting.",
                ...showAtOnce({ ilvy_answers_inbound: on ? 1 : 0 }),
              })
            }
            label="Frontdesk answers"
            hint="By the hours on the Frontdesk page. For as long as she does, what she may know of your contacts also lies in your own Twilio account."
          />
          <VoicemailGreeting number={number} change={change} />
          <p className="text-muted text-small">
            Calls aren't ringing?{" "}
            <button
              type="button"
              aria-label={`Point the calls of ${phone_number} here again`}
              onClick={configureRouting}
              className="font-medium text-second underline hover:text-ink"
            >
              Reconfigure
            </button>
          </p>
        </>
      )}
    </div>
  );
}
