/** Shows the running call, or the call that rings at the other side. */
import { ArrowLeftRight, Grip, Mic, MicOff, Pause, PhoneOff, Voicemail } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { toast } from "sonner";
import { type ActiveCall, type CallQuality, usePhoneStore } from "../../stores/phone.ts";
import { classes } from "../../ui/classes.ts";
import { formatMinSec } from "../../ui/durations.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import type { IconType } from "../../ui/icon.tsx";
import { ColourDot } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useSecondsSince } from "../../ui/use-seconds.ts";
import { hangUp, holdCall, leaveDrop, sendDigit, toggleMute } from "../softphone/calls.ts";
import { DropMenu, listDrops } from "./drop-menu.tsx";
import { PhoneFrame } from "./frame.tsx";
import { Keypad } from "./keypad.tsx";
import { PartyHead } from "./party.tsx";
import { TransferForm } from "./transfer.tsx";

type Section = "keypad" | "transfer" | "drops";

export function CallPanel({ call }: { call: ActiveCall }) {
  const isConnected = call.state === "in-call";
  function onKeyDown({ key, target }: KeyboardEvent) {
    const isField = target instanceof HTMLInputElement;
    if (isConnected && !isField && /^[\d*#]$/.test(key)) sendDigit(key);
  }
  return (
    <PhoneFrame title={isConnected ? "In call" : "Calling…"} onKeyDown={onKeyDown}>
      <PartyHead party={call} state={<CallState call={call} />} />
      <hr className="my-4 border-line border-t" />
      {isConnected ? <Connected call={call} /> : <Ringing />}
    </PhoneFrame>
  );
}

function CallState({ call }: { call: ActiveCall }) {
  if (call.isInterrupted) return <span className="text-warning">Reconnecting…</span>;
  if (call.state === "in-call") return <span className="text-success">Connected</span>;
  return <span className="animate-breathe text-second">Ringing…</span>;
}

const Ringing = () => (
  <div className="flex justify-center">
    <CallControl icon={PhoneOff} label="Cancel" look="end" onClick={hangUp} />
  </div>
);

function Connected({ call }: { call: ActiveCall }) {
  const seconds = useSecondsSince(call.startedAt);
  const [open, setOpen] = useState<Section | null>(null);
  const [isBusy, setBusy] = useState(false);
  const drops = useLoad(listDrops, []);
  const playable = drops.state === "loaded" ? drops.value : [];
  const toggle = (section: Section) => setOpen((now) => (now === section ? null : section));

  async function run(work: () => Promise<void>, done: string | null, failed: string) {
    if (isBusy) return;
    setBusy(true);
    try {
      await work();
      if (done) toast.success(done);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    }
    setBusy(false);
  }

  return (
    <>
      <div className="mb-4 flex items-center justify-between">
        <span role="timer" className="font-semibold text-[21px] leading-6">
          {formatMinSec(seconds)}
        </span>
        <CallQualityIndicator quality={usePhoneStore((state) => state.quality)} />
      </div>
      {open && (
        <div className="mb-4">
          {open === "keypad" && <Keypad onKey={sendDigit} />}
          {open === "transfer" && <TransferForm isBusy={isBusy} run={run} />}
          {open === "drops" && (
            <DropMenu
              drops={playable}
              isBusy={isBusy}
              onChoose={(id) =>
                run(
                  () => leaveDrop(id),
                  "Your side has ended. The voicemail plays on to its end.",
                  "Drop failed.",
                )
              }
            />
          )}
        </div>
      )}
      <div className="grid grid-cols-3 gap-y-4">
        <CallControl
          icon={call.muted ? MicOff : Mic}
          label={call.muted ? "Unmute" : "Mute"}
          isOn={call.muted}
          onClick={toggleMute}
        />
        <CallControl icon={PhoneOff} label="End" look="end" onClick={hangUp} />
        <CallControl
          icon={Grip}
          label="Keypad"
          isOn={open === "keypad"}
          onClick={() => toggle("keypad")}
        />
        <CallControl
          icon={Pause}
          label="Hold"
          disabled={isBusy}
          onClick={() => run(holdCall, null, "Could not put the call on hold.")}
        />
        <CallControl
          icon={ArrowLeftRight}
          label="Transfer"
          isOn={open === "transfer"}
          onClick={() => toggle("transfer")}
        />
        {playable.length > 0 && (
          <CallControl
            icon={Voicemail}
            label="Drop VM"
            isOn={open === "drops"}
            onClick={() => toggle("drops")}
          />
        )}
      </div>
    </>
  );
}

interface CallControlProps {
  icon: IconType;
  label: string;
  isOn?: boolean;
  look?: "end";
  disabled?: boolean;
  onClick: () => void;
}

function CallControl({ icon: Icon, label, isOn, look, disabled, onClick }: CallControlProps) {
  return (
    <button
      type="button"
      aria-pressed={isOn}
      disabled={disabled}
      onClick={onClick}
      className="group flex flex-col items-center gap-2 rounded-md font-medium text-second text-small disabled:opacity-40"
    >
      <span
        className={classes(
          "flex size-12 items-center justify-center rounded-full transition-colors",
          look === "end" && "bg-danger-fill text-white group-hover:brightness-90",
          !look && isOn && "bg-ink text-sheet",
          !look && !isOn && "bg-fill text-ink group-hover:bg-pressed",
        )}
      >
        <Icon size={18} />
      </span>
      {label}
    </button>
  );
}

const QUALITY = {
  good: ["var(--success)", "Good audio"],
  fair: ["var(--warning)", "Choppy audio"],
  poor: ["var(--danger)", "Poor audio"],
} as const;

function CallQualityIndicator({ quality: { level, rttMs } }: { quality: CallQuality }) {
  if (level === "unknown") return null;
  const [colour, label] = QUALITY[level];
  return (
    <span className="flex items-center gap-1.5 text-second text-small">
      <ColourDot color={colour} />
      {label}
      {rttMs !== null && ` · ${rttMs} ms`}
    </span>
  );
}
