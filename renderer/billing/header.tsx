import type { ReactNode } from "react";
import { useEffect } from "react";
import { Navigate } from "react-router";
import { LinkTabs } from "../ui/tabs.tsx";

const TABS = [
  { key: "quotes", to: "/quotes", label: "Quotes" },
  { key: "invoices", to: "/invoices", label: "Invoices" },
  { key: "reports", to: "/billing/reports", label: "Reports" },
] as const;

type Tab = (typeof TABS)[number]["key"];

interface BillingHeaderProps {
  active: Tab;
  counts?: Partial<Record<Tab, number>>;
  actions?: ReactNode;
}

export function BillingHeader({ active, counts = {}, actions }: BillingHeaderProps) {
  useEffect(() => keepTab(active), [active]);
  return (
    <header className="shrink-0 pt-5">
      <div className="flex min-h-8.5 items-center gap-2 px-(--content-inset)">
        <h1 className="flex-1 text-title">Billing</h1>
        {actions}
      </div>
      <LinkTabs
        label="Billing"
        active={TABS.find(({ key }) => key === active)?.to ?? ""}
        tabs={TABS.map(({ key, ...tab }) => ({ ...tab, count: counts[key] || undefined }))}
        className="px-(--content-inset)"
      />
    </header>
  );
}

const LAST_TAB = "hv:billing-tab";

function keepTab(tab: Tab): void {
  try {
    localStorage.setItem(LAST_TAB, tab);
  } catch {
    // Billing then opens with the invoices.
  }
}

/** Opens the list that was open last. */
export function BillingStart() {
  let last: string | null = null;
  try {
    last = localStorage.getItem(LAST_TAB);
  } catch {
    // Billing then opens with the invoices.
  }
  return <Navigate replace to={last === "quotes" ? "/quotes" : "/invoices"} />;
}
