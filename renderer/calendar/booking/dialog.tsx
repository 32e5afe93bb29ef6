/** Books a meeting step by step, for a contact or a new person. */
import { CalendarCheck } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { toast } from "sonner";
import type { BookingConflict, MeetingType } from "../../../domain/api/calendar.ts";
import { MEETING_LOCATIONS } from "../../../domain/meetings.ts";
import { apiClient } from "../../api/client.ts";
import { replyOrThrow } from "../../api/reply-or-throw.ts";
import { contactFullName } from "../../records/contact-name.ts";
import type { CreateDialogProps } from "../../stores/create.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { focusFirst, takeFocus } from "../../ui/focus.ts";
import { Modal } from "../../ui/modal.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { useCloseGuard } from "../../ui/use-close-guard.ts";
import { useLoad } from "../../ui/use-load.ts";
import { ConfirmStep } from "./confirm-step.tsx";
import {
  type BookingPlan,
  bookingFields,
  hasGuest,
  type Person,
  pickedStart,
  planFor,
} from "./plan.ts";
import { WhenStep } from "./when-step.tsx";
import { WhereStep } from "./where-step.tsx";
import { WhoStep } from "./who-step.tsx";

interface BookMeetingDialogProps extends Omit<CreateDialogProps, "onSaved"> {
  onSaved?: () => void;
  /** Without it the user chooses a type, unless there is only one. */
  meetingTypeId?: string;
}

export interface StepProps {
  plan: BookingPlan;
  set: (change: Partial<BookingPlan>) => void;
}

const TITLES = {
  type: "Which meeting?",
  when: "When?",
  where: "Where?",
  who: "With who?",
  confirm: "Check and book",
};
type Step = keyof typeof TITLES;

export function BookMeetingDialog({ open, ...props }: BookMeetingDialogProps) {
  return open ? <OpenDialog {...props} /> : null;
}

function OpenDialog(props: Omit<BookMeetingDialogProps, "open">) {
  const { meetingTypeId, initialContactId, onClose, onSaved } = props;
  const load = useLoad(() => loadChoices(initialContactId), []);
  const { types, contact, sendsMail } = load.state === "loaded" ? load.value : NO_CHOICES;
  const active = types.filter((type) => type.is_active !== 0);
  const fixedType = meetingTypeId
    ? types.find(({ id }) => id === meetingTypeId)
    : active.length === 1
      ? active[0]
      : undefined;
  const steps: Step[] = [
    ...(fixedType ? [] : ["type" as const]),
    "when",
    "where",
    "who",
    "confirm",
  ];
  const [stepIndex, setStepIndex] = useState(0);
  const [changes, setChanges] = useState<Partial<BookingPlan>>({});
  const [conflicts, setConflicts] = useState<readonly BookingConflict[] | null>(null);
  const [booking, setBooking] = useState(false);
  const guard = useCloseGuard(onClose);
  const step = steps[stepIndex] ?? "confirm";
  const plan = { ...planFor(fixedType ?? null, contact), ...changes };
  const set = (change: Partial<BookingPlan>) => setChanges((old) => ({ ...old, ...change }));

  const isReady = {
    type: plan.type !== null,
    when: plan.start !== null || plan.anyTime !== null,
    where: true,
    who: hasGuest(plan),
    confirm: true,
  }[step];

  function next() {
    if (step === "confirm") return void book();
    if (step === "when" && plan.anyTime) {
      const picked = pickedStart(plan.anyTime);
      if ("problem" in picked) return void toast.error(picked.problem);
      set(picked);
    }
    setStepIndex(stepIndex + 1);
  }

  async function book() {
    if (!plan.type) return;
    setBooking(true);
    try {
      const fields = bookingFields(plan, conflicts !== null);
      const reply = await apiClient.meetingTypes.bookFor(plan.type.id, fields);
      if (reply.ok) {
        toast(reply.message || "Booked.", { duration: 5000 });
        onSaved?.();
        onClose();
      } else if (reply.conflict) setConflicts(reply.conflicts ?? []);
      else toast.error(reply.message || "Could not book that.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not book that."));
    }
    setBooking(false);
  }

  if (load.state !== "loaded" || (!fixedType && active.length === 0)) {
    return (
      <Modal open onClose={onClose} icon={CalendarCheck} title="Book a meeting">
        {load.state === "loading" && <p className="text-muted">Loading…</p>}
        {load.state === "failed" && <p className="text-danger">{load.error}</p>}
        {load.state === "loaded" && <NoTypes onLeave={onClose} />}
      </Modal>
    );
  }
  const hasNoFields = step === "confirm" || (step === "who" && plan.contact !== null);
  const typeSuffix = step !== "type" && plan.type ? ` · ${plan.type.name}` : "";
  return (
    <Modal
      open
      onClose={guard.close}
      dismissable={!booking}
      icon={CalendarCheck}
      title={TITLES[step]}
      subtitle={`Step ${stepIndex + 1} of ${steps.length}${typeSuffix}`}
      // The first step needs no button, because a click on a type opens the next step.
      footer={
        step !== "type" && (
          <>
            {stepIndex > 0 && (
              <SecondaryButton
                disabled={booking}
                onClick={() => {
                  setStepIndex(stepIndex - 1);
                  setConflicts(null);
                }}
              >
                Back
              </SecondaryButton>
            )}
            <PrimaryButton
              ref={hasNoFields ? takeFocus : undefined}
              form="booking-form"
              disabled={!isReady}
              loading={booking}
              loadingLabel="Booking…"
            >
              {step !== "confirm" ? "Next" : conflicts ? "Book anyway" : "Book it"}
            </PrimaryButton>
          </>
        )
      }
    >
      <form
        key={[step, ...[plan.anyTime, plan.person, plan.contact].map(Boolean)].join()}
        ref={focusNewFields}
        id="booking-form"
        noValidate
        {...guard.formProps}
        onSubmit={(event) => {
          event.preventDefault();
          if (isReady && !booking) next();
        }}
      >
        {step === "type" && (
          <TypeStep
            types={active}
            onPick={(type) => {
              set({ ...planFor(type, plan.contact), person: plan.person });
              setStepIndex(stepIndex + 1);
            }}
          />
        )}
        {step === "when" && <WhenStep plan={plan} set={set} />}
        {step === "where" && <WhereStep plan={plan} set={set} />}
        {step === "who" && <WhoStep plan={plan} set={set} />}
        {step === "confirm" && (
          <ConfirmStep plan={plan} conflicts={conflicts} sendsMail={sendsMail} />
        )}
      </form>
    </Modal>
  );
}

