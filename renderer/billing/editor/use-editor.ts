/** Holds a document while the user edits it. */
import { useMemo, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import { toast } from "sonner";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import type { Quote } from "../../../domain/api/billing/quotes.ts";
import type { BillingProfile } from "../../../domain/api/billing/saved.ts";
import { toMinorPreview } from "../../../domain/money.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { useForm } from "../../records/form/use-form.ts";
import { useTheirs } from "../../records/form/use-theirs.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";
import { arePricesMeant, issuePriced } from "../issue.ts";
import type { DocumentKind } from "../kinds.ts";
import { linesOfOthers } from "./own-time.ts";
import { invoicePayload, problemIn, quotePayload } from "./payload.ts";
import { type Pricing, shownPrice, totalsOf } from "./pricing.ts";
import { changedDefaults, findProfile, type Setup } from "./setup.ts";
import { nextLine } from "./tax-changes.ts";
import { type BilledRecord, type EditorValues, valuesOf } from "./values.ts";

export type EditorState = ReturnType<typeof useEditor>;

/** `name` is the name under which unsaved text is kept. */
export function useEditor(kind: DocumentKind, name: string, setup: Setup) {
  const { draft, start, items, base, presets } = setup;
  const form = useForm<EditorValues, string | null>({
    name,
    start,
    origin: draft?.updated_at ?? null,
  });
  const { values, set: edit } = form;
  const { customer, currency, exchangeRate } = values;
  const navigate = useNavigate();
  const { state } = useLocation();
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  /** True after the first try to save. From then on, problems are shown until they are fixed. */
  const [hasTriedSaving, setTried] = useState(false);
  const { theirs, joinTheirs, takeTheirs } = useTheirs(form);
  const profile = useProfile(customer, (former, next) => {
    // `values` are those at the time of the choice.
    if (!draft) edit((now) => changedDefaults([values, now], former, next, setup.defaults));
  });
  const isExempt = profile?.tax_exempt ?? false;

  const latestRate = useLatestRate(setup, currency);
  const pricing = useMemo((): Pricing => {
    const rate = exchangeRate?.trim() ? exchangeRate : latestRate;
    const rates = rate ? { ...setup.rates, [currency]: rate } : setup.rates;
    return { items, currency, base, rates };
  }, [items, currency, base, setup.rates, exchangeRate, latestRate]);
  const prices = values.lines.map((line) => shownPrice(line, pricing));
  const totals = totalsOf(values, prices, isExempt);
  const hasOwnRate = Boolean(exchangeRate) && exchangeRate !== form.start.exchangeRate;

  async function chooseCustomer(customer: BilledRecord | null) {
    edit({ customer });
    // If this check fails, the service still refuses to bill time to the wrong customer.
    const others = customer
      ? await linesOfOthers(values.lines, customer, draft?.id).catch(() => [])
      : [];
    if (others.length === 0) return;
    const keys = others.map(({ key }) => key);
    edit((now) => {
      const left = now.lines.filter(({ key }) => !keys.includes(key));
      return { lines: left.length > 0 ? left : [nextLine(now)] };
    });
    toast(
      `${countOf(others.length, "line")} of worked time came off: it wasn't for ${customer?.name}.`,
    );
  }

  function sendDocument(): Promise<Invoice | Quote> {
    const updated_at = form.origin ?? draft?.updated_at ?? "";
    if (kind === "invoice") {
      const payload = invoicePayload(values, pricing);
      return draft
        ? apiClient.invoices.update(draft.id, { ...payload, updated_at })
        : apiClient.invoices.create(payload);
    }
    const payload = quotePayload(values, pricing);
    return draft
      ? apiClient.quotes.update(draft.id, { ...payload, updated_at })
      : apiClient.quotes.create(payload);
  }

  const mayIssue = () =>
    arePricesMeant({
      kind,
      totalMinor: totals.totalMinor,
      // Who has chosen a saved item, and then typed 0, gives it away on purpose.
      unpriced: values.lines.flatMap(({ name, item }, at) => {
        const price = prices[at] ?? "";
        const isGift = item && price.trim();
        return !isGift && toMinorPreview(price, currency) === 0 ? [name] : [];
      }),
      items,
      cancelLabel: "Keep editing",
    });

  /** Returns false if the user has to fix something first. */
  async function save(andIssue: boolean): Promise<boolean> {
    setFailure(null);
    setTried(true);
    if (problemIn(values, kind, pricing)) return false;
    if (andIssue && !(await mayIssue())) return true;
    setSaving(true);
    let stored: Invoice | Quote;
    try {
      stored = await sendDocument();
    } catch (failure) {
      const present = changedMeanwhile<Invoice | Quote>(failure);
      if (present) joinTheirs(valuesOf(present, presets), present.updated_at);
      setFailure(cleanErrorMessage(failure, "Could not save"));
      setSaving(false);
      return false;
    }
    if (andIssue) await issue(kind, stored);
    form.finish();
    // Replaces the editor in the history, so that the way back skips it.
    navigate(`/${kind}s/${stored.id}`, { replace: true, state });
    return true;
  }

  return {
    kind,
    setup,
    values,
    edit,
    chooseCustomer,
    hasOwnRate,
    /** The rate of the draft is wrong for another currency. But a rate that the user has typed stays. */
    chooseCurrency: (code: string) =>
      edit({ currency: code, exchangeRate: hasOwnRate ? exchangeRate : null }),
    profile,
    isExempt,
    pricing,
    prices,
    totals,
    presets,
    hasTriedSaving,
    problem: (hasTriedSaving && problemIn(values, kind, pricing)) || failure,
    theirs,
    takeTheirs,
    isSaving,
    save,
  };
}

async function issue(kind: DocumentKind, stored: Invoice | Quote): Promise<void> {
  try {
    await issuePriced(stored);
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, `Saved, but could not issue the ${kind}`));
  }
}

/**
 * Returns the latest rate of a currency that the account's table lacks. If it can't be looked up, the user types it.
 */
function useLatestRate({ base, rates }: Setup, currency: string): string | null {
  const isMissing = currency !== base && !rates[currency];
  const load = useLoad(
    async () => (isMissing ? apiClient.invoiceSettings.latestRate(currency) : null),
    [currency, isMissing],
  );
  return load.state === "loaded" ? load.value : null;
}

/**
 * Returns the billing profile of the customer: undefined until it is loaded, null if there is none. Calls `onChosen` when
 * the user has chosen another customer, who may have another currency and other terms.
 */
function useProfile(
  customer: BilledRecord | null,
  onChosen: (former: BillingProfile | null, next: BillingProfile | null) => void,
) {
  const first = useRef(customer?.id);
  const former = useRef<BillingProfile | null>(null);
  const profile = useLoad(
    async (unneeded) => {
      const found = customer && (await findProfile(customer));
      const isChosen = customer?.id !== first.current;
      if (unneeded.aborted) return null;
      if (isChosen) onChosen(former.current, found);
      former.current = found;
      first.current = undefined;
      return found;
    },
    [customer?.kind, customer?.id],
  );
  return profile.state === "loaded" ? profile.value : undefined;
}
