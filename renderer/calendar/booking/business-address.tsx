import { oneLineAddress } from "../../../domain/email-design/defaults.ts";
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";

/**
 * Offers the business address for meetings in person, so that customers know where to come. It is never filled in
 * unasked, because a plumber comes to the customer.
 */
export function BusinessAddressOffer({ onUse }: { onUse: (address: string) => void }) {
  const load = useLoad(() => apiClient.invoiceSettings.get(), []);
  const address = load.state === "loaded" && oneLineAddress(load.value.settings.business_address);
  if (!address) return null;
  return (
    <button
      type="button"
      onClick={() => onUse(address)}
      className="mt-1 rounded-sm text-left font-medium text-small underline underline-offset-2"
    >
      Use your business address: {address}
    </button>
  );
}
