import { TextArea } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { ReachNote } from "../../ui/reach-note.tsx";
import { useReach } from "../use-reach.ts";
import type { TabProps } from "./page.tsx";
import { StripeCard } from "./stripe-card.tsx";

export function PaidTab({ form: { values, set } }: TabProps) {
  const reach = useReach();
  return (
    <>
      <SettingsSection
        title="How to pay"
        sub="Its own block on the invoice. Bank details, a payment link, whatever your customers need to actually send you the money."
      >
        <TextArea
          aria-label="How to pay"
          rows={6}
          value={values.payment_instructions}
          placeholder={
            "Bank: First Harbour Bank\nAccount name: Northfield Joinery\nAccount number: 0012345678\nSWIFT: FHBKCATT"
          }
          onChange={({ target }) => set({ payment_instructions: target.value })}
        />
        <p className="mt-1 text-muted text-small">
          Line breaks are kept. Leave it blank and the block is left off the invoice rather than
          printed empty.
        </p>
      </SettingsSection>
      <StripeCard reach={reach} />
      <div className="mt-3 empty:hidden">
        <ReachNote reach={reach} what="Links to your invoices open" others="customers" />
      </div>
    </>
  );
}
