import { Plus, X } from "lucide-react";
import { type ChangeEvent, type FormEvent, useState } from "react";
import type { SavedItem, SavedItemBody } from "../../../domain/api/billing/saved.ts";
import { normalizeTaxRate } from "../../../domain/invoices.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { IconButton, PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { amountFault } from "../amounts.ts";
import { CurrencyField } from "../currency-field.tsx";

interface ItemValues {
  name: string;
  description: string;
  currency: string;
  price: string;
  taxRate: string;
  others: { currency: string; price: string }[];
}

const valuesOf = (item: SavedItem | null, base: string): ItemValues => ({
  name: item?.name ?? "",
  description: item?.description ?? "",
  currency: item?.base_currency ?? base,
  price: item?.unit_price ?? "",
  taxRate: item?.default_tax_rate ?? "",
  others: (item?.prices ?? [])
    .filter(({ currency }) => currency !== item?.base_currency)
    .map(({ currency, unit_price }) => ({ currency, price: unit_price })),
});

/** Leaves out rows without a currency or without a price. */
function itemBody(values: ItemValues): SavedItemBody {
  const own = { currency: values.currency, price: values.price };
  return {
    name: values.name.trim(),
    description: values.description.trim() || null,
    base_currency: values.currency,
    unit_price: values.price.trim() || "0",
    default_tax_rate: values.taxRate.trim() || null,
    prices: Object.fromEntries(
      [own, ...values.others]
        .filter(({ currency, price }) => currency && price.trim())
        .map(({ currency, price }) => [currency, price.trim()]),
    ),
  };
}

interface ItemDialogProps {
  item: SavedItem | null;
  /** The account's own currency. */
  base: string;
  onClose: () => void;
  onSaved: () => void;
}

export function ItemDialog({ item, base, onClose, onSaved }: ItemDialogProps) {
  const { get, create, update } = apiClient.invoiceItems;
  const form = useSharedForm({
    name: `saved item ${item?.id ?? "new"}`,
    start: valuesOf(item, base),
    read: item ? async () => valuesOf(await get(item.id), base) : undefined,
  });
  const { values, set, isSaving } = form;
  const { currency, price, taxRate, others } = values;
  const [error, setError] = useState<string | null>(null);
  const text = (name: Exclude<keyof ItemValues, "others">) => ({
    value: values[name],
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => set({ [name]: target.value }),
  });
  const priceFault = amountFault(price, currency);
  const taxFault = taxRate.trim() && !normalizeTaxRate(taxRate) ? "From 0 to 100" : null;

  async function close() {
    if (!isSaving && (await form.mayClose())) onClose();
  }
  async function save(event: FormEvent) {
    event.preventDefault();
    const isNamed = values.name.trim() !== "";
    setError(isNamed ? null : "An item needs a name.");
    // Other errors are shown at their fields.
    const isWrong =
      priceFault ??
      taxFault ??
      others.some((other) => amountFault(other.price, other.currency) !== null);
    if (!isNamed || isWrong || isSaving) return;
    try {
      const saved = await form.save(itemBody, ({ before, ...body }) =>
        item ? update(item.id, { ...body, before }) : create(body),
      );
      if (!saved) return;
      form.finish();
      onSaved();
      onClose();
    } catch (failure) {
      setError(cleanErrorMessage(failure, "Could not save that item"));
    }
  }

  return (
    <Modal
      open
      onClose={close}
      dismissable={!isSaving}
      title={item ? "Edit item" : "New item"}
      footer={
        <>
          <SecondaryButton disabled={isSaving} onClick={close}>
            Cancel
          </SecondaryButton>
          <PrimaryButton form="saved-item" loading={isSaving}>
            Save item
          </PrimaryButton>
        </>
      }
    >
      <form id="saved-item" noValidate onSubmit={save}>
        <FieldGrid>
          <FormField label="Name" span>
            <TextInput {...text("name")} placeholder="Standard therapy session" />
          </FormField>
          <FormField label="Description" span>
            <TextInput {...text("description")} />
          </FormField>
          <FormField label="Base currency">
            <CurrencyField
              value={currency}
              onChange={(code) => set({ currency: code })}
              base={base}
              rated={[]}
            />
          </FormField>
          <FormField label="Base price" error={priceFault}>
            <TextInput {...text("price")} inputMode="decimal" placeholder="0.00" />
          </FormField>
          <FormField
            label="Default tax %"
            hint="Blank takes the invoice's tax. 0 charges none, as for gift vouchers."
            error={taxFault}
          >
            <TextInput {...text("taxRate")} inputMode="decimal" placeholder="—" />
          </FormField>
        </FieldGrid>
        <OtherPrices values={values} set={set} base={base} />
        <TheirChanges form={form} />
        {error && (
          <p role="alert" className="mt-3 text-danger">
            {error}
          </p>
        )}
      </form>
    </Modal>
  );
}

interface OtherPricesProps {
  values: ItemValues;
  set: (change: Partial<ItemValues>) => void;
  base: string;
}

function OtherPrices({ values: { others, currency }, set, base }: OtherPricesProps) {
  const change = (index: number, changes: Partial<ItemValues["others"][number]>) =>
    set({
      others: others.map((existing, at) => (at === index ? { ...existing, ...changes } : existing)),
    });
  return (
    <section className="mt-5">
      <h3 className="font-semibold">Prices in other currencies</h3>
      <p className="mb-3 text-second">
        The price you charge in that market — not a conversion. Leave this empty if you only bill in{" "}
        {currency}. Bill in a currency you haven't priced and Halvery converts from the base, so
        nothing is blocked.
      </p>
      {others.map((other, at) => {
        const fault = amountFault(other.price, other.currency);
        return (
          <div key={at} className="mb-2 flex flex-wrap gap-x-2">
            <span className="w-24">
              <CurrencyField
                aria-label="Currency"
                placeholder="BBD"
                value={other.currency}
                onChange={(code) => change(at, { currency: code })}
                base={base}
                rated={[]}
              />
            </span>
            <TextInput
              aria-label="Price"
              aria-invalid={fault !== null}
              inputMode="decimal"
              placeholder="200.00"
              value={other.price}
              onChange={({ target }) => change(at, { price: target.value })}
              className="w-40!"
            />
            <IconButton
              icon={X}
              size={34}
              label="Remove price"
              onClick={() => set({ others: others.filter((_, index) => index !== at) })}
            />
            {fault && (
              <p role="alert" className="w-full text-danger text-small">
                {fault}
              </p>
            )}
          </div>
        );
      })}
      <SecondaryButton
        icon={Plus}
        size="sm"
        onClick={() => set({ others: [...others, { currency: "", price: "" }] })}
      >
        Add a currency
      </SecondaryButton>
    </section>
  );
}
