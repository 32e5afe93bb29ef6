import { Undo2 } from "lucide-react";
import { type FormEvent, useState } from "react";
import type { LedgerEntry } from "../../../domain/api/billing/payments.ts";
import { refundAmountFromPrompt } from "../../../domain/invoices.ts";
import { fromMinorPreview, toMinor } from "../../../domain/money.ts";
import { apiClient } from "../../api/client.ts";
import type { Actions } from "../../records/page/use-actions.ts";
import { FormField } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { TextInput } from "../../ui/input.tsx";
import { amountFault } from "../amounts.ts";

const DONE = "Refunded through Stripe. The customer usually sees it in 5 to 10 business days.";

/** After these errors, Stripe will never refund the payment. */
const FINAL_ERRORS = ["STRIPE_REFUSED", "STRIPE_NOT_CONNECTED", "KEY_LOST"];

interface RefundDialogProps {
  payment: LedgerEntry;
  actions: Actions;
  onClose: () => void;
}

export function RefundDialog({ payment, actions, onClose }: RefundDialogProps) {
  const { id, currency, amount, left } = payment;
  const whole = fromMinorPreview(left.minor, currency);
  const [text, setText] = useState(whole);
  /** Problems from before the first try have nothing to do with this dialog. */
  const [hasTried, setTried] = useState(false);
  /**
   * True if Stripe can't refund the payment, such as after a chargeback. Then the user can record the refund by hand,
   * with a reason.
   */
  const [isByHand, setByHand] = useState(false);
  const [reason, setReason] = useState("");
  const isSaving = actions.running !== null;
  const minor = Number(toMinor(text, currency) ?? 0n);
  const isOut = text.trim() !== "" && (minor <= 0 || minor > left.minor);
  const fault = amountFault(text, currency) ?? (isOut ? `At most ${left.display}` : null);

  async function refund(event: FormEvent) {
    event.preventDefault();
    const answer = refundAmountFromPrompt(text, whole);
    if (!answer.refund || fault) return;
    const body = {
      ...(answer.amount && { amount: answer.amount }),
      ...(isByHand && { by_hand: reason.trim() }),
    };
    setTried(true);
    const refunding = () =>
      apiClient.invoices.refundPayment(id, body).catch((failure) => {
        if (FINAL_ERRORS.includes(failure.code)) setByHand(true);
        throw failure;
      });
    if (await actions.run(`refund:${id}`, refunding, ({ note }) => note ?? DONE)) onClose();
  }

  return (
    <FormDialog
      icon={Undo2}
      size="confirm"
      title={isByHand ? "Take it off by hand" : "Refund through Stripe"}
      about={[
        isByHand
          ? "Stripe gives nothing back. Do this where the money went back in another way."
          : "The customer usually sees it in 5 to 10 business days.",
      ]}
      submit={isByHand ? "Take it off" : "Refund"}
      submitting={isByHand ? "Saving…" : "Refunding…"}
      canSubmit={text.trim() !== "" && fault === null && (!isByHand || reason.trim() !== "")}
      isSaving={isSaving}
      problem={hasTried ? actions.problem : null}
      onSubmit={refund}
      onClose={onClose}
    >
      <FormField
        label={`Refund how much (${currency})?`}
        hint={`Leave as is to refund ${left.minor < amount.minor ? "the rest of the" : "the whole"} payment.`}
        error={fault}
      >
        <TextInput
          inputMode="decimal"
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </FormField>
      {isByHand && (
        <FormField label="Reason" hint="It stays beside the entry.">
          <TextInput
            value={reason}
            maxLength={200}
            placeholder="Chargeback"
            onChange={({ target }) => setReason(target.value)}
          />
        </FormField>
      )}
    </FormDialog>
  );
}
