import { Phone, PhoneOff } from "lucide-react";
import { Dialog } from "radix-ui";
import type { ActiveCall } from "../../stores/phone.ts";
import { useFocusReturn } from "../../ui/focus.ts";
import type { IconType } from "../../ui/icon.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { answerCall, declineCall } from "../softphone/calls.ts";
import { PartyAvatar, partyName } from "./party.tsx";

export function IncomingCall({ call }: { call: ActiveCall }) {
  const returnFocus = useFocusReturn();
  return (
    <Dialog.Root open>
      <Dialog.Portal>
        <Dialog.Overlay className="layer-phone fixed inset-0 animate-fade bg-black/38" />
        <Dialog.Content
          data-phone
          aria-describedby={undefined}
          // Don't focus a button. Otherwise a user who is typing would answer or decline with the next key.
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            (event.currentTarget as HTMLElement).focus();
          }}
          onCloseAutoFocus={returnFocus}
          onEscapeKeyDown={(event) => event.preventDefault()}
          onInteractOutside={(event) => event.preventDefault()}
          className="layer-phone fixed inset-0 m-auto flex h-fit w-75 animate-dialog flex-col items-center rounded-lg bg-float p-6 text-center shadow-dialog outline-none"
        >
          <Dialog.Title className="mb-5 animate-breathe text-second">Incoming call</Dialog.Title>
          <PartyAvatar party={call} size={56} />
          <div aria-live="polite" className="mt-3 max-w-full truncate text-heading">
            {partyName(call)}
          </div>
          <div className="min-h-5 text-second">
            {call.contactName && formatPhone(call.remoteNumber)}
          </div>
          {/* Ignores clicks for a moment after the caller has changed, because they were meant for the former caller. */}
          <div key={call.remoteNumber} className="hv-unasked mt-6 flex gap-14">
            <RoundButton
              icon={PhoneOff}
              label="Decline"
              className="bg-danger-fill"
              onClick={declineCall}
            />
            <RoundButton
              icon={Phone}
              label="Answer"
              className="bg-[#15803d]"
              onClick={answerCall}
            />
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

interface RoundButtonProps {
  icon: IconType;
  label: string;
  className: string;
  onClick: () => void;
}

const RoundButton = ({ icon: Icon, label, className, onClick }: RoundButtonProps) => (
  <button
    type="button"
    onClick={onClick}
    className="group flex flex-col items-center gap-2 rounded-md font-medium text-second text-small"
  >
    <span
      className={`flex size-14 items-center justify-center rounded-full text-white group-hover:brightness-90 ${className}`}
    >
      <Icon size={20} />
    </span>
    {label}
  </button>
);
