import {
  DEFAULT_INVOICE_EMAIL_MESSAGE,
  DEFAULT_INVOICE_EMAIL_SUBJECT,
  INVOICE_EMAIL_PLACEHOLDERS,
} from "../../../domain/invoice-email.ts";
import { FormField, FormNotice } from "../../ui/form.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import type { TabProps } from "./page.tsx";
import { PaymentReminders } from "./reminders.tsx";

export const EmailTab = ({ form: { values, set } }: TabProps) => (
  <>
    <SettingsSection
      title="The email your invoice arrives in"
      sub="Prefilled on every send, and editable there before it goes. Leave a box empty to use the standard wording shown in it."
    >
      <div className="flex flex-col gap-3">
        <FormField label="Subject">
          <TextInput
            maxLength={200}
            value={values.email_subject}
            placeholder={DEFAULT_INVOICE_EMAIL_SUBJECT}
            onChange={({ target }) => set({ email_subject: target.value })}
          />
        </FormField>
        <FormField label="Message">
          <TextArea
            rows={7}
            value={values.email_message}
            placeholder={DEFAULT_INVOICE_EMAIL_MESSAGE}
            onChange={({ target }) => set({ email_message: target.value })}
          />
        </FormField>
        <FormNotice tone="neutral">
          <p>
            These fill in per invoice: {INVOICE_EMAIL_PLACEHOLDERS.join(", ")}. Write {"{due: by }"}{" "}
            and the word “ by ” only appears when the invoice has a due date.
          </p>
          <p className="mt-1 text-second">
            The invoice itself — lines, totals, how to pay — sits under the message. Your message is
            the covering note, not the document.
          </p>
        </FormNotice>
      </div>
    </SettingsSection>
    <PaymentReminders />
  </>
);
