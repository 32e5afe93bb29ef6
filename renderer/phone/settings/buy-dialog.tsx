import { Phone } from "lucide-react";
import { useState } from "react";
import type { BoughtNumber, NumberOffer, NumberOffers } from "../../../domain/api/phone.ts";
import { apiClient } from "../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { SegmentedControl } from "../../ui/choice.tsx";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { StatusPill } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { OtherCountriesNote } from "./other-countries.tsx";
import { TWILIO_PAGES } from "./twilio-pages.ts";

interface BuyNumberDialogProps {
  onClose: () => void;
  onPurchased: () => void;
}

type NumberType = "local" | "tollfree";

interface Filters {
  country: "US" | "CA";
  type: NumberType;
  area_code: string;
  contains: string;
}

const PAGE_SIZE = 30;

export function BuyNumberDialog({ onClose, onPurchased }: BuyNumberDialogProps) {
  const [filters, setFilters] = useState<Filters>({
    country: "US",
    type: "local",
    area_code: "",
    contains: "",
  });
  /** The filters of the last search. Null once the country or the type has changed, which hides the old results. */
  const [searched, setSearched] = useState<Filters | null>(null);
  const results = useLoad(async () => searched && searchFor(searched), [searched], { keep: true });
  const offers = results.state === "loaded" ? results.value : null;
  const isLoading = results.state === "loaded" ? results.refreshing : results.state === "loading";
  const isSearching = searched !== null && isLoading;
  const [buying, setBuying] = useState<string | null>(null);
  const [purchaseError, setPurchaseError] = useState<string | null>(null);
  const [bought, setBought] = useState<BoughtNumber | null>(null);
  const isTollFree = filters.type === "tollfree";
  const price = priceText(offers?.monthly_price);

  function change(next: Partial<Filters>) {
    setFilters((all) => ({ ...all, ...next }));
    setSearched(null);
    setPurchaseError(null);
  }
  async function buy({ phone_number }: NumberOffer) {
    const charge = price
      ? `Twilio charges your Twilio account ${price} for it (Twilio's price).`
      : "Twilio charges your Twilio account for it each month (price shown by Twilio at purchase).";
    const sure = await confirm({
      title: `Buy ${formatPhone(phone_number)} on your Twilio account?`,
      body: `${charge} Halvery charges nothing.`,
      confirmLabel: "Buy",
      danger: false,
    });
    if (!sure) return;
    setBuying(phone_number);
    setPurchaseError(null);
    try {
      setBought(await apiClient.numbers.purchase(phone_number, filters.country));
      onPurchased();
    } catch (failure) {
      setPurchaseError(cleanErrorMessage(failure, "Purchase failed"));
    } finally {
      setBuying(null);
    }
  }

  const noneFound = `No numbers matched. Try a different ${isTollFree ? "prefix" : "area code"} or remove "contains".`;
  const error =
    purchaseError ??
    (results.state !== "loading" && results.error) ??
    (offers?.numbers.length === 0 && noneFound);
  if (bought) return <PurchaseDone number={bought} onClose={onClose} />;
  return (
    <Modal open onClose={onClose} icon={Phone} title="Buy a number" dismissOnClickOutside>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          setPurchaseError(null);
          setSearched({ ...filters });
        }}
        className="flex flex-col gap-4"
      >
        <p className="text-second">
          Numbers are bought on your own Twilio account and billed by Twilio at{" "}
          <ExternalLink href={TWILIO_PAGES.pricing}>their rates</ExternalLink>. Halvery charges
          nothing for them.
        </p>
        <div>
          <SegmentedControl<NumberType>
            aria-label="Number type"
            value={filters.type}
            onChange={(type) => change({ type, area_code: "" })}
            options={[
              { value: "local", label: "Local" },
              { value: "tollfree", label: "Toll-free" },
            ]}
          />
          <p className="mt-2 text-muted text-small">{aboutType(filters)}</p>
          <OtherCountriesNote />
        </div>
        <FieldGrid className="md:grid-cols-3">
          <FormField label="Country">
            <SelectInput
              value={filters.country}
              onChange={(event) => change({ country: event.target.value as Filters["country"] })}
            >
              <option value="US">United States</option>
              <option value="CA">Canada</option>
            </SelectInput>
          </FormField>
          <Digits
            label={isTollFree ? "Prefix" : "Area code"}
            placeholder={isTollFree ? "e.g. 888" : "e.g. 403"}
            maxLength={3}
            value={filters.area_code}
            onChange={(area_code) => setFilters((all) => ({ ...all, area_code }))}
          />
          <Digits
            label="Contains"
            placeholder="e.g. 5566"
            maxLength={4}
            value={filters.contains}
            onChange={(contains) => setFilters((all) => ({ ...all, contains }))}
          />
        </FieldGrid>
        <PrimaryButton loading={isSearching} loadingLabel="Searching…" className="self-start">
          Search available numbers
        </PrimaryButton>
      </form>
      {error && !isSearching && (
        <p role="alert" className="mt-3 text-danger">
          {error}
        </p>
      )}
      {offers && offers.numbers.length > 0 && (
        <>
          <p className="mt-4 mb-2 text-muted text-small">
            {price
              ? `Twilio's price for a ${isTollFree ? "toll-free" : "local"} number: ${price}, billed to your Twilio account.`
              : "Price shown by Twilio at purchase."}
          </p>
          <ul className="rounded-lg border border-line">
            {offers.numbers.map((offer) => (
              <OfferRow
                key={offer.phone_number}
                offer={offer}
                fallbackPlace={isTollFree ? "Toll-free, US and Canada" : "—"}
                isBuying={buying === offer.phone_number}
                disabled={buying !== null}
                onBuy={() => buy(offer)}
              />
            ))}
          </ul>
        </>
      )}
    </Modal>
  );
}

