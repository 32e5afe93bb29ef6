import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { ResendConnected } from "../../../../domain/api/campaigns/sending.ts";
import { isEmailAddress } from "../../../../domain/email-text.ts";
import { apiClient } from "../../../api/client.ts";
import { PrimaryButton } from "../../../ui/button.tsx";
import { Card } from "../../../ui/card.tsx";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { ExternalLink } from "../../../ui/external-link.tsx";
import { FieldGrid, FormField, SecretField } from "../../../ui/form.tsx";
import { TextInput } from "../../../ui/input.tsx";

const KEY = /^re_\S{16,}$/;

export function ConnectResend({ onConnected }: { onConnected: () => void }) {
  const [key, setKey] = useState("");
  const [email, setEmail] = useState("");
  const [name, setName] = useState("");
  const [isBusy, setBusy] = useState(false);
  const isComplete = KEY.test(key.trim()) && isEmailAddress(email.trim());

  async function connect(event: FormEvent) {
    event.preventDefault();
    setBusy(true);
    try {
      const reply = await apiClient.resend.connect(key.trim(), email.trim(), name.trim() || null);
      toast.success(`Resend connected${nextStepText(reply)}`);
      onConnected();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Connect failed."));
    }
    setBusy(false);
  }

  return (
    <Card className="p-5">
      <form onSubmit={connect}>
        <p className="mb-4 text-second">
          Marketing campaigns send through your own Resend account. Sign up at{" "}
          <ExternalLink href="https://resend.com" className="text-ink underline">
            resend.com
          </ExternalLink>{" "}
          (free up to 3,000 emails/mo), verify your sending domain, then paste your API key below.
        </p>
        <fieldset disabled={isBusy} className="flex flex-col gap-3">
          <SecretField
            label="Resend API key"
            placeholder="re_..."
            hint="Find or create one at Resend → API Keys. It begins with “re_”."
            value={key}
            onChange={({ target }) => setKey(target.value)}
          />
          <FieldGrid>
            <FormField
              label="From email"
              hint="Must be on the domain you've verified in Resend. Answers go to this address."
            >
              <TextInput
                type="email"
                placeholder="hello@yourbusiness.example"
                value={email}
                onChange={({ target }) => setEmail(target.value)}
              />
            </FormField>
            <FormField
              label={
                <>
                  From name <span className="font-normal text-muted">(optional)</span>
                </>
              }
            >
              <TextInput
                placeholder="Your Business"
                value={name}
                onChange={({ target }) => setName(target.value)}
              />
            </FormField>
          </FieldGrid>
        </fieldset>
        <PrimaryButton
          disabled={!isComplete}
          loading={isBusy}
          loadingLabel="Connecting…"
          className="mt-4"
        >
          Connect Resend
        </PrimaryButton>
      </form>
    </Card>
  );
}

function nextStepText({ domain_verified, domain, domains_found }: ResendConnected): string {
  if (domain_verified) return ` — ${domain} is verified.`;
  if (domain) return ` — finish verifying ${domain} in your Resend Console.`;
  return domains_found === 0
    ? " — add + verify a sending domain in your Resend Console to start sending."
    : ".";
}
