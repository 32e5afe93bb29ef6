import { Plus } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { ContactStatusesReply } from "../../../domain/api/deals.ts";
import { countryName } from "../../../domain/countries.ts";
import { apiClient } from "../../api/client.ts";
import { lastOfSession } from "../../api/this-session.ts";
import { homeCountry } from "../../ui/country.ts";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { changedNote } from "../form/changed-meanwhile.ts";
import { findCompanies } from "../picks.ts";
import { RecordPicker } from "../record-picker.tsx";
import { TagAdder } from "../tag-adder.tsx";
import { PhoneNumberField } from "./phone-field.tsx";
import { SmsSenderSelect } from "./sender-select.tsx";
import type { ContactForm } from "./use-contact-form.ts";
import { type ContactValues, firstAddress, WITHOUT_STATUS } from "./values.ts";

const SOURCES = ["Referral", "Direct outreach", "Website", "Event", "Social media", "Other"];

type TextName = {
  [K in keyof ContactValues]: ContactValues[K] extends string ? K : never;
}[keyof ContactValues];

export function ContactFormFields({ contactForm }: { contactForm: ContactForm }) {
  const { form, isNew, theirs, errors } = contactForm;
  const { values, set } = form;

  const errorOf = (name: keyof typeof theirs): ReactNode =>
    errors[name] ?? (name in theirs && changedNote(name === "company_id" ? null : theirs[name]));
  const text = (name: TextName) => ({
    value: values[name],
    onChange: ({ target }: { target: { value: string } }) => set({ [name]: target.value }),
  });
  const phone = (name: "phone" | "phone_secondary") => ({
    value: values[name],
    onChange: (typed: string) => set({ [name]: typed }),
    isPrimary: values.primary_phone === name,
    onStar: () => set({ primary_phone: name }),
  });

  return (
    <FieldGrid>
      <FormField
        label="First name"
        required={!values.last_name.trim()}
        error={errorOf("first_name")}
      >
        <TextInput {...text("first_name")} placeholder="First name" />
      </FormField>
      <FormField label="Last name" error={errorOf("last_name")}>
        <TextInput {...text("last_name")} placeholder="Last name" />
      </FormField>
      <FormField label="Email" span error={errorOf("email")}>
        <TextInput {...text("email")} type="email" placeholder="name@example.com" />
      </FormField>
      <FormField label="Phone" error={errorOf("phone")}>
        <PhoneNumberField {...phone("phone")} placeholder="(555) 555-0100" />
      </FormField>
      <FormField
        label="Phone (secondary)"
        error={errorOf("phone_secondary")}
        hint={
          values.phone.trim() && values.phone_secondary.trim() && "Star the number to use for SMS."
        }
      >
        <PhoneNumberField {...phone("phone_secondary")} placeholder="(555) 555-0199" />
      </FormField>
      <SmsSenderSelect
        value={values.preferred_twilio_number_id}
        onChange={(id) => set({ preferred_twilio_number_id: id })}
      />
      <FormField label="Company" error={errorOf("company_id")}>
        <RecordPicker
          value={values.company}
          onChange={(company) => set({ company })}
          find={findCompanies}
          onAdd={(name) => set({ company: { id: "", name } })}
          square
          placeholder="Search companies…"
        />
      </FormField>
      <FormField label="Position" error={errorOf("position")}>
        <TextInput {...text("position")} placeholder="e.g. Account Executive" />
      </FormField>
      <FormField label="City" error={errorOf("city")} span={!isNew}>
        <TextInput {...text("city")} placeholder="Burlington, ON" />
      </FormField>
      {isNew && <AddressFields text={text} isTyped={firstAddress(values) !== null} />}
      <FormField label="Source" error={errorOf("source")} span={!isNew}>
        <SelectInput {...text("source")}>
          <option value="">—</option>
          {[...new Set([...SOURCES, values.source])].filter(Boolean).map((source) => (
            <option key={source}>{source}</option>
          ))}
        </SelectInput>
      </FormField>
      {isNew && <StatusField text={text} />}
      <FormField label="Tags" span>
        <TagAdder
          value={values.tags}
          onChange={(tags) => set({ tags })}
          typed={values.typedTag}
          onType={(typedTag) => set({ typedTag })}
        />
      </FormField>
      <FormField label="Notes" span error={errorOf("notes")}>
        <TextArea {...text("notes")} rows={3} placeholder="Any notes…" className="resize-none!" />
      </FormField>
    </FieldGrid>
  );
}

type TextProps = (name: TextName) => {
  value: string;
  onChange: (event: { target: { value: string } }) => void;
};

function AddressFields({ text, isTyped }: { text: TextProps; isTyped: boolean }) {
  const [open, setOpen] = useState(isTyped);
  if (!open) {
    return (
      <FormField label="Address">
        <button
          type="button"
          onClick={() => setOpen(true)}
          className="flex h-8.5 items-center gap-2 rounded-md text-left font-medium text-second text-small hover:text-ink"
        >
          <Plus size={13} />
          Add street, province, postal code…
        </button>
      </FormField>
    );
  }
  const placeholders = {
    street: "Street",
    province: "Province / State",
    postal_code: "Postal code",
    country: `Country (default ${countryName(homeCountry())})`,
  };
  return Object.entries(placeholders).map(([name, placeholder]) => (
    <FormField key={name} label={placeholder.replace(/ \(.*/, "")}>
      <TextInput {...text(name as TextName)} placeholder={placeholder} />
    </FormField>
  ));
}

const lastStatuses = lastOfSession<ContactStatusesReply>();

function StatusField({ text }: { text: TextProps }) {
  const load = useLoad(() => apiClient.contactStatuses.list(), [], { last: lastStatuses });
  const statuses = load.state === "loaded" ? load.value.statuses : [];
  if (statuses.length === 0) return null;
  const usual = statuses.find(({ is_default }) => is_default);
  return (
    <FormField label="Status">
      <SelectInput {...text("status")}>
        <option value="">{usual ? `Default — ${usual.name}` : "No status (default)"}</option>
        {statuses.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
        <option value={WITHOUT_STATUS}>No status</option>
      </SelectInput>
    </FormField>
  );
}