const searchFor = ({ area_code, contains, ...filters }: Filters) =>
  apiClient.numbers.search({
    ...filters,
    area_code: area_code || undefined,
    contains: contains || undefined,
    page_size: PAGE_SIZE,
  });

function aboutType({ type, country }: Filters): string {
  if (type === "tollfree") {
    return "An 8xx number that works across the US and Canada. Before it can text, Twilio needs its toll-free verification: one form, no fee, no EIN. Calls work right away. The easier choice if you text US phones.";
  }
  return country === "US"
    ? "A number with a city area code. Before it can text US phones it needs A2P 10DLC registration in Twilio (business details and fees, 1–3 business days). Pick toll-free to skip that."
    : "A number with a city area code. A Canadian local number needs no registration to text Canadian phones; texting US phones from it needs A2P 10DLC registration in Twilio.";
}

/** Returns null for a price in an unexpected format. */
export function priceText(price: NumberOffers["monthly_price"]): string | null {
  const { amount = "", currency = "" } = price ?? {};
  if (!/^\d+(\.\d{1,4})?$/.test(amount) || !/^[A-Z]{3}$/.test(currency)) return null;
  const sign = ["USD", "CAD"].includes(currency) ? "$" : "";
  return `${sign}${amount} ${currency} a month`;
}

interface DigitsProps {
  label: string;
  placeholder: string;
  maxLength: number;
  value: string;
  onChange: (digits: string) => void;
}

const Digits = ({ label, placeholder, maxLength, value, onChange }: DigitsProps) => (
  <FormField label={label}>
    <TextInput
      inputMode="numeric"
      placeholder={placeholder}
      value={value}
      onChange={(event) => onChange(event.target.value.replace(/\D/g, "").slice(0, maxLength))}
    />
  </FormField>
);

interface OfferRowProps {
  offer: NumberOffer;
  /** Shown if the place of the number is unknown. */
  fallbackPlace: string;
  isBuying: boolean;
  disabled: boolean;
  onBuy: () => void;
}

const OfferRow = ({ offer, fallbackPlace, isBuying, disabled, onBuy }: OfferRowProps) => (
  <li className="flex min-h-12 items-center gap-3 border-line border-t px-4 py-1.5 first:border-t-0">
    <div className="min-w-0 flex-1">
      <div className="font-medium">{formatPhone(offer.phone_number)}</div>
      <div className="text-muted text-small">{offer.locality || offer.region || fallbackPlace}</div>
    </div>
    {offer.capabilities.SMS && <StatusPill>SMS</StatusPill>}
    {offer.capabilities.voice && <StatusPill>Voice</StatusPill>}
    <SecondaryButton size="sm" disabled={disabled} onClick={onBuy}>
      {isBuying ? "Buying…" : "Buy"}
    </SecondaryButton>
  </li>
);

const PurchaseDone = ({ number, onClose }: { number: BoughtNumber; onClose: () => void }) => (
  <Modal
    open
    onClose={onClose}
    title="Buy a number"
    footer={
      <PrimaryButton type="button" onClick={onClose}>
        Done
      </PrimaryButton>
    }
  >
    <h3 className="text-lead">{formatPhone(number.number.phone_number)} is yours.</h3>
    <p className="mt-1">
      It's on your Twilio account and already set up to ring and text in Halvery.
    </p>
    {number.needs_tollfree_verification && (
      <p className="mt-3 text-second">
        <strong>Before texting:</strong> a toll-free number needs Twilio's toll-free verification
        first, one form in your Twilio account with no fee. In the Twilio Console open{" "}
        <strong>Phone Numbers → Manage → Active numbers</strong>, click this number, and follow{" "}
        <strong>Verify this toll-free number</strong>. Calls work right away.{" "}
        <ExternalLink href={TWILIO_PAGES.tollFree}>Step by step</ExternalLink>
      </p>
    )}
    {number.needs_a2p_registration && (
      <p className="mt-3 text-second">
        <strong>Before texting US phones:</strong> US carriers require A2P 10DLC registration for
        business texting. Register it in your Twilio account; see{" "}
        <ExternalLink href={TWILIO_PAGES.a2p}>the walkthrough</ExternalLink>. Calls work right away,
        and Canadian numbers don't need this.
      </p>
    )}
  </Modal>
);