interface Choices {
  types: readonly MeetingType[];
  contact: Person | null;
  sendsMail: boolean;
}

const NO_CHOICES: Choices = { types: [], contact: null, sendsMail: false };

async function loadChoices(contactId?: string): Promise<Choices> {
  const [{ items, site }, contact] = await Promise.all([
    replyOrThrow(apiClient.meetingTypes.list()),
    contactId ? apiClient.contacts.get(contactId) : null,
  ]);
  return {
    types: items,
    sendsMail: site.sends_mail,
    contact: contact && {
      id: contact.id,
      label: contactFullName(contact),
      detail: contact.email || formatPhone(contact.phone),
    },
  };
}

/** Focuses the first field of each step. Otherwise the focus would be lost, or stay on "Next". */
function focusNewFields(form: HTMLFormElement | null): void {
  if (form) focusFirst(form);
}

const NoTypes = ({ onLeave }: { onLeave: () => void }) => (
  <p className="text-second">
    You have no meeting types switched on yet. Add one in{" "}
    <Link to="/bookings" onClick={onLeave} className="font-semibold text-ink underline">
      Bookings
    </Link>{" "}
    first: it sets how long a meeting is and when you're free.
  </p>
);

interface TypeStepProps {
  types: readonly MeetingType[];
  onPick: (type: MeetingType) => void;
}

const TypeStep = ({ types, onPick }: TypeStepProps) => (
  <div className="flex flex-col gap-2">
    {types.map((type) => (
      <button
        key={type.id}
        type="button"
        onClick={() => onPick(type)}
        className="rounded-md border border-edge px-3 py-2 text-left hover:border-edge-strong hover:bg-quiet"
      >
        <span className="block font-semibold">{type.name}</span>
        <span className="block text-second text-small">
          {type.duration_min} min · {MEETING_LOCATIONS[type.location_type ?? "video"].label}
        </span>
      </button>
    ))}
  </div>
);
