import { UsersRound } from "lucide-react";
import { apiClient } from "../../api/client.ts";
import { BackLink } from "../../records/page/back-link.tsx";
import { EmptyState } from "../../records/page-states.tsx";
import { PageHeader } from "../../ui/page.tsx";
import { useGrowingList } from "../../ui/use-growing-list.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { DuplicateGroupCard } from "./group-card.tsx";
import { dropMergedContacts } from "./groups.ts";

/** The number of cards that are rendered at a time. A file that was imported twice makes a thousand groups. */
const BATCH_SIZE = 20;

const DUPLICATES_INTRO =
  "Contacts that share an email address or a phone number. Pick the one to keep and merge: everything attached to the others moves onto it, its blank details are filled in (a different phone number becomes the second phone if that is blank; other phone numbers and email addresses go in a note), and the others are removed. They don't go to Recently deleted.";

export function DuplicatesPage() {
  const groups = useLoad(() => apiClient.contacts.duplicateGroups(), []);
  const { drawn, end } = useGrowingList(groups.state === "loaded" ? groups.value : [], BATCH_SIZE);
  return (
    <div className="flex max-w-200 flex-col gap-5 px-(--content-inset) pt-4 pb-5">
      <div className="flex flex-col gap-2">
        <BackLink to="/contacts" label="Contacts" />
        <PageHeader title="Duplicates" sub={DUPLICATES_INTRO} />
      </div>
      {groups.state === "loading" && (
        <p role="status" className="text-muted">
          Looking for duplicates…
        </p>
      )}
      {groups.state === "failed" && (
        <EmptyState
          tone="error"
          variant="plain"
          title={`Could not look for duplicates: ${groups.error}`}
          actionLabel="Try again"
          onAction={groups.reload}
        />
      )}
      {groups.state === "loaded" && groups.value.length === 0 && (
        <EmptyState
          icon={UsersRound}
          variant="plain"
          title="No duplicates."
          hint="Every email address and phone number belongs to one contact."
        />
      )}
      {drawn.map((group) => (
        <DuplicateGroupCard
          key={`${group.on} ${group.match}`}
          group={group}
          onMerged={(ids) => {
            if (groups.state !== "loaded") return;
            groups.change((all) => dropMergedContacts(all, ids));
            // The service returns only the first groups. Load the next ones after the last merge.
            if (drawn.length === 1) groups.reload();
          }}
        />
      ))}
      {end}
    </div>
  );
}
