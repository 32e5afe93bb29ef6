import { toast } from "sonner";
import type { SmsOptOut } from "../../../domain/api/texts.ts";
import { apiClient } from "../../api/client.ts";
import { AddToList, BlockedTable } from "../../records/messages/blocked-list.tsx";
import { DangerLinkButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";
import { formatDateText } from "../../ui/dates.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { useLoad } from "../../ui/use-load.ts";

export function DoNotTextList() {
  const list = useLoad(async () => (await apiClient.smsOptOuts.list()).optouts, []);
  const optouts = list.state === "loaded" ? list.value : [];

  async function remove({ phone_number }: SmsOptOut) {
    const phone = formatPhone(phone_number);
    const sure = await confirm({
      title: `Remove ${phone} from the do-not-text list?`,
      body: "Only do this if they have genuinely opted back in. It allows this account to text them again.",
      confirmLabel: "Remove",
      danger: true,
    });
    if (!sure) return;
    try {
      await apiClient.smsOptOuts.remove(phone_number);
      toast.success(`${phone} removed.`);
      list.reload();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not remove that number."));
    }
  }

  return (
    <SettingsSection
      title="Do-not-text list"
      sub="Numbers on this list are blocked at send — by you, by campaigns, and by workflows. Anyone who replies STOP is added automatically. Add numbers here when someone opted out somewhere else: on a call, by email, on a number you no longer own, or on another platform. Twilio only blocks the number they replied to, so this list is what protects them if you ever send from a different number."
    >
      {list.state === "failed" ? (
        <FailureLine onRetry={list.reload}>
          The do-not-text list didn’t load ({list.error}).
        </FailureLine>
      ) : (
        <AddToList
          label="Numbers"
          placeholder="+1 416 555 0123, +1 647 555 0456 — or one per line"
          separator={/[,;\n]/}
          add={(phones) => apiClient.smsOptOuts.add(phones)}
          onAdded={list.reload}
          invalidLabel="Not recorded — these could not be read as phone numbers:"
          failed="Could not record those numbers."
          count={list.state === "loading" ? "Loading…" : optOutCountLabel(optouts)}
        />
      )}
      {optouts.length > 0 && (
        <BlockedTable
          columns={["Number", "Contact", "Added"]}
          items={optouts}
          keyOf={({ phone_number }) => phone_number}
          cellsOf={(optout) => [
            formatPhone(optout.phone_number),
            optout.contact_name || "—",
            <>
              {formatDateText(optout.opted_out_at)}
              {optout.source === "stop_keyword" && <span className="text-muted"> · STOP</span>}
            </>,
            <DangerLinkButton key="remove" onClick={() => remove(optout)}>
              Remove
            </DangerLinkButton>,
          ]}
        />
      )}
    </SettingsSection>
  );
}

/** Returns a text such as "3 numbers · 1 contact". Leaves out the contacts if they are as many as the numbers. */
function optOutCountLabel(optouts: readonly SmsOptOut[]): string {
  const numbers = new Set(optouts.map(({ phone_number }) => phone_number)).size;
  const contacts = new Set(optouts.flatMap(({ contact_id }) => contact_id || [])).size;
  const contactText =
    contacts > 0 && contacts !== numbers ? ` · ${countOf(contacts, "contact")}` : "";
  return countOf(numbers, "number") + contactText;
}
