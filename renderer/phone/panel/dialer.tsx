import { Delete, Phone, X } from "lucide-react";
import { Dialog } from "radix-ui";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import { toast } from "sonner";
import { defaultCallerNumber } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { type DialerPrefill, type PhoneStatus, usePhoneStore } from "../../stores/phone.ts";
import { IconButton, PrimaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { useFocusReturn } from "../../ui/focus.ts";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { DialogCloseButton } from "../../ui/modal.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { StatusPill, type Tone } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { describeCallError } from "../softphone/call-errors.ts";
import { type CalledContact, placeCall } from "../softphone/calls.ts";
import { PHONE_CLASS } from "./frame.tsx";
import { HeldCalls } from "./held.tsx";
import { Keypad } from "./keypad.tsx";
import { ContactMatches, RecentCalls } from "./suggestions.tsx";

const MIN_DIGITS = 7;

export function Dialer() {
  const { status, closeDialer } = usePhoneStore();
  const returnFocus = useFocusReturn();
  return (
    <Dialog.Root open onOpenChange={(open) => open || closeDialer()}>
      <Dialog.Portal>
        <Dialog.Overlay className="layer-phone fixed inset-0 animate-fade bg-black/38" />
        <Dialog.Content
          data-phone
          aria-label="Phone dialer"
          aria-describedby={undefined}
          onCloseAutoFocus={returnFocus}
          className={classes(PHONE_CLASS, "animate-dialog")}
        >
          <header className="-mt-1.5 -mr-2 mb-3 flex items-center gap-2">
            <Dialog.Title className="text-lead">Phone</Dialog.Title>
            <PhoneStatusPill status={status} />
            <DialogCloseButton onClose={closeDialer} className="ml-auto" />
          </header>
          <Unavailable />
          <div className="mb-4 empty:hidden has-[ul:empty]:hidden">
            <HeldCalls />
          </div>
          <DialPad />
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

const STATES: Record<PhoneStatus, [label: string, tone: Tone]> = {
  ready: ["Ready", "success"],
  registering: ["Connecting", "warning"],
  error: ["Unavailable", "danger"],
  busy: ["On a call", "success"],
  uninitialized: ["Off", "neutral"],
};

function PhoneStatusPill({ status }: { status: PhoneStatus }) {
  const [label, tone] = STATES[status];
  return <StatusPill tone={tone}>{label}</StatusPill>;
}

function Unavailable() {
  const { status, errorMessage, closeDialer } = usePhoneStore();
  if (status === "ready" || !errorMessage) return null;
  return (
    <p role="alert" className="mb-3 rounded-md bg-quiet px-3 py-2 text-second text-small">
      {errorMessage}{" "}
      {status === "uninitialized" && (
        <Link
          to="/settings/twilio"
          onClick={closeDialer}
          className="font-medium text-ink underline"
        >
          Open Phone numbers
        </Link>
      )}
    </p>
  );
}

const NO_CONTACT: CalledContact = { contactId: null, contactName: null };
const hasLetters = (text: string) => /\p{L}/u.test(text);

function DialPad() {
  const { status, prefill, clearPrefill } = usePhoneStore();
  const [text, setText] = useState(prefill?.number ? formatPhone(prefill.number) : "");
  const [contact, setContact] = useState<CalledContact>(prefill ?? NO_CONTACT);
  /** After Enter, the first contact that matches the name is chosen as soon as it has loaded. */
  const [takesFirst, setTakesFirst] = useState(false);
  const [isPlacing, setPlacing] = useState(false);
  const numbers = useLoad(() => apiClient.twilio.numbers.list(), []);
  const ownNumbers = numbers.state === "loaded" ? numbers.value : [];
  const [chosen, setChosen] = useState<string | null>(null);
  const from = chosen
    ? ownNumbers.find(({ id }) => id === chosen)
    : defaultCallerNumber(ownNumbers);
  useEffect(clearPrefill, []);
  const entry = useRef<HTMLInputElement>(null);

  const isName = hasLetters(text);
  const digits = text.replace(/[^\d+]/g, "").length;
  const canCall = status === "ready" && !isName && digits >= MIN_DIGITS && from !== undefined;

  function changeText(next: string) {
    setText(next);
    setContact(NO_CONTACT);
    setTakesFirst(false);
  }
  function pick({ number, contactId, contactName }: DialerPrefill) {
    setText(formatPhone(number));
    setContact({ contactId, contactName });
    setTakesFirst(false);
    entry.current?.focus();
  }
  async function call() {
    if (!canCall || isPlacing) return;
    setPlacing(true);
    try {
      await placeCall(text.trim(), from.phone_number, contact);
    } catch (failure) {
      toast.error(describeCallError(failure));
      setPlacing(false);
    }
  }
  const erase = () => changeText(isName ? "" : text.slice(0, -1));
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        if (isName) setTakesFirst(true);
        else void call();
      }}
      className="flex flex-col gap-3"
    >
      <div>
        <div className="relative">
          <TextInput
            ref={entry}
            autoFocus
            aria-label="Name or phone number"
            placeholder="Name or phone number"
            value={text}
            onChange={({ target }) => changeText(target.value)}
            onKeyDown={(event: KeyboardEvent) => {
              // If a name is typed, Escape only clears it, and a second Escape closes the dialer.
              if (event.key !== "Escape" || !isName) return;
              event.stopPropagation();
              changeText("");
            }}
            className="pr-9 text-lead"
          />
          {text && (
            <IconButton
              icon={isName ? X : Delete}
              size={28}
              label={isName ? "Clear" : "Delete last digit"}
              onClick={erase}
              className="absolute inset-y-0 right-1 my-auto"
            />
          )}
        </div>
        {contact.contactName && (
          <p className="mt-1 truncate text-second text-small">{contact.contactName}</p>
        )}
      </div>
      {isName ? (
        <ContactMatches text={text.trim()} takesFirst={takesFirst} onPick={pick} />
      ) : (
        <>
          <Keypad onKey={(key) => changeText(text + key)} />
          {ownNumbers.length > 1 && (
            <SelectInput
              aria-label="Call from"
              value={from?.id}
              onChange={({ target }) => setChosen(target.value)}
            >
              {ownNumbers.map(({ id, phone_number, label }) => (
                <option key={id} value={id}>
                  {[`From ${formatPhone(phone_number)}`, label].filter(Boolean).join(" · ")}
                </option>
              ))}
            </SelectInput>
          )}
          <PrimaryButton
            icon={Phone}
            disabled={!canCall}
            loading={isPlacing}
            loadingLabel="Calling…"
          >
            Call
          </PrimaryButton>
          <RecentCalls onPick={pick} />
        </>
      )}
    </form>
  );
}
