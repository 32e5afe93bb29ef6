/** Edits the default sender of campaigns. */
import { useState } from "react";
import { toast } from "sonner";
import type { ResendStatus, SendingDomains } from "../../../../domain/api/campaigns/sending.ts";
import { apiClient } from "../../../api/client.ts";
import { useChange } from "../../../records/form/use-change.ts";
import { SenderAddressInput } from "../../../records/messages/sender-address.tsx";
import { Button, PrimaryButton } from "../../../ui/button.tsx";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { FormField } from "../../../ui/form.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { SettingRow } from "../../../ui/page.tsx";
import type { Load } from "../../../ui/use-load.ts";

interface SenderRowProps {
  status: ResendStatus;
  domains: Load<SendingDomains>;
  onChanged: () => void;
}

export function SenderRow({ status, domains, onChanged }: SenderRowProps) {
  const { from_email, from_name } = status;
  const [isOpen, setOpen] = useState(false);
  return (
    <SettingRow label="Sending as">
      {isOpen ? (
        <SenderForm
          status={status}
          domains={domains.state === "loaded" ? domains.value : { domains: [], stale: false }}
          onClose={() => setOpen(false)}
          onSaved={() => {
            setOpen(false);
            onChanged();
          }}
        />
      ) : (
        <>
          <span className="min-w-0 flex-1 wrap-anywhere">
            {from_name ? `${from_name} <${from_email}>` : from_email}
          </span>
          <Button size="sm" onClick={() => setOpen(true)}>
            Change
          </Button>
        </>
      )}
    </SettingRow>
  );
}

interface SenderFormProps {
  status: ResendStatus;
  domains: SendingDomains;
  onClose: () => void;
  onSaved: () => void;
}

function SenderForm({ status, domains, onClose, onSaved }: SenderFormProps) {
  const [name, setName] = useState(status.from_name ?? "");
  const [email, setEmail] = useState(status.from_email ?? "");
  const [isBusy, setBusy] = useState(false);
  const [initial] = useState(status);
  const change = useChange(initial);
  async function save() {
    setBusy(true);
    try {
      const sender = { from_email: email.trim(), from_name: name.trim() || null };
      const reply = await change(sender, apiClient.resend.updateSender);
      toast.success(
        reply.domain_verified
          ? "Sender updated."
          : `Sender updated — ${reply.domain || "that domain"} is not verified in Resend yet.`,
      );
      onSaved();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not update the sender."));
      setBusy(false);
    }
  }
  return (
    <div className="flex w-full flex-col gap-3">
      <FormField label="From name">
        <TextInput
          placeholder="Your business"
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
      </FormField>
      <SenderAddressInput
        label="From email"
        hint="Answers go to this address."
        placeholder="hello@yourbusiness.example"
        value={email}
        onChange={setEmail}
        {...domains}
      />
      <div className="flex gap-2">
        <PrimaryButton type="button" disabled={!email.trim()} loading={isBusy} onClick={save}>
          Save
        </PrimaryButton>
        <Button onClick={onClose}>Cancel</Button>
      </div>
    </div>
  );
}
