/** Creates or changes a meeting type. Nothing is stored until the user saves. */
import { CalendarCheck } from "lucide-react";
import { toast } from "sonner";
import type { MeetingLocation, MeetingType } from "../../../domain/api/calendar.ts";
import { createsLink, MEETING_LOCATIONS } from "../../../domain/meetings.ts";
import { apiClient } from "../../api/client.ts";
import { replyOrThrow } from "../../api/reply-or-throw.ts";
import { BusinessAddressOffer } from "../../calendar/index.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { toastFollowUp } from "../../ui/toast.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { stillBooked } from "./closed-times.ts";
import { HoursFields } from "./hours.tsx";
import { IntakeQuestionsEditor } from "./questions.tsx";
import { LengthField, NumberSelect, RemindersField } from "./selects.tsx";
import { type EditorValues, fieldsOf, problemOf, valuesOf, withName } from "./values.ts";

interface MeetingTypeEditorProps {
  /** Null creates a new type. */
  type: MeetingType | null;
  /** The part of the public link that names the user. */
  slug: string;
  onClose: () => void;
  onSaved: () => void;
}

export interface FieldsProps {
  values: EditorValues;
  set: (change: Partial<EditorValues>) => void;
}

const FORM = "meeting-type";

export function MeetingTypeEditor({ type, slug, onClose, onSaved }: MeetingTypeEditorProps) {
  const { create, list, update } = apiClient.meetingTypes;
  const form = useSharedForm({
    name: `meeting ${type?.id ?? "new"}`,
    start: valuesOf(type),
    read: type
      ? async () => {
          const { items } = await replyOrThrow(list());
          return valuesOf(items.find(({ id }) => id === type.id) ?? type);
        }
      : undefined,
  });
  const { values, set } = form;

  async function save() {
    const problem = problemOf(values);
    if (problem) return void toast.error(problem);
    try {
      const saved = await form.save(fieldsOf, ({ before, ...fields }) =>
        replyOrThrow(type ? update(type.id, { ...fields, before }) : create(fields)),
      );
      if (!saved) return;
      toast.success(type ? "Saved." : "Created.");
      form.finish();
      onSaved();
      if (type) toastFollowUp(await stillBooked(type, values).catch(() => null));
    } catch (failure) {
      toast.error(cleanErrorMessage(failure));
    }
  }

  const close = async () => {
    if (await form.mayClose()) onClose();
  };
  return (
    <Modal
      open
      onClose={close}
      dismissOnClickOutside
      icon={CalendarCheck}
      size="wide"
      title={type ? `Edit "${type.name}"` : "New meeting"}
      footer={
        <>
          <SecondaryButton onClick={close}>Cancel</SecondaryButton>
          <PrimaryButton form={FORM} loading={form.isSaving}>
            {type ? "Save changes" : "Create"}
          </PrimaryButton>
        </>
      }
    >
      <form
        id={FORM}
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          save();
        }}
      >
        <FieldGrid>
          <FormField label="Name" required>
            <TextInput
              placeholder="30-minute consultation"
              value={values.name}
              onChange={(event) => set(withName(values, event.target.value))}
            />
          </FormField>
          <SlugField {...{ values, set, slug }} />
          <FormField
            label="Description (shown to bookers)"
            hint="Only on the booking page, not in confirmations."
            span
          >
            <TextArea
              rows={2}
              placeholder="Quick chat about your needs."
              value={values.description}
              onChange={(event) => set({ description: event.target.value })}
            />
          </FormField>
          <LengthField {...{ values, set }} />
          <NumberSelect
            label="Buffer between meetings"
            value={values.buffer_min}
            options={{
              None: 0,
              "5 minutes": 5,
              "10 minutes": 10,
              "15 minutes": 15,
              "30 minutes": 30,
            }}
            otherLabel={(minutes) => `${minutes} minutes`}
            onChange={(buffer_min) => set({ buffer_min })}
          />
          <HoursFields {...{ values, set }} />
          <NumberSelect
            label="Minimum notice"
            hint="Block bookings within this window."
            value={values.min_notice_hours}
            options={{ "No minimum": 0, "2 hours": 2, "4 hours": 4, "24 hours": 24, "2 days": 48 }}
            otherLabel={(hours) => `${hours} hours`}
            onChange={(min_notice_hours) => set({ min_notice_hours })}
          />
          <NumberSelect
            label="Max advance"
            hint="How far ahead bookers can pick."
            value={values.max_advance_days}
            options={{ "1 week": 7, "2 weeks": 14, "1 month": 30, "2 months": 60, "3 months": 90 }}
            otherLabel={(days) => `${days} days`}
            onChange={(max_advance_days) => set({ max_advance_days })}
          />
          <LocationFields {...{ values, set }} />
          <RemindersField {...{ values, set }} />
          <StatusField {...{ values, set }} />
          <IntakeQuestionsEditor
            questions={values.intake_questions}
            onChange={(intake_questions) => set({ intake_questions })}
          />
        </FieldGrid>
        <TheirChanges form={form} />
      </form>
    </Modal>
  );
}

