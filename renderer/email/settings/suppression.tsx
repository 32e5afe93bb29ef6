/** Edits the list of addresses that campaigns never email. */
import { useState } from "react";
import { toast } from "sonner";
import type { EmailSuppression } from "../../../domain/api/email.ts";
import { apiClient } from "../../api/client.ts";
import { AddToList, BlockedTable } from "../../records/messages/blocked-list.tsx";
import { DangerLinkButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";
import { formatDateText } from "../../ui/dates.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { SearchInput } from "../../ui/input.tsx";
import { PageHeader, SettingsSection } from "../../ui/page.tsx";
import { matchesSearch } from "../../ui/search.ts";
import { useLoad } from "../../ui/use-load.ts";

const SUPPRESSION_SOURCE_LABELS: Record<string, string | undefined> = {
  manual: "Added here",
  imported: "Imported",
  unsubscribed: "Unsubscribed",
  bounced: "Bounced",
};
/** A shorter list needs no search. */
const MIN_ROWS_TO_SEARCH = 11;

export function EmailSuppressionSettings() {
  const list = useLoad(async () => (await apiClient.emailSuppressions.list()).suppressions, []);
  const [isImported, setImported] = useState(false);
  const [query, setQuery] = useState("");
  const all = list.state === "loaded" ? list.value : [];
  const error = list.state === "loading" ? undefined : list.error;
  const shown = all.filter((entry) => matchesSearch([entry.email, entry.contact_name], query));

  async function add(emails: string[]) {
    const reply = await apiClient.emailSuppressions.add(emails, isImported ? "imported" : "manual");
    const { bounced_contact: name } = reply;
    if (!name) return reply;
    const hasRefused = await confirm({
      title: `Did ${name} ask for no more newsletters?`,
      body: "This address was on the list already, because an email to it came back. If they asked, they get no newsletters at a new address either. If not, they do.",
      confirmLabel: "Yes, they asked",
      cancelLabel: "No",
      danger: false,
    });
    return hasRefused ? apiClient.emailSuppressions.add(emails, "unsubscribed") : reply;
  }

  async function remove({ email }: EmailSuppression) {
    const sure = await confirm({
      title: `Remove ${email} from the suppression list?`,
      body: "Only do this if they asked to hear from you again. Campaigns will be able to email them.",
      confirmLabel: "Remove",
      danger: true,
    });
    if (!sure) return;
    try {
      const { still_bounced, message } = await apiClient.emailSuppressions.remove(email);
      if (still_bounced) toast.warning(message);
      else toast.success(message);
      list.reload();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not remove that address."));
    }
  }

  return (
    <>
      <PageHeader title="Email suppression" sub="Addresses campaigns will never email." />
      <SettingsSection
        title="Do-not-email list"
        sub="Campaigns skip every address here, whichever contact holds it, including contacts you import later. People who unsubscribe or whose address bounces are listed automatically. Add addresses when someone opted out somewhere else, such as an unsubscribe list exported from your old email tool. Emails you send one at a time are not blocked."
      >
        <AddToList
          label="Addresses"
          placeholder="maria@example.com, sam@example.com, or one per line"
          separator={/[\s,;]+/}
          add={add}
          onAdded={list.reload}
          invalidLabel="Not added. These could not be read as email addresses:"
          failed="Could not add those addresses."
          count={
            list.state === "loading"
              ? "Loading…"
              : list.state === "loaded" && countOf(all.length, "address", "addresses")
          }
        >
          <Checkbox
            checked={isImported}
            onChange={setImported}
            label="From another tool's unsubscribe list"
          />
        </AddToList>
        {error && (
          <FailureLine onRetry={list.reload} className="mt-4 text-danger">
            The suppression list didn’t load ({error}).
          </FailureLine>
        )}
        {all.length >= MIN_ROWS_TO_SEARCH && (
          <SearchInput
            placeholder="Search addresses"
            aria-label="Search addresses"
            value={query}
            onChange={(event) => setQuery(event.target.value)}
            className="mt-4 w-60"
          />
        )}
        {all.length > 0 && (
          <BlockedTable
            columns={["Address", "Contact", "Why"]}
            items={shown}
            keyOf={({ email }) => email}
            cellsOf={(entry) => [
              entry.email,
              entry.contact_name || "—",
              <>
                {SUPPRESSION_SOURCE_LABELS[entry.source] ?? entry.source}
                {entry.since && (
                  <span className="text-muted"> · {formatDateText(entry.since)}</span>
                )}
              </>,
              entry.removable ? (
                <DangerLinkButton key="remove" onClick={() => remove(entry)}>
                  Remove
                </DangerLinkButton>
              ) : (
                <span
                  title="Remove the bounced tag from the contact once the address is fixed."
                  className="text-muted"
                >
                  Tagged
                </span>
              ),
            ]}
          />
        )}
      </SettingsSection>
    </>
  );
}
