/** Tells the dialog that sends a document what it proposes, and what the customer would miss. */
import type { EmailDefaults } from "../../../domain/api/billing/documents.ts";
import { publicAddress } from "../../core/http/public-address.ts";
import { noMailServerMessage, senderAddress } from "../../core/mail/mail.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { payableByCard } from "../cards/payable.ts";
import { invoiceById } from "../invoices.ts";
import type { SharedKind } from "../links.ts";
import { billedDocument, businessOn } from "../papers.ts";
import { findBillingAddresses, peopleOf, storedAddresses } from "./billing-addresses.ts";
import { emailTextFor } from "./texts.ts";

export function emailDefaults(
  service: Service,
  account: Account,
  kind: SharedKind,
  id: string,
): EmailDefaults {
  const billed = billedDocument(account, kind, id);
  const hasAddress = findBillingAddresses(account, kind, billed) !== undefined;
  return {
    ...emailTextFor(account, kind, id, { isReviewed: true }),
    own_sender: noMailServerMessage(service) ? null : senderAddress(service),
    has_address: hasAddress,
    stored_addresses: storedAddresses(account, billed),
    people: !hasAddress && billed.company_id ? peopleOf(account, billed.company_id) : [],
    how_to_pay: kind === "invoice" ? howToPay(service, account, id) : null,
  };
}

function howToPay(service: Service, account: Account, id: string): EmailDefaults["how_to_pay"] {
  const invoice = invoiceById(account, id);
  if (invoice.balance_minor === 0) return null;
  if (businessOn(account, invoice).payment_instructions) return "details";
  // Without a public address, the email has no link to the page with the card payment.
  const isPayable = publicAddress(service) && payableByCard(account, { invoice_id: id }) > 0;
  return isPayable ? "card" : "missing";
}
