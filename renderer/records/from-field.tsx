/**
 * Chooses the address that a document is sent from. The user's own addresses come before that of the service.
 *
 *   const from = useSender(ownSender, "billing");
 *   <FromField from={from} />   then send({ …, ...from.sendFields })
 */
import { useState } from "react";
import { Link } from "react-router";
import { MAX_HOSTED_PER_DAY, type SendBody } from "../../domain/api/billing/documents.ts";
import { apiClient } from "../api/client.ts";
import { FailureLine } from "../ui/failure-line.tsx";
import { FormField, FormNotice } from "../ui/form.tsx";
import { SelectInput } from "../ui/input.tsx";
import { useLoad } from "../ui/use-load.ts";

interface Sender {
  key: string;
  label: string;
  hint: string;
  email: string;
  via: NonNullable<SendBody["send_via"]>;
}

export type SenderChoice = ReturnType<typeof useSender>;

/** `ownSender` is the service's address, null if it has none, and undefined while it loads. */
export function useSender(
  ownSender: string | null | undefined,
  purpose: keyof typeof MAX_HOSTED_PER_DAY,
) {
  const own = ownSender ?? null;
  const load = useLoad(() => loadSenders(own, MAX_HOSTED_PER_DAY[purpose]), [own], { keep: true });
  const [chosen, setChosen] = useState<string | null>(null);
  const { options, isPartial } =
    load.state === "loaded" ? load.value : { options: [], isPartial: false };
  const sender = options.find(({ key }) => key === chosen) ?? options[0];
  const sendFields: Pick<SendBody, "send_via" | "from_email"> = sender
    ? { send_via: sender.via, ...(sender.via !== "halvery" && { from_email: sender.email }) }
    : {};
  return {
    isReady: ownSender !== undefined && load.state === "loaded",
    options,
    isPartial,
    reload: load.reload,
    sender,
    choose: setChosen,
    sendFields,
  };
}

/** `also` is one more sentence for the hint. */
export function FromField({ from, also = "" }: { from: SenderChoice; also?: string }) {
  const { isReady, options, sender } = from;
  const hint = also && sender ? `${sender.hint.replace(/\.$/, "")}. ${also}` : sender?.hint;
  return (
    <>
      <FormField label="From" hint={hint}>
        <SelectInput
          disabled={!sender}
          value={sender?.key}
          onChange={({ target }) => from.choose(target.value)}
        >
          {!sender && <option>{isReady ? "No address yet" : "Loading your addresses…"}</option>}
          {options.map(({ key, label }) => (
            <option key={key} value={key}>
              {label}
            </option>
          ))}
        </SelectInput>
      </FormField>
      {from.isPartial && (
        <FailureLine onRetry={from.reload} className="text-small text-warning">
          Couldn't load all of your own addresses, so some may be missing from this list.
        </FailureLine>
      )}
      {isReady && !options.some(({ via }) => via !== "halvery") && (
        <FormNotice tone="warn">
          No email of your own is connected yet
          {sender ? ", so this goes from Halvery’s address, with your name on it" : ""}.{" "}
          <Link to="/settings/emailIntegration" className="font-medium underline">
            Connect your email
          </Link>{" "}
          so that it comes from you.
        </FormNotice>
      )}
    </>
  );
}

async function loadSenders(ownSender: string | null, maxPerDay: number) {
  const sources = await Promise.allSettled([
    apiClient.email.accounts(),
    apiClient.email.sendAs.list(),
    apiClient.resend.status(),
  ]);
  const [mailboxes, aliases, resend] = sources;
  const byKey = new Map<string, Sender>();
  const add = (via: Sender["via"], hint: string, email: string, name: string | null) => {
    const key = `${via}:${email.toLowerCase()}`;
    const label = name ? `${name} <${email}>` : email;
    if (!byKey.has(key)) byKey.set(key, { key, label, hint, email, via });
  };
  for (const { email_address, display_name } of fulfilled(mailboxes) ?? []) {
    add("smtp", "Your connected mailbox", email_address, display_name);
  }
  for (const { email_address, display_name } of fulfilled(aliases) ?? []) {
    add("smtp", "Send-as address", email_address, display_name);
  }
  const { connected, from_email, from_name } = fulfilled(resend) ?? {};
  if (connected && from_email) add("resend", "Through Resend", from_email, from_name ?? null);
  if (ownSender) {
    byKey.set("halvery", {
      key: "halvery",
      label: `Halvery’s address (${ownSender})`,
      hint: `Shows as “your name via Halvery”. Replies go to your login email. Up to ${maxPerDay} a day.`,
      email: ownSender,
      via: "halvery",
    });
  }
  return {
    options: [...byKey.values()],
    isPartial: sources.some(({ status }) => status === "rejected"),
  };
}

const fulfilled = <T,>(outcome: PromiseSettledResult<T>): T | null =>
  outcome.status === "fulfilled" ? outcome.value : null;
