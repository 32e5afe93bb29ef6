import { changedNote } from "../../records/form/changed-meanwhile.ts";
import { DateField } from "../../ui/date-time-field.tsx";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { exchangeRateFault } from "../amounts.ts";
import { CurrencyField } from "../currency-field.tsx";
import { TermsOptions } from "../terms.tsx";
import { CustomerField } from "./customer-field.tsx";
import { dateFault, depositFault } from "./payload.ts";
import type { EditorState } from "./use-editor.ts";
import { dueDateOf, type EditorValues, paymentDaysOf } from "./values.ts";

export function HeadFields({ editor }: { editor: EditorState }) {
  const { kind, values, edit, pricing } = editor;
  const { currency, issueDate } = values;
  const isForeign = currency !== pricing.base;
  return (
    <section className="flex flex-wrap gap-4 px-(--content-inset) pb-5">
      <CustomerField editor={editor} />
      <div className="flex flex-col gap-1 max-md:w-full">
        <div className="flex flex-wrap gap-4">
          <FormField label="Currency" className="w-33">
            <CurrencyField
              value={currency}
              onChange={editor.chooseCurrency}
              base={pricing.base}
              rated={Object.keys(pricing.rates)}
            />
          </FormField>
          {isForeign && <ExchangeRate editor={editor} />}
          <FormField label="Issue date" className="w-36">
            <DateField required value={issueDate} onChange={(day) => edit({ issueDate: day })} />
          </FormField>
          {kind === "invoice" ? <InvoiceFields editor={editor} /> : <QuoteFields editor={editor} />}
        </div>
        <Notes editor={editor} isForeign={isForeign} />
      </div>
    </section>
  );
}

/** Shows the rate from the account's table until the user types another one. */
function ExchangeRate({ editor: { values, edit, pricing } }: { editor: EditorState }) {
  const { currency, exchangeRate } = values;
  const rate = exchangeRate ?? pricing.rates[currency] ?? "";
  return (
    <div className="flex flex-col gap-1">
      <label htmlFor="exchange-rate" className="font-medium text-second text-small">
        Exchange rate
      </label>
      <span className="flex h-8.5 items-center gap-2">
        1 {pricing.base} =
        <TextInput
          id="exchange-rate"
          inputMode="decimal"
          placeholder={pricing.rates[currency] || "0.50"}
          aria-invalid={exchangeRateFault(rate) !== null}
          value={rate}
          onChange={({ target }) => edit({ exchangeRate: target.value })}
          // If the field is left empty, the rate is looked up again.
          onBlur={({ target }) => target.value.trim() || edit({ exchangeRate: null })}
          className="w-21!"
        />
        {currency}
      </span>
    </div>
  );
}

function InvoiceFields({ editor: { values, edit } }: { editor: EditorState }) {
  const due = dueDateOf(values);
  const days = paymentDaysOf(values);
  return (
    <>
      <FormField label="Terms" className="w-33">
        <SelectInput
          value={days ?? ""}
          onChange={({ target }) => edit({ terms: Number(target.value), dueDate: null })}
        >
          {days === null && <option value="">By date</option>}
          <TermsOptions current={days} />
        </SelectInput>
      </FormField>
      <FormField label="Due date" className="w-36">
        <DateField
          required
          aria-invalid={due < values.issueDate}
          value={due}
          onChange={(day) => edit({ dueDate: day })}
        />
      </FormField>
    </>
  );
}

function QuoteFields({ editor: { values, edit } }: { editor: EditorState }) {
  const { validUntil, issueDate, deposit, currency } = values;
  return (
    <>
      <FormField label="Valid until" className="w-36">
        <DateField
          required
          aria-invalid={validUntil < issueDate}
          value={validUntil}
          onChange={(day) => edit({ validUntil: day })}
        />
      </FormField>
      <div className="flex items-end gap-2">
        <FormField label="Deposit to accept" className="w-38">
          <SelectInput
            value={deposit.kind}
            onChange={({ target }) =>
              edit({
                deposit: { kind: target.value as EditorValues["deposit"]["kind"], text: "" },
              })
            }
          >
            <option value="none">No deposit</option>
            <option value="percent">Percent of total</option>
            <option value="amount">Fixed amount</option>
          </SelectInput>
        </FormField>
        {deposit.kind !== "none" && (
          <span className="flex h-8.5 items-center gap-2">
            <TextInput
              aria-label="Deposit"
              inputMode="decimal"
              placeholder={deposit.kind === "percent" ? "25" : "500.00"}
              aria-invalid={depositFault(values) !== null}
              value={deposit.text}
              onChange={({ target }) => edit({ deposit: { ...deposit, text: target.value } })}
              className="w-24!"
            />
            {deposit.kind === "percent" ? "%" : currency}
          </span>
        )}
      </div>
    </>
  );
}

/** Shows the errors and hints of the whole row, because its fields are too narrow for them. */
function Notes({ editor, isForeign }: { editor: EditorState; isForeign: boolean }) {
  const { kind, values, theirs, hasOwnRate } = editor;
  const { currency, exchangeRate, deposit } = values;
  const rateFault = exchangeRateFault(exchangeRate ?? "");
  const changed = (["currency", "exchangeRate", "issueDate", "dueDate", "validUntil"] as const)
    .map((part) => theirs[part])
    .find((value) => value !== undefined);
  const faults = [
    dateFault(values, kind),
    rateFault && `Exchange rate: ${rateFault}.`,
    kind === "quote" && depositFault(values),
    changed !== undefined && changedNote(changed),
  ].filter(Boolean);
  const hints = isForeign
    ? [
        `The rate is used only for saved items you haven't given a ${currency} price. Frozen when you issue.`,
      ]
    : [
        "The currency this invoice is billed and paid in. Pick from the list or type any 3-letter code.",
      ];
  if (kind === "quote") {
    hints.push(
      deposit.kind === "none"
        ? "With a deposit, accepting the quote online means paying it by card through your Stripe account."
        : "Collected by card when the customer accepts. Needs Stripe connected under Settings → Invoicing before the quote can be issued.",
    );
  }
  return faults.length > 0 ? (
    <p role="alert" className="text-danger text-small">
      {faults.join(" ")}
    </p>
  ) : (
    <div className="w-0 min-w-full text-muted text-small">
      {isForeign && hasOwnRate && (
        <p className="text-warning">Your own rate: check that it is one for {currency}.</p>
      )}
      {hints.map((hint) => (
        <p key={hint}>{hint}</p>
      ))}
    </div>
  );
}
