/** Chooses the address from which booking emails are sent. */
import { useState } from "react";
import { toast } from "sonner";
import type { BookingSite } from "../../domain/api/calendar.ts";
import { apiClient } from "../api/client.ts";
import { replyOrThrow } from "../api/reply-or-throw.ts";
import { SelectInput } from "../ui/input.tsx";
import { useLoad } from "../ui/use-load.ts";
import { type SenderOption, senderOptions } from "./senders.ts";
import { SetupRow } from "./setup-row.tsx";

interface BookingSenderProps {
  site: BookingSite;
  /** The page reloads the site then, because the sender can decide whether emails are sent at all. */
  onChanged: () => void;
}

export function BookingSender({ site, onChanged }: BookingSenderProps) {
  const load = useLoad(() => loadSenders(site), []);
  const [saving, setSaving] = useState(false);

  async function choose(sender: string) {
    if (load.state !== "loaded") return;
    const { sender: former } = load.value;
    const show = (chosen: string) => load.change((value) => ({ ...value, sender: chosen }));
    show(sender);
    setSaving(true);
    const reply = await apiClient.meetingTypes.setEmailSender(sender);
    setSaving(false);
    show(reply.ok ? reply.sender : former);
    if (!reply.ok) return void toast.error(reply.message);
    toast.success("Saved. New booking emails use this.");
    onChanged();
  }

  const sender = load.state === "loaded" ? load.value.sender : "auto";
  const isHalvery = sender === "auto" || sender === "halvery";
  return (
    <SetupRow
      title="Booking emails come from"
      hint={
        <>
          The confirmation and the reminders people get when they book you.{" "}
          {site.own_sender &&
            (isHalvery
              ? "From Halvery’s address they show as “your name via Halvery”, and a line at the bottom says a reply reaches you at your login email."
              : "If this address stops working, they go from Halvery’s address instead, so nobody misses their confirmation.")}
        </>
      }
    >
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && <p className="text-danger">{load.error}</p>}
      {load.state === "loaded" && (
        <span className="min-w-60 flex-1">
          <SelectInput
            aria-label="Booking emails come from"
            className="h-7!"
            disabled={saving}
            value={sender}
            onChange={(event) => choose(event.target.value)}
          >
            {load.value.options.map(({ value, label }) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </SelectInput>
        </span>
      )}
    </SetupRow>
  );
}

async function loadSenders(
  site: BookingSite,
): Promise<{ sender: string; options: SenderOption[] }> {
  const { email, meetingTypes, resend } = apiClient;
  const addresses = Promise.all([email.accounts(), email.sendAs.list(), resend.status()]).catch(
    () => {
      throw new Error("Could not load your email addresses. Reopen this page to try again.");
    },
  );
  const [{ sender }, [accounts, aliases, { from_email }]] = await Promise.all([
    replyOrThrow(meetingTypes.getEmailSender()),
    addresses,
  ]);
  const senders = {
    addresses: [...accounts, ...aliases],
    resend: from_email,
    serviceAddress: site.own_sender,
  };
  return { sender, options: senderOptions(sender, senders) };
}
