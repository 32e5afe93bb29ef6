import { X } from "lucide-react";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { type HeldCall, usePhoneStore } from "../../stores/phone.ts";
import { IconButton, PrimaryButton } from "../../ui/button.tsx";
import { formatMinSec } from "../../ui/durations.ts";
import { usePoll } from "../../ui/use-poll.ts";
import { useSecondsSince } from "../../ui/use-seconds.ts";
import { describeCallError } from "../softphone/call-errors.ts";
import { resumeCall } from "../softphone/calls.ts";
import { PhoneFrame } from "./frame.tsx";
import { PartyAvatar, partyName } from "./party.tsx";

const HOLD_STATUS_POLL_MS = 5_000;

export const HeldPanel = () => (
  <PhoneFrame title="On hold">
    <HeldCalls />
  </PhoneFrame>
);

export function HeldCalls() {
  const held = usePhoneStore((state) => state.held);
  return (
    <ul className="flex flex-col gap-3 empty:hidden">
      {held.map((call) => (
        <HeldRow key={call.holdId} call={call} />
      ))}
    </ul>
  );
}

function HeldRow({ call }: { call: HeldCall }) {
  const { holdId, since, maxSeconds } = call;
  const release = usePhoneStore((state) => state.release);
  const [isResuming, setResuming] = useState(false);
  const seconds = useSecondsSince(since);
  const isOver = seconds >= maxSeconds;
  const name = partyName(call);

  async function checkStatus() {
    const reply = await apiClient.voice.holdStatus(holdId).catch(() => null);
    const isStillHeld = usePhoneStore.getState().held.includes(call);
    if (!reply?.ok || reply.waiting || !isStillHeld || isResuming) return;
    release(holdId);
    toast(`${name} is no longer on hold (they hung up or the hold ended).`);
  }
  usePoll(checkStatus, HOLD_STATUS_POLL_MS);
  // Check at once, because the other person may have hung up during another call.
  useEffect(() => void checkStatus(), []);

  async function resume() {
    setResuming(true);
    try {
      await resumeCall(holdId);
    } catch (failure) {
      toast.error(describeCallError(failure));
    }
    setResuming(false);
  }
  const dismiss = isOver
    ? "Dismiss"
    : "Dismiss (they stay on hold until the time runs out or they hang up)";
  return (
    <li className="flex items-center gap-2.5">
      <PartyAvatar party={call} size={28} />
      <div className="min-w-0 flex-1">
        <div className="truncate font-semibold">{name}</div>
        <div className="text-small text-warning">
          {isOver
            ? "Hold time ran out; they were told to call back."
            : `On hold ${formatMinSec(seconds)}`}
        </div>
      </div>
      {!isOver && (
        <PrimaryButton
          type="button"
          size="sm"
          loading={isResuming}
          loadingLabel="Resuming…"
          onClick={resume}
        >
          Resume
        </PrimaryButton>
      )}
      <IconButton
        icon={X}
        size={28}
        label={dismiss}
        aria-label="Dismiss"
        onClick={() => release(holdId)}
      />
    </li>
  );
}
