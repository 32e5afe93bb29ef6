import { Search, X } from "lucide-react";
import { type ComponentProps, useState } from "react";
import { apiClient } from "../../api/client.ts";
import { changedNote } from "../../records/form/changed-meanwhile.ts";
import { findContacts } from "../../records/picks.ts";
import { Combobox, type ComboboxOption } from "../../ui/combobox.tsx";
import { FormField } from "../../ui/form.tsx";
import { namedFirst } from "../../ui/search.ts";
import { useSearch } from "../../ui/use-search.ts";
import { MissingAddress } from "./missing-address.tsx";
import type { EditorState } from "./use-editor.ts";
import type { BilledRecord } from "./values.ts";

interface CustomerOption extends ComboboxOption {
  record: BilledRecord;
}

export function CustomerField({ editor }: { editor: EditorState }) {
  const { values, chooseCustomer, profile, theirs, hasTriedSaving } = editor;
  const { customer } = values;
  const [typed, setTyped] = useState("");
  const query = customer ? "" : typed.trim();
  const { results, isWaiting, error, retry } = useSearch(query, findCustomers);

  function choose(record: BilledRecord | null) {
    void chooseCustomer(record);
    setTyped("");
  }
  return (
    <div className="min-w-60 flex-1 max-xl:basis-full">
      <FormField
        label="Customer"
        hint="A contact or a company you already have."
        error={
          theirs.customer !== undefined
            ? changedNote(theirs.customer?.name)
            : hasTriedSaving && !customer && "Choose a contact or a company."
        }
      >
        <CustomerInput
          text={customer?.name ?? typed}
          onText={(text) => {
            if (customer) void chooseCustomer(null);
            setTyped(text);
          }}
          find={() => results}
          // After a failed search, Enter searches again, and waits for the answer.
          isWaiting={isWaiting || error !== ""}
          onKeyDown={({ key }) => key === "Enter" && error && retry()}
          none={
            isWaiting
              ? "Searching…"
              : error
                ? `${error} Press Enter to search again.`
                : query
                  ? "No matches."
                  : "No contacts or companies yet — add one first."
          }
          onPick={({ record }) => choose(record)}
          onClear={customer ? () => choose(null) : undefined}
        />
      </FormField>
      {profile && (
        <p className="text-muted text-small">
          {[
            `Billing profile: ${profile.currency}`,
            `${profile.payment_terms_days}-day terms`,
            profile.billing_email,
          ]
            .filter(Boolean)
            .join(" · ")}
        </p>
      )}
      {customer?.kind === "company" && profile !== undefined && !profile?.billing_address && (
        <MissingAddress companyId={customer.id} kind={editor.kind} />
      )}
    </div>
  );
}

interface CustomerInputProps extends Pick<ComponentProps<"input">, "onKeyDown"> {
  text: string;
  onText: (text: string) => void;
  find: () => readonly CustomerOption[];
  isWaiting: boolean;
  none: string;
  onPick: (option: CustomerOption) => void;
  onClear?: () => void;
}

/** `FormField` passes the field's label and notes as props. */
const CustomerInput = ({ text, onClear, ...combobox }: CustomerInputProps) => (
  <span className="relative block">
    <Search
      size={14}
      className="pointer-events-none absolute inset-y-0 left-2.75 my-auto text-second"
    />
    <Combobox
      {...combobox}
      autoFocus={!text}
      value={text}
      placeholder="Start typing a name…"
      className="pr-8 pl-8"
    />
    {onClear && (
      <button
        type="button"
        aria-label="Clear"
        onClick={({ currentTarget }) => {
          onClear();
          currentTarget.parentElement?.querySelector("input")?.focus();
        }}
        className="absolute inset-y-0 right-1.5 my-auto flex size-6 items-center justify-center rounded-sm text-second hover:bg-fill hover:text-ink"
      >
        <X size={14} />
      </button>
    )}
  </span>
);

/** Lets the service search, so that the window doesn't have to load 50,000 contacts. */
async function findCustomers(text: string): Promise<CustomerOption[]> {
  const [contacts, companies] = await Promise.all([
    findContacts(text),
    apiClient.companies.pick(text),
  ]);
  const found: CustomerOption[] = [
    ...contacts.map(({ id, name, detail }) => ({
      id: `c:${id}`,
      label: name,
      detail,
      record: { kind: "contact" as const, id, name },
    })),
    ...companies.map(({ id, name }) => ({
      id: `o:${id}`,
      label: name,
      detail: "Company",
      record: { kind: "company" as const, id, name },
    })),
  ];
  return namedFirst(found, ({ label }) => label, text);
}