const SlugField = ({ values, set, slug }: FieldsProps & { slug: string }) => (
  <FormField
    label="URL slug"
    required
    hint={`Appears in the public link: /book/${slug || "you"}/${values.slug || "…"}`}
  >
    <TextInput
      className="font-mono"
      placeholder="30min"
      value={values.slug}
      onChange={(event) => set({ slug: event.target.value.toLowerCase(), slugIsOwn: true })}
    />
  </FormField>
);

const LINK_NOTES: Partial<Record<MeetingLocation, string>> = {
  "google-meet":
    "Each booking gets its own Meet link through Google Calendar (Settings → Google Calendar must be connected).",
  zoom: "Each booking gets its own Zoom meeting, made in your Zoom account (the Zoom card on this page must be connected).",
  teams:
    "Each booking gets its own Microsoft Teams meeting on your Outlook calendar. Settings → Calendar must have a Microsoft calendar connected; a personal Microsoft account may offer no Teams.",
};

function LocationFields({ values, set }: FieldsProps) {
  const { location_type, location } = values;
  return (
    <>
      <FormField label="Location type">
        <SelectInput
          value={location_type}
          onChange={(event) => set({ location_type: event.target.value as MeetingLocation })}
        >
          {Object.entries(MEETING_LOCATIONS).map(([kind, { label }]) => (
            <option key={kind} value={kind}>
              {label}
            </option>
          ))}
        </SelectInput>
      </FormField>
      {createsLink(location_type) ? (
        <p className="self-center text-muted text-small">{LINK_NOTES[location_type]}</p>
      ) : (
        <div>
          <FormField label="Details" hint="Link, address, or instructions shown to booker.">
            <TextInput
              placeholder="https://meet.example.com/your-room"
              value={location}
              onChange={(event) => set({ location: event.target.value })}
            />
          </FormField>
          {location_type === "in-person" && !location.trim() && (
            <BusinessAddressOffer onUse={(address) => set({ location: address })} />
          )}
        </div>
      )}
    </>
  );
}

/** Hidden if the account has no statuses, or if they can't be loaded. */
function StatusField({ values, set }: FieldsProps) {
  const load = useLoad(() => apiClient.contactStatuses.list(), []);
  const statuses = load.state === "loaded" ? load.value.statuses : [];
  if (statuses.length === 0) return null;
  const defaultStatus = statuses.find(({ is_default }) => is_default);
  return (
    <FormField
      label="Status for new bookers"
      hint="Someone new who books gets this status. Contacts you already have keep theirs."
    >
      <SelectInput
        value={values.status_id ?? ""}
        onChange={(event) => set({ status_id: event.target.value || null })}
      >
        <option value="">
          {defaultStatus ? `The default (${defaultStatus.name})` : "No status"}
        </option>
        {statuses.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </SelectInput>
    </FormField>
  );
}
