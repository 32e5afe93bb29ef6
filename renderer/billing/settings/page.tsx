/** The invoicing settings, in tabs. One save stores the changes of all tabs except the saved items. */
import { Building2 } from "lucide-react";
import { type FormEvent, useState } from "react";
import { Link, useSearchParams } from "react-router";
import { toast } from "sonner";
import type {
  InvoiceSettingsPatch,
  InvoiceSettingsReply,
} from "../../../domain/api/billing/settings.ts";
import { type Change, onlyChanges } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { type SharedForm, useSharedForm } from "../../records/form/use-shared-form.ts";
import { SaveBar } from "../../settings/index.ts";
import { buttonClass } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { setHomeCurrency } from "../../ui/money.ts";
import { Callout, PageHeader } from "../../ui/page.tsx";
import { LinkTabs } from "../../ui/tabs.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { CurrenciesTab } from "./currencies.tsx";
import { EmailTab } from "./email.tsx";
import { ItemsTab } from "./items.tsx";
import { NumberingTab } from "./numbering.tsx";
import { PaidTab } from "./paid.tsx";
import { faultsIn, type InvoicingValues, patchOf, rateFault, valuesOf } from "./values.ts";

const DETAILS = "/settings/business";
const ROUTE = "/settings/invoicing";

const PAID = { id: "paid", label: "Getting paid", Content: PaidTab };
const TABS = [
  PAID,
  { id: "email", label: "Email", Content: EmailTab },
  { id: "currencies", label: "Currencies", Content: CurrenciesTab },
  { id: "numbering", label: "Numbering & defaults", Content: NumberingTab },
];
/** This tab saves its changes by itself. */
const ITEMS = { id: "items", label: "Saved items" };

// All tabs are one page, so that unsaved changes stay when the user switches.
const routeOf = ({ id }: { id: string }) => (id === PAID.id ? ROUTE : `${ROUTE}?tab=${id}`);

export function InvoicingSettings() {
  const load = useLoad(() => apiClient.invoiceSettings.get(), []);
  return (
    <>
      <PageHeader
        title="Invoicing"
        sub="How your customers pay, and what your invoices and receipts say."
        actions={
          <Link to={DETAILS} className={buttonClass()}>
            Business details
          </Link>
        }
      />
      {load.state === "loading" && <p className="mt-6 text-muted">Loading…</p>}
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload} className="mt-6 text-danger">
          Your invoicing setup didn't load: {load.error}
        </FailureLine>
      )}
      {load.state === "loaded" && <Tabs stored={load.value} />}
    </>
  );
}

export interface TabProps {
  form: SharedForm<InvoicingValues>;
  /** True while the account's currency is a guess of the service that nobody has confirmed. */
  isGuess: boolean;
  /** True after older records were restored, until the user confirms the next invoice number. */
  isUnsure: boolean;
}

function Tabs({ stored }: { stored: InvoiceSettingsReply }) {
  const [query] = useSearchParams();
  const tab = query.get("tab");
  const open = tab === ITEMS.id ? null : (TABS.find(({ id }) => id === tab) ?? PAID);
  const [{ settings, numbering }, setStored] = useState(stored);
  const { get, update } = apiClient.invoiceSettings;
  const form = useSharedForm({
    name: "invoicing settings",
    start: valuesOf(stored),
    read: async () => valuesOf(await get()),
  });
  const { values, isDirty, isSaving } = form;
  const isGuess = settings.default_currency_is_guess;
  // The guess counts as confirmed only if the user saves on the tab that shows it.
  const confirmsGuess = isGuess && open?.id === "currencies";
  const confirmsNumber = numbering.is_unsure && open?.id === "numbering";

  function store(change: Change<InvoiceSettingsPatch>) {
    const changes = onlyChanges(change);
    const confirmed = ({ default_currency, next_number }: InvoiceSettingsPatch) => ({
      ...(confirmsGuess && { default_currency }),
      ...(confirmsNumber && { next_number }),
    });
    const before = { ...changes.before, ...confirmed(change.before) };
    return update({ ...changes, ...confirmed(change), before });
  }

  async function save(event: FormEvent) {
    event.preventDefault();
    if (isSaving) return;
    const firstFault =
      Object.values(faultsIn(values))[0] ?? values.currencies.map(rateFault).find(Boolean);
    if (firstFault) {
      toast.error("Not saved yet: something has to be put right.", { description: firstFault });
      return;
    }
    try {
      const reply = await form.save(patchOf, store, valuesOf);
      if (!reply) return;
      setHomeCurrency(reply.settings.default_currency);
      setStored(reply);
      toast("Changes saved.");
    } catch (failure) {
      toast.error("Could not save", { description: cleanErrorMessage(failure) });
    }
  }

  return (
    <>
      <LinkTabs
        label="Invoicing"
        active={routeOf(open ?? ITEMS)}
        tabs={[...TABS, ITEMS].map((tab) => ({ to: routeOf(tab), label: tab.label }))}
        className="mt-3 mb-6"
      />
      {!settings.business_address && (
        <div className="mb-6">
          <Callout
            icon={Building2}
            tone="info"
            title="Who sends your invoices?"
            body="They need a business name and address first. You only do this once."
            action={
              <Link to={DETAILS} className={buttonClass("accent")}>
                Add business details
              </Link>
            }
          />
        </div>
      )}
      {open ? (
        <form noValidate onSubmit={save}>
          <open.Content form={form} isGuess={isGuess} isUnsure={numbering.is_unsure} />
          <div className="mt-6 flex flex-col gap-3">
            <TheirChanges form={form} />
            <SaveBar
              isChanged={isDirty}
              saving={isSaving}
              disabled={!isDirty && !confirmsGuess && !confirmsNumber}
              onDiscard={() => form.set(form.start)}
            />
          </div>
        </form>
      ) : (
        <ItemsTab base={values.default_currency} />
      )}
    </>
  );
}
