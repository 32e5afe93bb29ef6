/** The addresses to which a document is sent. Left empty, it goes to the customer's billing address. */
import { Plus } from "lucide-react";
import type { RefObject } from "react";
import { Link } from "react-router";
import type { BilledDocument, EmailDefaults } from "../../../domain/api/billing/documents.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { CardAction } from "../../ui/card.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { pageOf } from "../panels/customer.ts";

interface ToFieldProps {
  document: BilledDocument;
  /** Undefined while they load. */
  defaults: EmailDefaults | undefined;
  input: RefObject<HTMLInputElement | null>;
  /** True after a try to send it to nobody. */
  isMissing: boolean;
  value: string;
  onChange: (value: string) => void;
  isBillingEmail: boolean;
  onBillingEmailChange: (isOn: boolean) => void;
}

/** Whether the typed text is a single address that isn't on the customer's page yet. */
export function isNewAddress(typed: string, { stored_addresses }: Partial<EmailDefaults>): boolean {
  const address = typed.trim().toLowerCase();
  const isStored = stored_addresses?.some((stored) => stored.toLowerCase() === address) ?? true;
  return !isStored && isEmailAddress(address);
}

export function ToField(props: ToFieldProps) {
  const { document, defaults, input, isMissing, value, onChange } = props;
  const { customer_name: name } = document;
  const { has_address = true, people = [] } = defaults ?? {};
  const page = pageOf(document);
  const others = people.filter(({ email }) => !value.includes(email));
  return (
    <div className="flex flex-col gap-1">
      <FormField
        label="To"
        error={isMissing && `Type ${people.length > 0 ? "or choose " : ""}an address.`}
        hint={`Several addresses are separated by commas.${has_address ? " Leave it blank to use their billing email." : ""}`}
      >
        <TextInput
          ref={input}
          inputMode="email"
          value={value}
          placeholder={
            has_address
              ? name
                ? `${name}'s billing email`
                : "Their billing email"
              : "Email address"
          }
          onChange={({ target }) => onChange(target.value)}
        />
      </FormField>
      {others.length > 0 && (
        <div className="-ml-1.5 flex flex-wrap gap-x-3">
          {others.map(({ email, name }) => (
            <CardAction
              key={email}
              icon={Plus}
              title={`Send it to ${email}`}
              onClick={() => onChange([value.trim(), email].filter(Boolean).join(", "))}
            >
              {name ? `${name} (${email})` : email}
            </CardAction>
          ))}
        </div>
      )}
      {isNewAddress(value, defaults ?? {}) ? (
        <Checkbox
          className="mt-1"
          label="Send reminders, receipts and later invoices to this address"
          checked={props.isBillingEmail}
          onChange={props.onBillingEmailChange}
        />
      ) : (
        !has_address &&
        page && (
          <p className="text-muted text-small">
            {name} has no billing email yet. Store one on{" "}
            <Link to={page} className="font-medium underline">
              their page
            </Link>
            , under Billing → Billing details.
          </p>
        )
      )}
    </div>
  );
}
